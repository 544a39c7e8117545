/* Forms, and the graphic objects of a content stream as it is played. */
#ifndef NIMBREL_GRAPHICS_H
#define NIMBREL_GRAPHICS_H

#include <nimbrel/fonts.h>
#include <nimbrel/geometry.h>
#include <nimbrel/xobjects.h>

NIMBREL_BEGIN_C

/** Stores the form's BBox. */
NIMBREL_API void QDFormGetBBox(QDXObject form, QUFixedRect* box);

/** Stores the form's Matrix. */
NIMBREL_API void QDFormGetMatrix(QDXObject form, QUFixedMatrix* matrix);

/** Returns the form's FormType; 0 when it has none. */
NIMBREL_API int32_t QDFormGetFormType(QDXObject form);

/** Returns the form's XUID entry. */
NIMBREL_API QabObj QDFormGetXUIDQabObj(QDXObject form);

/** Does nothing and returns 0. */
NIMBREL_API int32_t QDFormEnumPaintProc(QDXObject form, const void* procs, void* clientData);

/** A path, text, image, form or shading with its graphics state. The library hands none to hosts: to look into the
 *  content of a page, use QDPageAcquireQDEContent and its elements. The functions below serve code that was linked
 *  against them, and do not check the kind of what they are given. */
typedef const struct QDPlayStep* QDGraphic;

/** The text state (ISO 32000-1, 9.3) of a graphic object. */
typedef struct QDTextState {
    QDFont font;
    QUFixed charSpacing;
    QUFixed wordSpacing;
    QUFixed horizScale; /**< 1.0 is 100 %. */
    QUFixed leading;
    QUFixed rise;
    QUFixed fontSize;
    int32_t renderMode;
    QUFixed textMatrixA; /**< The first entry of the text matrix. */
} QDTextState;

/** A QDTextState with the font size as a float, and with the whole text matrix. */
typedef struct QDTextStateFloat {
    QDFont font;
    QUFixed charSpacing;
    QUFixed wordSpacing;
    QUFixed horizScale;
    QUFixed leading;
    QUFixed rise;
    float fontSize;
    int32_t renderMode;
    QUFixedMatrix textMatrix;
} QDTextStateFloat;

/** The graphics state (ISO 32000-1, 8.4) of a graphic object. */
typedef struct QDGraphicState {
    QUFixedMatrix ctm;
    QUFixed fillDeviceColor[4]; /**< The first four components. */
    QUFixed strokeDeviceColor[4];
    QUAtom fillFamily; /**< The name of the colour space's family. */
    QUAtom strokeFamily;
    QUFixed flatness;
    int32_t lineCap;
    QUFixed dashPhase;
    int32_t dashCount;
    QUFixed dash[10];
    int32_t lineJoin;
    QUFixed lineWidth;
    QUFixed miterLimit;
    QDTextStateFloat text;
} QDGraphicState;
static_assert(sizeof(QDTextState) == 40 && offsetof(QDGraphicState, text) == 136, "hosts hold these records");

/** Stores the graphic's bounds in the default space of its stream. */
NIMBREL_API void QDGraphicGetBBox(QDGraphic graphic, QUFixedRect* box);

/** Stores the current transformation matrix. */
NIMBREL_API void QDGraphicGetCurrentMatrix(QDGraphic graphic, QUFixedMatrix* matrix);

/** Copies the first `size` bytes of the graphics state. */
NIMBREL_API void QDGraphicGetState(QDGraphic graphic, QDGraphicState* state, int32_t size);

/** The flags of QDPathGetPaintOp. */
enum { QDPathClose = 1, QDPathStroke = 2, QDPathFill = 4, QDPathEvenOddFill = 8 };

/** Returns how a path is painted; 0 for one that only clips. */
NIMBREL_API uint32_t QDPathGetPaintOp(QDGraphic path);

/** Each procedure answers false to stop. */
typedef struct QDPathEnumMonitor {
    size_t size;
    NIMBREL_PROC(QUBool, moveTo, const QUFixedPoint* point, void* clientData);
    NIMBREL_PROC(QUBool, lineTo, const QUFixedPoint* point, void* clientData);
    NIMBREL_PROC(QUBool, curveTo, const QUFixedPoint* control1, const QUFixedPoint* control2, const QUFixedPoint* end,
                 void* clientData);
    NIMBREL_PROC(QUBool, curveToV, const QUFixedPoint* control2, const QUFixedPoint* end, void* clientData);
    NIMBREL_PROC(QUBool, curveToY, const QUFixedPoint* control1, const QUFixedPoint* end, void* clientData);
    NIMBREL_PROC(QUBool, rect, const QUFixedPoint* origin, const QUFixedPoint* size, void* clientData);
    NIMBREL_PROC(QUBool, closePath, void* clientData);
} QDPathEnumMonitor;

/** Reports a path's operations in user space. Returns how many operations and coordinates it has, or 0 when stopped. */
NIMBREL_API uint32_t QDPathEnum(QDGraphic path, const QDPathEnumMonitor* monitor, void* clientData);

/** Receives one string of a text, and the adjustment before it in em. Its result is ignored. */
typedef NIMBREL_PROC(QUBool, QDTextEnumProc, QDFont font, const char* bytes, int32_t count, QUFixed advanceBefore,
                     void* clientData);

/** Reports the strings of a text. */
NIMBREL_API void QDTextEnum(QDGraphic text, QDTextEnumProc proc, void* clientData);

/** Fills the whole record, whatever `size` says. */
NIMBREL_API void QDTextGetState(QDGraphic text, QDTextState* state, int32_t size);

/** As QDTextGetState with the font size as a float, and the whole text matrix. */
NIMBREL_API void QDTextGetStateFloat(QDGraphic text, QDTextStateFloat* state);

/** Stores the text matrix at the start of the line. */
NIMBREL_API void QDTextGetMatrix(QDGraphic text, QUFixedMatrix* matrix);

/** Copies the first `size` bytes of an inline image's attributes. */
NIMBREL_API void QDInlineImageGetAttrs(QDGraphic image, QDImageAttrs* attrs, int32_t size);

/** Copies at most `size` bytes of an inline image's decoded samples. */
NIMBREL_API void QDInlineImageGetData(QDGraphic image, uint8_t* data, int32_t size);

/** Copies at most `size` bytes of an Indexed inline image's colour table. */
NIMBREL_API void QDInlineImageColorSpaceGetIndexLookup(QDGraphic image, uint8_t* table, int32_t size);

NIMBREL_END_C

#endif
