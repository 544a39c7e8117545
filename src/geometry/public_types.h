// The library's own side of fixed-point and float geometry. Results are returned by value.
#pragma once

#include <nimbrel/geometry.h>

#include "geometry/matrix.h"

namespace nimbrel {

inline constexpr QUFixedMatrix fixedIdentity = {QUFixedOne, 0, 0, QUFixedOne, 0, 0};
inline constexpr QURealMatrix realIdentity = {1, 0, 0, 1, 0, 0};
/// The box that contains nothing, to which others are added.
inline constexpr QUFixedRect noBox = {INT32_MAX, INT32_MIN, INT32_MIN, INT32_MAX};

/// Fixed sums wrap around.
constexpr QUFixed fixedAdd(QUFixed x, QUFixed y) { return QUFixed(uint32_t(x) + uint32_t(y)); }
constexpr QUFixed fixedSubtract(QUFixed x, QUFixed y) { return QUFixed(uint32_t(x) - uint32_t(y)); }
constexpr QUFixed fixedNegate(QUFixed x) { return fixedSubtract(0, x); }

inline float toFloat(QUFixed value) { return float(value) / QUFixedOne; }

/// Held between -32767.0 and 32767.0.
QUFixed QUDoubleToFixedClamped(double value);
/// Beyond 32767 either way it gives the largest or the smallest QUFixed.
QUFixed QURealToFixedClamped(float value);

QURealMatrix QUFixedMatrixToReal(const QUFixedMatrix& matrix);
QURealRect QUFixedRectToReal(const QUFixedRect& rect);
QURealQuad QUFixedQuadToReal(const QUFixedQuad& quad);
/// Only the translation is clamped.
QUFixedMatrix QURealMatrixToFixed(const QURealMatrix& matrix);
QUFixedRect QURealRectToFixed(const QURealRect& rect);
QUFixedQuad QURealQuadToFixed(const QURealQuad& quad);

// Drawing works with the renderer's records; hosts, fonts and the text state speak fixed point.
inline QURealMatrix toReal(const FloatMatrix& m) { return {m.a, m.b, m.c, m.d, m.e, m.f}; }
inline QUFixedMatrix toFixed(const FloatMatrix& m) { return QURealMatrixToFixed(toReal(m)); }
inline FloatMatrix toMatrix(const QURealMatrix& m) { return {m.a, m.b, m.c, m.d, m.h, m.v}; }
inline FloatMatrix toMatrix(const QUFixedMatrix& m) { return toMatrix(QUFixedMatrixToReal(m)); }
inline Affine toAffine(const QURealMatrix& m) { return Affine::from(toMatrix(m)); }
inline Affine toAffine(const QUFixedMatrix& m) { return Affine::from(toMatrix(m)); }
inline QURealRect toReal(const YRipRect& r) { return {r.left, r.top, r.right, r.bottom}; }
inline QUFixedRect toFixed(const YRipRect& r) { return QURealRectToFixed(toReal(r)); }
inline YRipRect toRect(const QURealRect& r) { return {r.left, r.top, r.right, r.bottom}; }
inline YRipRect toRect(const QUFixedRect& r) { return toRect(QUFixedRectToReal(r)); }

bool QURealMatrixIsInvertible(const QURealMatrix& matrix);
/// 0, 90, 180 or 270, clockwise; 0 for any other turn.
int QURealMatrixGetRotation(const QURealMatrix& matrix);

void QUFixedRectNormalize(QUFixedRect& rect);
/// Always writes the result. Rectangles that only touch do intersect.
bool QUFixedRectIntersect(QUFixedRect& result, QUFixedRect first, QUFixedRect second);

/// The bounds of a quad, mapped first unless the matrix is null.
QUFixedRect QUFixedQuadTransformBBox(const QUFixedMatrix* matrix, QUFixedQuad quad);
QURealRect QURealQuadTransformBBox(const QURealMatrix* matrix, QURealQuad quad);
/// The same, leaving the mapped points in the quad.
QURealRect QURealQuadTransform(const QURealMatrix* matrix, QURealQuad& quad);
/// The same by way of floats, so that large coordinates are clamped instead of wrapping.
QUFixedRect QUFixedMatrixTransformQuad(const QUFixedMatrix* matrix, QUFixedQuad& quad);

}  // namespace nimbrel
