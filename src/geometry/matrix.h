// The renderer's matrices, in floats.
#pragma once

#include "geometry/point.h"
#include "geometry/rect.h"

namespace nimbrel {

/// Maps (x, y) to (a x + c y + e, b x + d y + f). The identity by default.
struct YRipMatrix {
    float a = 1;
    float b = 0;
    float c = 0;
    float d = 1;
    float e = 0;
    float f = 0;

    bool operator==(const YRipMatrix&) const = default;

    /// The lengths that unit vectors along the axes are given.
    double xScale() const { return std::sqrt(static_cast<double>(a * a + b * b)); }
    double yScale() const { return std::sqrt(static_cast<double>(c * c + d * d)); }
};

/// The matrix that applies `first`, then `second`.
YRipMatrix YRipMatrixConcat(const YRipMatrix& first, const YRipMatrix& second);

/// The inverse, or the identity for a singular matrix.
YRipMatrix YRipMatrixInvert(const YRipMatrix& m);

/// The matrix that scales, then applies `m`.
inline YRipMatrix YRipMatrixScale(const YRipMatrix& m, float sx, float sy) {
    return {sx * m.a, sx * m.b, sy * m.c, sy * m.d, m.e, m.f};
}

/// The matrix that applies `m`, then shifts.
inline YRipMatrix YRipMatrixOffset(const YRipMatrix& m, float dx, float dy) {
    return {m.a, m.b, m.c, m.d, m.e + dx, m.f + dy};
}

inline void YRipMatrixTransformPoint(const YRipMatrix& m, float& x, float& y) {
    const float mappedX = m.a * x + m.c * y + m.e;
    y = m.b * x + m.d * y + m.f;
    x = mappedX;
}

/// Maps a vector, without the translation. Products are taken in single precision and summed in double.
inline YRipPoint YRipMatrixTransformVector(float dx, float dy, const YRipMatrix& m) {
    return {static_cast<double>(m.a * dx) + static_cast<double>(m.c * dy),
            static_cast<double>(m.b * dx) + static_cast<double>(m.d * dy)};
}

/// Maps a point with the precision of YRipMatrixTransformVector.
inline YRipPoint YRipMatrixTransformPointD(const YRipMatrix& m, YRipPoint point) {
    return YRipMatrixTransformVector(static_cast<float>(point.x), static_cast<float>(point.y), m) + YRipPoint{m.e, m.f};
}

/// The bounds of the four mapped corners. The sides of `rect` may be in any order.
YRipRect YRipMatrixTransformRect(const YRipRect& rect, const YRipMatrix& m);

/// Whether lines along the axes stay along the axes.
inline bool YRipMatrixIsRectilinear(const YRipMatrix& m) { return (m.a == 0 && m.d == 0) || (m.b == 0 && m.c == 0); }

}  // namespace nimbrel
