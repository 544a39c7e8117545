/*
 * Picks one of four exact quarter turns, so that no sine or cosine brings in rounding.
 */
#include "geometry/matrix.h"

namespace nimbrel {

// Each offset sends (0, height) to (left, top); for 90, x is -height + left + height. Angles such
// as -90 or 360 give nullopt.
std::optional<FloatMatrix> QDPageRotationMatrix(int rotation, const YRipRect& rect) {
    const float height = rect.height();
    switch (rotation) {
        case 0: return FloatMatrix{1, 0, 0, 1, rect.left, rect.top - height};
        case 90: return FloatMatrix{0, 1, -1, 0, rect.left + height, rect.top};
        case 180: return FloatMatrix{-1, 0, 0, -1, rect.left, rect.top + height};
        case 270: return FloatMatrix{0, -1, 1, 0, rect.left - height, rect.top};
        default: return std::nullopt;
    }
}

}  // namespace nimbrel
