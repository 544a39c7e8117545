/* How an element is painted: colours, lines, and the extended graphics state. */
#ifndef NIMBREL_CONTENT_STATE_H
#define NIMBREL_CONTENT_STATE_H

#include <nimbrel/content_objects.h>
#include <nimbrel/geometry.h>
#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** A colour within its space. */
typedef struct QDEColorValue {
    QUFixed components[8]; /**< The first of them, as many as the space has. */
    /** All components, for a DeviceN space and one that has more than eight; else null. */
    QDEDeviceNColors deviceNColors;
    QDEPattern pattern; /**< For a Pattern space; else null. */
} QDEColorValue;
static_assert(sizeof(QDEColorValue) == 48, "hosts hold this record");

/** A colour and its space. */
typedef struct QDEColorSpec {
    QDEColorSpace space;
    QDEColorValue value;
} QDEColorSpec;
static_assert(sizeof(QDEColorSpec) == 56, "hosts hold this record");

/** A dash pattern; a `count` of 0 gives solid lines. */
typedef struct QDEDash {
    QUFixed phase;
    int32_t count;
    QUFixed lengths[11];
} QDEDash;
static_assert(sizeof(QDEDash) == 52, "hosts hold this record");

/** The fields of a QDEGraphicState that were set, and not left as they were before the content began. */
enum {
    QDEFillColorSet = 0x1,
    QDEFillSpaceSet = 0x2,
    QDEStrokeColorSet = 0x4,
    QDEStrokeSpaceSet = 0x8,
    QDEDashSet = 0x10,
    QDELineWidthSet = 0x20,
    QDEMiterLimitSet = 0x40,
    QDEFlatnessSet = 0x80,
    QDELineCapSet = 0x100,
    QDELineJoinSet = 0x200,
    QDERenderIntentSet = 0x400,
    QDEExtGStateSet = 0x800
};

/** How a path, an image, a form, a shading or a string of text is painted. Clear the record before filling it. The
 *  functions that read one take references of their own to the objects that it names; those that fill one give none,
 *  but for QDEDefaultGState. Lengths of more than 32767 units read as that, and stay unless a host changes them. */
typedef struct QDEGraphicState {
    uint32_t setFlags; /**< QDEFillColorSet and its fellows. */
    uint32_t reserved1;
    QDEColorSpec fillColor;
    QDEColorSpec strokeColor;
    QDEDash dash;
    QUFixed lineWidth;
    QUFixed miterLimit;
    QUFixed flatness;
    int32_t lineCap;
    int32_t lineJoin;
    QUAtom renderIntent; /**< 0 for none. */
    uint32_t reserved2;
    QDEExtGState extGState;
} QDEGraphicState;
static_assert(sizeof(QDEGraphicState) == 208 && offsetof(QDEGraphicState, extGState) == 200, "hosts hold this record");

/** Fills the first `size` bytes of a record with black and lines of width 1. It comes with a reference to DeviceGray
 *  for each of the two colours. */
NIMBREL_API void QDEDefaultGState(QDEGraphicState* state, int32_t size);

/* Extended graphics states (ISO 32000-1, 8.4.5). Each stands for an ExtGState dictionary, which the Set functions
 * change. The Get functions give the default of an entry that is absent. */

/** Returns the state of a dictionary. */
NIMBREL_API QDEExtGState QDEExtGStateCreate(const QabObj* dictionary);
/** Makes a state with a new dictionary in `doc`. */
NIMBREL_API QDEExtGState QDEExtGStateCreateNew(QabDoc doc);
NIMBREL_API void QDEExtGStateGetQabObj(QDEExtGState state, QabObj* dictionary);

NIMBREL_API QUFixed QDEExtGStateGetOpacityFill(QDEExtGState state);
NIMBREL_API QUFixed QDEExtGStateGetOpacityStroke(QDEExtGState state);
/** Returns the name of the blend mode, or the first of several; Compatible when there is none. */
NIMBREL_API QUAtom QDEExtGStateGetBlendMode(QDEExtGState state);
/** Whether opacities are shapes. */
NIMBREL_API QUBool QDEExtGStateGetAIS(QDEExtGState state);
/** Whether fills overprint, whether strokes do, and by which mode. */
NIMBREL_API QUBool QDEExtGStateGetOPFill(QDEExtGState state);
NIMBREL_API QUBool QDEExtGStateGetOPStroke(QDEExtGState state);
NIMBREL_API int32_t QDEExtGStateGetOPM(QDEExtGState state);
/** Whether thin strokes are adjusted. */
NIMBREL_API QUBool QDEExtGStateGetSA(QDEExtGState state);
/** Whether the glyphs of a text knock each other out; true by default. */
NIMBREL_API QUBool QDEExtGStateGetTK(QDEExtGState state);

