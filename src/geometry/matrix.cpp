#include "geometry/matrix.h"

namespace nimbrel {

YRipMatrix YRipMatrixConcat(const YRipMatrix& first, const YRipMatrix& second) {
    const float e = first.f * second.c + first.e * second.a + second.e;
    const float f = first.f * second.d + first.e * second.b + second.f;
    if (first.b == 0 && first.c == 0)
        return {first.a * second.a, first.a * second.b, first.d * second.c, first.d * second.d, e, f};
    return {first.a * second.a + first.b * second.c,
            first.a * second.b + first.b * second.d,
            first.c * second.a + first.d * second.c,
            first.c * second.b + first.d * second.d,
            e,
            f};
}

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

YRipRect YRipMatrixTransformRect(const YRipRect& rect, const YRipMatrix& m) {
    const auto corner = [&m](float x, float y) {
        YRipMatrixTransformPoint(m, x, y);
        return YRipRect{x, y, x, y};
    };
    return YRipRectUnion(YRipRectUnion(corner(rect.left, rect.top), corner(rect.left, rect.bottom)),
                         YRipRectUnion(corner(rect.right, rect.top), corner(rect.right, rect.bottom)));
}

}  // namespace nimbrel
