#include "geometry/public_types.h"

#include <algorithm>
#include <array>
#include <cmath>

namespace nimbrel {
namespace {

// The fixed and the float forms share their bodies through these two.
float dot(float a, float x, float b, float y, float offset = 0) { return a * x + b * y + offset; }
QUFixed dot(QUFixed a, QUFixed x, QUFixed b, QUFixed y, QUFixed offset = 0) {
    return fixedAdd(fixedAdd(QUFixedMul(a, x), QUFixedMul(b, y)), offset);
}

template <class Matrix, class Point>
Point transformed(const Matrix& m, const Point& point) {
    const auto [x, y] = point;
    return {dot(m.a, x, m.c, y, m.h), dot(m.b, x, m.d, y, m.v)};
}

template <class Matrix>
Matrix concatenated(const Matrix& second, const Matrix& first) {
    return {dot(first.a, second.a, first.b, second.c),           dot(first.a, second.b, first.b, second.d),
            dot(first.c, second.a, first.d, second.c),           dot(first.c, second.b, first.d, second.d),
            dot(first.h, second.a, first.v, second.c, second.h), dot(first.h, second.b, first.v, second.d, second.v)};
}

template <class Rect, class Matrix, class Quad>
Rect transformAndBound(const Matrix* matrix, Quad& quad) {
    if (matrix)
        for (auto& point : quad.points) point = transformed(*matrix, point);
    const auto [firstX, firstY] = quad.points[0];
    Rect box = {firstX, firstY, firstX, firstY};
    for (const auto& [x, y] : quad.points)
        box = {std::min(box.left, x), std::max(box.top, y), std::max(box.right, x), std::min(box.bottom, y)};
    return box;
}

template <class Quad, class Rect>
Quad cornersOf(const Rect& r) {
    return {{{r.left, r.top}, {r.right, r.top}, {r.left, r.bottom}, {r.right, r.bottom}}};
}

double determinantOf(const QURealMatrix& m) { return double(m.a) * m.d - double(m.b) * m.c; }

template <class Matrix, class Convert>
Matrix inverted(const QURealMatrix& m, Convert convert) {
    const double det = determinantOf(m);
    if (det == 0) return {convert(1), 0, 0, convert(1), 0, 0};
    return {convert(m.d / det),
            convert(-m.b / det),
            convert(-m.c / det),
            convert(m.a / det),
            convert((double(m.v) * m.c - double(m.h) * m.d) / det),
            convert((double(m.h) * m.b - double(m.v) * m.a) / det)};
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

QURealMatrix QURealMatrixInvert(const QURealMatrix& matrix) {
    return inverted<QURealMatrix>(matrix, [](double value) { return float(value); });
}

bool QURealMatrixIsInvertible(const QURealMatrix& matrix) {
    constexpr double smallestDeterminant = 2.33e-15;
    return std::abs(determinantOf(matrix)) >= smallestDeterminant;
}

int QURealMatrixGetRotation(const QURealMatrix& m) {
    const auto sign = [](float entry) { return (entry >= 1e-4f) - (entry <= -1e-4f); };
    if (sign(m.a) != 0 || sign(m.d) != 0) return sign(m.a) < 0 && sign(m.d) < 0 ? 180 : 0;
    if (sign(m.b) * sign(m.c) >= 0) return 0;
    return sign(m.b) < 0 ? 90 : 270;
}

bool QURealMatrixNearlyEqual(const QURealMatrix& first, const QURealMatrix& second) {
    const auto near = [&](float QURealMatrix::*entry, double tolerance = 0.001) {
        return std::abs(first.*entry - second.*entry) <= tolerance;
    };
    using M = QURealMatrix;
    return near(&M::a, 0.0001) && near(&M::b) && near(&M::c) && near(&M::d) && near(&M::h) && near(&M::v);
}

QUFixedRect QUFixedMatrixUnitSquareBBox(const QUFixedMatrix& matrix) {
    constexpr QUFixed hundredth = 655, half = QUFixedOne / 2;
    const auto whole = [](QUFixed value, QUFixed bias) { return fixedAdd(value, bias) & -QUFixedOne; };
    const QUFixedRect box =
        QUFixedQuadTransformBBox(&matrix, cornersOf<QUFixedQuad>(QUFixedRect{0, QUFixedOne, QUFixedOne, 0}));
    return {whole(box.left, hundredth), whole(box.top, half), whole(box.right, half), whole(box.bottom, hundredth)};
}

void QUFixedRectNormalize(QUFixedRect& rect) {
    if (rect.left > rect.right) std::swap(rect.left, rect.right);
    if (rect.bottom > rect.top) std::swap(rect.bottom, rect.top);
}

bool QUFixedRectIntersect(QUFixedRect& result, QUFixedRect first, QUFixedRect second) {
    QUFixedRectNormalize(first);
    QUFixedRectNormalize(second);
    result = {std::max(first.left, second.left), std::min(first.top, second.top), std::min(first.right, second.right),
              std::max(first.bottom, second.bottom)};
    return result.left <= result.right && result.bottom <= result.top;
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
    QURealQuadTransform(&realMatrix, realQuad);
    quad = QURealQuadToFixed(realQuad);
    return QUFixedQuadTransformBBox(nullptr, quad);
}

}  // namespace nimbrel

using namespace nimbrel;

void QUFixedMatrixConcat(QUFixedMatrix* result, const QUFixedMatrix* m1, const QUFixedMatrix* m2) {
    *result = concatenated(*m1, *m2);
}

void QUFixedMatrixInvert(QUFixedMatrix* result, const QUFixedMatrix* matrix) {
    *result = inverted<QUFixedMatrix>(QUFixedMatrixToReal(*matrix), FloatToQUFixed);
}

void QUFixedMatrixTransform(QUFixedPoint* result, const QUFixedMatrix* matrix, const QUFixedPoint* point) {
    *result = transformed(*matrix, *point);
}

void QUFixedMatrixTransformRect(QUFixedRect* result, const QUFixedMatrix* matrix, const QUFixedRect* rect) {
    *result = QUFixedQuadTransformBBox(matrix, cornersOf<QUFixedQuad>(*rect));
}

void QURealMatrixConcat(QURealMatrix* result, const QURealMatrix* m1, const QURealMatrix* m2) {
    *result = concatenated(*m1, *m2);
}

void QURealMatrixTransformRect(QURealRect* result, const QURealMatrix* matrix, const QURealRect* rect) {
    *result = QURealQuadTransformBBox(matrix, cornersOf<QURealQuad>(*rect));
}
