#include "geometry/matrix.h"

namespace nimbrel {

YRipMatrix YRipMatrixInvert(const YRipMatrix& m) {
    if (m.b == 0 && m.c == 0) {
        if (m.a == 0 || m.d == 0) return {};
        const float a = 1 / m.a;
        const float d = 1 / m.d;
        return {a, 0, 0, d, -(a * m.e), -(d * m.f)};
    }
    const float determinant = m.d * m.a - m.c * m.b;
    if (determinant == 0) return {};
    YRipMatrix inverse{m.d / determinant, -(m.b / determinant), -(m.c / determinant), m.a / determinant};
    inverse.e = -(inverse.c * m.f + inverse.a * m.e);
    inverse.f = -(inverse.d * m.f + inverse.b * m.e);
    return inverse;
}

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
