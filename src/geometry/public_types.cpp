/*
 * Converts matrices, rectangles and quads between fixed point and float, and maps points, quads
 * and rectangles through matrices of either kind. Quads of both kinds share one template, which
 * moves the points and returns the box around them. A fixed rectangle joins that route through its
 * corners, while a float one is mapped by the renderer's own matrix type. The functions outside
 * the namespace write their answer through their first pointer.
 */
#include "geometry/public_types.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace nimbrel {
namespace {

/// Lets matrices work in fixed point, where sums wrap around.
struct FixedNumber {
    QUFixed value;
    friend FixedNumber operator+(FixedNumber x, FixedNumber y) { return {fixedAdd(x.value, y.value)}; }
    friend FixedNumber operator*(FixedNumber x, FixedNumber y) { return {QUFixedMul(x.value, y.value)}; }
};
using FixedMatrix = BasicMatrix<FixedNumber>;

FixedMatrix fixedMatrix(const QUFixedMatrix& m) { return {{m.a}, {m.b}, {m.c}, {m.d}, {m.h}, {m.v}}; }

// `apply` changes x and y in place, so it works on copies and the caller's point stays as it was.
QUFixedPoint mapped(const QUFixedMatrix& matrix, QUFixedPoint point) {
    FixedNumber x{point.h}, y{point.v};
    fixedMatrix(matrix).apply(x, y);
    return {x.value, y.value};
}
QURealPoint mapped(const QURealMatrix& matrix, QURealPoint point) {
    toMatrix(matrix).apply(point.x, point.y);
    return point;
}

// Overwrites the quad with the mapped points. A null matrix leaves them alone and only the bounds
// are taken.
template <class Rect, class Matrix, class Quad>
Rect transformAndBound(const Matrix* matrix, Quad& quad) {
    if (matrix)
        for (auto& point : quad.points) point = mapped(*matrix, point);
    // The box starts at the first point, not at zero, so a quad far from the origin does not get
    // bounds that reach back to it.
    const auto [firstX, firstY] = quad.points[0];
    Rect box = {firstX, firstY, firstX, firstY};
    for (const auto& [x, y] : quad.points) box = united(box, {x, y, x, y});
    return box;
}

template <class Quad, class Rect>
Quad cornersOf(const Rect& r) {
    return {{{r.left, r.top}, {r.right, r.top}, {r.left, r.bottom}, {r.right, r.bottom}}};
}

}  // namespace

QURealMatrix QUFixedMatrixToReal(const QUFixedMatrix& m) {
    return {QUFixedToFloat(m.a), QUFixedToFloat(m.b), QUFixedToFloat(m.c),
            QUFixedToFloat(m.d), QUFixedToFloat(m.h), QUFixedToFloat(m.v)};
}

QURealRect QUFixedRectToReal(const QUFixedRect& r) {
    return {QUFixedToFloat(r.left), QUFixedToFloat(r.top), QUFixedToFloat(r.right), QUFixedToFloat(r.bottom)};
}

QURealQuad QUFixedQuadToReal(const QUFixedQuad& quad) {
    QURealQuad result;
    std::ranges::transform(quad.points, result.points, [](QUFixedPoint p) {
        return QURealPoint{QUFixedToFloat(p.h), QUFixedToFloat(p.v)};
    });
    return result;
}

QUFixedMatrix QURealMatrixToFixed(const QURealMatrix& m) {
    return {FloatToQUFixed(m.a), FloatToQUFixed(m.b),         FloatToQUFixed(m.c),
            FloatToQUFixed(m.d), QUDoubleToFixedClamped(m.h), QUDoubleToFixedClamped(m.v)};
}

QUFixedRect QURealRectToFixed(const QURealRect& r) {
    // The low end stops at -INT32_MAX, one above INT32_MIN, so that a side can still be negated
    // without overflow: -40000 gives -2147483647. NaN fails the comparison and goes on to
    // QURealToFixedClamped.
    const auto convert = [](float value) { return value < -32767 ? -INT32_MAX : QURealToFixedClamped(value); };
    return {convert(r.left), convert(r.top), convert(r.right), convert(r.bottom)};
}

QUFixedQuad QURealQuadToFixed(const QURealQuad& quad) {
    QUFixedQuad result;
    std::ranges::transform(quad.points, result.points, [](QURealPoint p) {
        return QUFixedPoint{QURealToFixedClamped(p.x), QURealToFixedClamped(p.y)};
    });
    return result;
}

