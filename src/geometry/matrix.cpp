#include "geometry/matrix.h"

namespace nimbrel {

std::optional<YRipMatrix> QDPageRotationMatrix(int rotation, const YRipRect& rect, float sx, float sy, float zoom) {
    const float height = rect.height() * zoom;
    switch (rotation) {
        case 0: return YRipMatrix{sx, 0, 0, sy, rect.left, rect.top - height};
        case 90: return YRipMatrix{0, sy, -sx, 0, rect.left + height, rect.top};
        case 180: return YRipMatrix{-sx, 0, 0, -sy, rect.left, rect.top + height};
        case 270: return YRipMatrix{0, -sy, sx, 0, rect.left - height, rect.top};
        default: return std::nullopt;
    }
}

}  // namespace nimbrel
