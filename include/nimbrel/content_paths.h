/* Editable paths. */
#ifndef NIMBREL_CONTENT_PATHS_H
#define NIMBREL_CONTENT_PATHS_H

#include <nimbrel/content_objects.h>
#include <nimbrel/geometry.h>
#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** The segments of a path. A path's data is a row of them, each a code followed by its coordinates. */
enum {
    QDEMoveTo = 0,   /**< x, y */
    QDELineTo = 1,   /**< x, y */
    QDECurveTo = 2,  /**< x1, y1, x2, y2, x3, y3 */
    QDECurveToV = 3, /**< x2, y2, x3, y3: the first control point is the current point. */
    QDECurveToY = 4, /**< x1, y1, x3, y3: the second control point is the end point. */
    QDERect = 5,     /**< x, y, width, height */
    QDEClosePath = 6
};

/** How a path is painted, or used as a clip. */
enum {
    QDEPathInvisible = 0,
    QDEPathStroke = 0x1,
    QDEPathFill = 0x2,       /**< By the non-zero winding rule. */
    QDEPathEvenOddFill = 0x4 /**< By the even-odd rule. */
};

/** Makes a path without segments, which is not painted. */
NIMBREL_API QDEPath QDEPathCreate(void);

/** Appends a segment, which takes as many of the six numbers as it has coordinates. An unknown code takes none. A null
 *  path is ignored. */
NIMBREL_API void QDEPathAddSegment(QDEPath path, uint32_t code, QUFixed a, QUFixed b, QUFixed c, QUFixed d, QUFixed e,
                                   QUFixed f);

/** Copies up to `size` bytes of the path's data and returns their number: codes as integers, coordinates as QUFixed.
 *  Without a buffer, or with size 0, it returns the length of the data in bytes. */
NIMBREL_API uint32_t QDEPathGetData(QDEPath path, void* buffer, uint32_t size);

/** Replaces the segments. `size` counts bytes and is rounded up to whole words. Returns 1. */
NIMBREL_API uint32_t QDEPathSetData(QDEPath path, const void* data, uint32_t size);

/** As QDEPathSetData with codes and coordinates as floats: QDEPathGetData with `set` 0, and QDEPathSetData, which then
 *  returns 0, with 1. */
NIMBREL_API uint32_t QDEPathFloatData(QDEPath path, float* buffer, uint32_t size, int32_t set);

/** Returns QDEPathStroke and its fellows. */
NIMBREL_API uint32_t QDEPathGetPaintOp(QDEPath path);
NIMBREL_API void QDEPathSetPaintOp(QDEPath path, uint32_t paintOp);

/** Takes out what lies in a quadrilateral of the content's space, as for redaction: of a filled path the area, which is
 *  then filled by the even-odd rule, and of any other the lines. For lines, the quadrilateral counts as a parallelogram
 *  around its corners. Nothing happens when either is null. */
NIMBREL_API void QDEPathSubQuad(QDEPath path, const QUFixedQuad* quad);

NIMBREL_END_C

#endif
