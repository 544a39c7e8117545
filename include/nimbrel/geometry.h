/* Fixed-point arithmetic, and points, rectangles and matrices in fixed point and in floats. Nothing here raises. */
#ifndef NIMBREL_GEOMETRY_H
#define NIMBREL_GEOMETRY_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

#define QUFixedOne ((QUFixed)0x10000)

/** `h` is x and `v` is y. */
typedef struct QUFixedPoint {
    QUFixed h, v;
} QUFixedPoint;

/** `top` is the larger y. */
typedef struct QUFixedRect {
    QUFixed left, top, right, bottom;
} QUFixedRect;

/** Maps (x, y) to (a x + c y + h, b x + d y + v). */
typedef struct QUFixedMatrix {
    QUFixed a, b, c, d, h, v;
} QUFixedMatrix;

/** A quadrilateral, by its corners. */
typedef struct QUFixedQuad {
    QUFixedPoint points[4];
} QUFixedQuad;

/** QUFixedPoint in floats. */
typedef struct QURealPoint {
    float x, y;
} QURealPoint;

/** QUFixedRect in floats. */
typedef struct QURealRect {
    float left, top, right, bottom;
} QURealRect;

/** QUFixedMatrix in floats. */
typedef struct QURealMatrix {
    float a, b, c, d, h, v;
} QURealMatrix;

/** QUFixedQuad in floats. */
typedef struct QURealQuad {
    QURealPoint points[4];
} QURealQuad;

/** Returns the product, cut towards zero; it wraps on overflow. */
NIMBREL_API QUFixed QUFixedMul(QUFixed x, QUFixed y);

/** Returns the quotient in single precision; 0x80000000 when it does not fit. */
NIMBREL_API QUFixed QUFixedDiv(QUFixed x, QUFixed y);

/** Returns the nearest float. */
NIMBREL_API float QUFixedToFloat(QUFixed value);

/** Rounds half away from zero; 0x80000000 when the value does not fit. */
NIMBREL_API QUFixed FloatToQUFixed(double value);

/** Reads a decimal number with a point, whatever the locale; 0 when the text does not start with one. */
NIMBREL_API QUFixed QUCStringToFixed(const char* text);

/** Writes the value with at most `decimals` (up to 9) decimals and no trailing zeros, cut to fit the buffer. */
NIMBREL_API void QUFixedToCString(QUFixed value, char* buffer, int32_t size, int16_t decimals);

/** Gives the matrix that applies `m2` and then `m1`. Here and below the result may be one of the inputs. */
NIMBREL_API void QUFixedMatrixConcat(QUFixedMatrix* result, const QUFixedMatrix* m1, const QUFixedMatrix* m2);

/** Gives the inverse, or the identity when there is none. */
NIMBREL_API void QUFixedMatrixInvert(QUFixedMatrix* result, const QUFixedMatrix* matrix);

/** Maps a point. */
NIMBREL_API void QUFixedMatrixTransform(QUFixedPoint* result, const QUFixedMatrix* matrix, const QUFixedPoint* point);

/** Gives the bounds of the four mapped corners. */
NIMBREL_API void QUFixedMatrixTransformRect(QUFixedRect* result, const QUFixedMatrix* matrix, const QUFixedRect* rect);

/** As QUFixedMatrixConcat, in floats. */
NIMBREL_API void QURealMatrixConcat(QURealMatrix* result, const QURealMatrix* m1, const QURealMatrix* m2);

/** As QUFixedMatrixTransformRect, in floats. */
NIMBREL_API void QURealMatrixTransformRect(QURealRect* result, const QURealMatrix* matrix, const QURealRect* rect);

NIMBREL_END_C

#endif