NIMBREL_API void QDEExtGStateSetOpacityFill(QDEExtGState state, QUFixed opacity);
NIMBREL_API void QDEExtGStateSetOpacityStroke(QDEExtGState state, QUFixed opacity);
NIMBREL_API void QDEExtGStateSetBlendMode(QDEExtGState state, QUAtom mode);
NIMBREL_API void QDEExtGStateSetAIS(QDEExtGState state, QUBool isShape);
NIMBREL_API void QDEExtGStateSetOPFill(QDEExtGState state, QUBool overprint);
NIMBREL_API void QDEExtGStateSetOPStroke(QDEExtGState state, QUBool overprint);
NIMBREL_API void QDEExtGStateSetOPM(QDEExtGState state, int32_t mode);
NIMBREL_API void QDEExtGStateSetSA(QDEExtGState state, QUBool adjust);
NIMBREL_API void QDEExtGStateSetTK(QDEExtGState state, QUBool knockout);

/** Whether the dictionary says anything about a soft mask, be it that there is none. */
NIMBREL_API QUBool QDEExtGStateHasSoftMask(QDEExtGState state);
/** Returns the soft mask; null when the dictionary says nothing about it. */
NIMBREL_API QDESoftMask QDEExtGStateAcquireSoftMask(QDEExtGState state);
NIMBREL_API void QDEExtGStateSetSoftMask(QDEExtGState state, QDESoftMask mask);

/* Soft masks (ISO 32000-1, 11.6.5.2). One is either a dictionary or the name None, on which the functions for
 * dictionaries have no effect. Forms and masks of another document are copied. */

/** Returns the soft mask of a dictionary or a name; raises QUErrBadParameter for any other object. */
NIMBREL_API QDESoftMask QDESoftMaskCreateFromQabObj(const QabObj* object);
/** Returns the soft mask None, whatever the name. */
NIMBREL_API QDESoftMask QDESoftMaskCreateFromName(QUAtom name);

/** What of a form makes the mask. */
enum { QDESoftMaskLuminosity = 1, QDESoftMaskAlpha = 2 };

/** Makes a soft mask from a form, with a new dictionary in `doc`. */
NIMBREL_API QDESoftMask QDESoftMaskCreate(QabDoc doc, int32_t maskKind, QDEForm form);
NIMBREL_API void QDESoftMaskGetQabObj(QDESoftMask mask, QabObj* object);
/** Returns None, or QUAtomNull for a dictionary. */
NIMBREL_API QUAtom QDESoftMaskGetName(QDESoftMask mask);
/** Copies up to `capacity` components of the backdrop's colour and returns their number. With null for `values` it
 *  returns how many there are. */
NIMBREL_API int32_t QDESoftMaskGetBackdropColor(QDESoftMask mask, QUFixed* values, int32_t capacity);
NIMBREL_API void QDESoftMaskSetBackdropColor(QDESoftMask mask, const QUFixed* values, int32_t count);
/** Returns the null object when there is none. */
NIMBREL_API QabObj QDESoftMaskGetTransferFunction(QDESoftMask mask);
NIMBREL_API void QDESoftMaskSetTransferFunction(QDESoftMask mask, QabObj function);
/** Has another form make the mask. */
NIMBREL_API void QDESoftMaskSetXGroup(QDESoftMask mask, QDEForm form);

/** Returns the form that makes the mask, placed by `matrix`; null for the mask None. */
NIMBREL_API QDEForm QDESoftMaskAcquireForm(QDESoftMask mask, const QUFixedMatrix* matrix);

/* XObjects and transparency groups */

/** Returns the object that stands for the stream of an image or a form. */
NIMBREL_API QDEXObject QDEXObjectCreate(const QabObj* object);
NIMBREL_API void QDEXObjectGetQabObj(QDEXObject xobject, QabObj* object);

/** The only kind of group. */
enum { QDEXGroupTransparency = 1 };

/** Makes a group with a new dictionary in `doc`. */
NIMBREL_API QDEXGroup QDEXGroupCreate(QabDoc doc, int32_t groupKind);
/** Returns the group of a dictionary. */
NIMBREL_API QDEXGroup QDEXGroupCreateFromQabObj(const QabObj* dictionary);
NIMBREL_API void QDEXGroupGetQabObj(QDEXGroup group, QabObj* dictionary);
NIMBREL_API QUBool QDEXGroupGetIsolated(QDEXGroup group);
NIMBREL_API QUBool QDEXGroupGetKnockout(QDEXGroup group);
NIMBREL_API void QDEXGroupSetIsolated(QDEXGroup group, QUBool isolated);
NIMBREL_API void QDEXGroupSetKnockout(QDEXGroup group, QUBool knockout);
/** Returns the space that the group is blended in; null when it has none of its own. */
NIMBREL_API QDEColorSpace QDEXGroupAcquireColorSpace(QDEXGroup group);
/** A space of another document is copied. */
NIMBREL_API void QDEXGroupSetColorSpace(QDEXGroup group, QDEColorSpace space);

NIMBREL_END_C

#endif
