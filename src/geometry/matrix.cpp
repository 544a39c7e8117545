#include "geometry/matrix.h"

namespace nimbrel {

std::optional<FloatMatrix> QDPageRotationMatrix(int rotation, const YRipRect& rect, float sx, float sy, float zoom) {
    const float height = rect.height() * zoom;
    switch (rotation) {
        case 0: return FloatMatrix{sx, 0, 0, sy, rect.left, rect.top - height};
        case 90: return FloatMatrix{0, sy, -sx, 0, rect.left + height, rect.top};
        case 180: return FloatMatrix{-sx, 0, 0, -sy, rect.left, rect.top + height};
        case 270: return FloatMatrix{0, -sy, sx, 0, rect.left - height, rect.top};
        default: return std::nullopt;
    }
}

}  // namespace nimbrel
