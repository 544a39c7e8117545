// Matrices. They apply to row vectors, so that calls read in the order of their effect: m.then(ctm).map(box).
#pragma once

#include <array>
#include <optional>

#include "geometry/point.h"
#include "geometry/rect.h"

namespace nimbrel {

/// The corners of a convex quadrilateral, in order around it.
using Quad = std::array<FloatPoint, 4>;

/// Maps (x, y) to (a x + c y + e, b x + d y + f). The identity by default.
template <class Number>
struct BasicMatrix {
    Number a = 1;
    Number b = 0;
    Number c = 0;
    Number d = 1;
    Number e = 0;
    Number f = 0;

    template <class Other>
    static BasicMatrix from(const BasicMatrix<Other>& m) {
        return {Number(m.a), Number(m.b), Number(m.c), Number(m.d), Number(m.e), Number(m.f)};
    }

    bool operator==(const BasicMatrix&) const = default;

    /// The matrix that applies this one and then `next`.
    BasicMatrix then(const BasicMatrix& next) const {
        return {a * next.a + b * next.c, a * next.b + b * next.d,          c * next.a + d * next.c,
                c * next.b + d * next.d, e * next.a + f * next.c + next.e, e * next.b + f * next.d + next.f};
    }

    /// None for a matrix that is singular or not finite.
    std::optional<BasicMatrix> inverse() const {
        const BasicMatrix<double> m = BasicMatrix<double>::from(*this);
        const double det = m.a * m.d - m.b * m.c;
        if (!std::isnormal(det) || !std::isfinite(m.e + m.f)) return std::nullopt;
        return from(BasicMatrix<double>{m.d / det, -m.b / det, -m.c / det, m.a / det, (m.c * m.f - m.d * m.e) / det,
                                        (m.b * m.e - m.a * m.f) / det});
    }

    void apply(Number& x, Number& y) const {
        const Number mappedX = a * x + c * y + e;
        y = b * x + d * y + f;
        x = mappedX;
    }

    /// Products have the precision of the matrix, and sums that of a point.
    FloatPoint mapVector(FloatPoint v) const {
        const auto x = Number(v.x), y = Number(v.y);
        return {double(a * x) + double(c * y), double(b * x) + double(d * y)};
    }
    FloatPoint map(FloatPoint point) const { return mapVector(point) + FloatPoint{e, f}; }
    Quad map(const Quad& quad) const { return {map(quad[0]), map(quad[1]), map(quad[2]), map(quad[3])}; }

    /// The bounds of the four mapped corners. The sides of `rect` may be in any order.
    YRipRect map(const YRipRect& rect) const {
        const auto corner = [this](Number x, Number y) {
            apply(x, y);
            return YRipRect{float(x), float(y), float(x), float(y)};
        };
        return united(united(corner(rect.left, rect.top), corner(rect.left, rect.bottom)),
                      united(corner(rect.right, rect.top), corner(rect.right, rect.bottom)));
    }

    /// The lengths that unit vectors along the axes are given.
    double xScale() const { return std::sqrt(double(a * a + b * b)); }
    double yScale() const { return std::sqrt(double(c * c + d * d)); }
};

/// The renderer's matrices.
using FloatMatrix = BasicMatrix<float>;

/// Single precision cannot place a sample of a large image, or a pixel of a shading that is magnified many times.
using Affine = BasicMatrix<double>;

/// The inverse, or the identity for a singular matrix.
inline FloatMatrix YRipMatrixInvert(const FloatMatrix& m) { return m.inverse().value_or(FloatMatrix()); }

/// The matrix that scales, then applies `m`.
inline FloatMatrix YRipMatrixScale(const FloatMatrix& m, float sx, float sy) {
    return {sx * m.a, sx * m.b, sy * m.c, sy * m.d, m.e, m.f};
}

/// The matrix that applies `m`, then shifts.
inline FloatMatrix offsetMatrix(const FloatMatrix& m, float dx, float dy) {
    return {m.a, m.b, m.c, m.d, m.e + dx, m.f + dy};
}

inline void YRipMatrixTransformPoint(const FloatMatrix& m, float& x, float& y) { m.apply(x, y); }
inline FloatPoint YRipMatrixTransformPointD(const FloatMatrix& m, FloatPoint point) { return m.map(point); }
inline FloatPoint YRipMatrixTransformVector(float dx, float dy, const FloatMatrix& m) { return m.mapVector({dx, dy}); }
inline YRipRect YRipMatrixTransformRect(const YRipRect& rect, const FloatMatrix& m) { return m.map(rect); }

/// Whether lines along the axes stay along the axes.
inline bool YRipMatrixIsRectilinear(const FloatMatrix& m) { return (m.a == 0 && m.d == 0) || (m.b == 0 && m.c == 0); }

/// Places an annotation that does not turn with its page: the matrix turns the box about the top left corner of `rect`.
/// Nullopt for a rotation that is no quarter turn.
std::optional<FloatMatrix> QDPageRotationMatrix(int rotation, const YRipRect& rect);

}  // namespace nimbrel