bool QURealMatrixIsInvertible(const QURealMatrix& m) {
    constexpr double smallestDeterminant = 2.33e-15;  // given
    // The products are taken in double, where the product of two floats is exact, so nearly equal
    // terms do not cancel to noise. A uniform scale of 1e-7 passes with 1e-14, one of 1e-8 fails
    // with 1e-16, and NaN fails too.
    return std::abs(double(m.a) * m.d - double(m.b) * m.c) >= smallestDeterminant;
}

int QURealMatrixGetRotation(const QURealMatrix& m) {
    const auto sign = [](float entry) { return (entry >= 1e-4f) - (entry <= -1e-4f); };  // given
    // The diagonal decides first, and both entries must be negative for 180: a = -1, d = 1 is a
    // mirror image and gives 0.
    if (sign(m.a) != 0 || sign(m.d) != 0) return sign(m.a) < 0 && sign(m.d) < 0 ? 180 : 0;
    // A quarter turn needs b and c of opposite sign. b = -1, c = 1 gives 90, and the reverse gives
    // 270.
    if (sign(m.b) * sign(m.c) >= 0) return 0;
    return sign(m.b) < 0 ? 90 : 270;
}

void QUFixedRectNormalize(QUFixedRect& rect) {
    if (rect.left > rect.right) std::swap(rect.left, rect.right);
    if (rect.bottom > rect.top) std::swap(rect.bottom, rect.top);
}

// Both inputs are copies, so they can be normalized freely and `result` may be one of the caller's
// own arguments.
bool QUFixedRectIntersect(QUFixedRect& result, QUFixedRect first, QUFixedRect second) {
    QUFixedRectNormalize(first);
    QUFixedRectNormalize(second);
    return YRipRectIntersect(result, first, second);
}

QUFixedRect QUFixedQuadTransformBBox(const QUFixedMatrix* matrix, QUFixedQuad quad) {
    return transformAndBound<QUFixedRect>(matrix, quad);
}

QURealRect QURealQuadTransformBBox(const QURealMatrix* matrix, QURealQuad quad) {
    return QURealQuadTransform(matrix, quad);
}

QURealRect QURealQuadTransform(const QURealMatrix* matrix, QURealQuad& quad) {
    return transformAndBound<QURealRect>(matrix, quad);
}

QUFixedRect QUFixedMatrixTransformQuad(const QUFixedMatrix* matrix, QUFixedQuad& quad) {
    const QURealMatrix realMatrix = matrix ? QUFixedMatrixToReal(*matrix) : realIdentity;
    QURealQuad realQuad = QUFixedQuadToReal(quad);
    // Only the mapped points matter here. The float bounds are dropped, because clamping may still
    // move the points.
    QURealQuadTransform(&realMatrix, realQuad);
    quad = QURealQuadToFixed(realQuad);
    // The null matrix keeps the points, already mapped, from being mapped a second time.
    return QUFixedQuadTransformBBox(nullptr, quad);
}

}  // namespace nimbrel

using namespace nimbrel;

void QUFixedMatrixConcat(QUFixedMatrix* result, const QUFixedMatrix* m1, const QUFixedMatrix* m2) {
    // The operands are swapped: m2 comes first, then m1. The product is complete before it is
    // stored, so `result` may be m1 or m2.
    const auto [a, b, c, d, e, f] = fixedMatrix(*m2).then(fixedMatrix(*m1));
    *result = {a.value, b.value, c.value, d.value, e.value, f.value};
}

void QUFixedMatrixInvert(QUFixedMatrix* result, const QUFixedMatrix* matrix) {
    // A matrix without an inverse is no error; the result is then a default Affine.
    const auto [a, b, c, d, e, f] = toAffine(*matrix).inverse().value_or(Affine());
    *result = {FloatToQUFixed(a), FloatToQUFixed(b), FloatToQUFixed(c),
               FloatToQUFixed(d), FloatToQUFixed(e), FloatToQUFixed(f)};
}

void QUFixedMatrixTransform(QUFixedPoint* result, const QUFixedMatrix* matrix, const QUFixedPoint* point) {
    *result = mapped(*matrix, *point);
}

// The result is upright and has its sides in order even if the matrix flips or turns the
// rectangle. The matrix may be null, `rect` may not.
void QUFixedMatrixTransformRect(QUFixedRect* result, const QUFixedMatrix* matrix, const QUFixedRect* rect) {
    *result = QUFixedQuadTransformBBox(matrix, cornersOf<QUFixedQuad>(*rect));
}

void QURealMatrixConcat(QURealMatrix* result, const QURealMatrix* m1, const QURealMatrix* m2) {
    *result = toReal(toMatrix(*m2).then(toMatrix(*m1)));
}

void QURealMatrixTransformRect(QURealRect* result, const QURealMatrix* matrix, const QURealRect* rect) {
    *result = toReal(toMatrix(*matrix).map(toRect(*rect)));
}
