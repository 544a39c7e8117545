/* The colour spaces, patterns and shadings of editable content. */
#ifndef NIMBREL_CONTENT_COLOUR_H
#define NIMBREL_CONTENT_COLOUR_H

#include <nimbrel/content_objects.h>
#include <nimbrel/geometry.h>
#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** What makes a CalGray space. A black point of zeros is left out, here and below. */
typedef struct QDECalGrayParams {
    float whitePoint[3];
    float blackPoint[3];
    float gamma;
} QDECalGrayParams;

/** What makes a CalRGB space. */
typedef struct QDECalRGBParams {
    float whitePoint[3];
    float blackPoint[3];
    float gamma[3];
    float matrix[9];
} QDECalRGBParams;

/** What makes a Lab space. */
typedef struct QDELabParams {
    float whitePoint[3];
    float blackPoint[3];
    float range[4];
} QDELabParams;

/** What makes an ICCBased space. */
typedef struct QDEICCBasedParams {
    uint32_t size; /**< sizeof(QDEICCBasedParams), here and below. */
    QUStm profile; /**< Read to its end, and left open. */
    int32_t components;
    QDEColorSpace alternate; /**< May be null. */
} QDEICCBasedParams;

/** What makes an Indexed space. */
typedef struct QDEIndexedParams {
    uint32_t size;
    QDEColorSpace base;
    uint16_t hival;
    const uint8_t* lookup;
    uint32_t lookupLength;
} QDEIndexedParams;

/** What makes a Separation space. */
typedef struct QDESeparationParams {
    uint32_t size;
    QUAtom name;
    QDEColorSpace alternate;
    QabObj tintTransform;
} QDESeparationParams;

/** What makes a DeviceN space. */
typedef struct QDEDeviceNParams {
    uint32_t size;
    const QUAtom* names;
    uint32_t nameCount;
    QDEColorSpace alternate;
    QabObj tintTransform;
} QDEDeviceNParams;

/** What makes a Pattern space for patterns that are painted in a colour. */
typedef struct QDEPatternParams {
    QDEColorSpace base; /**< The space of that colour. */
} QDEPatternParams;

/** Points to the parameters of a colour space, by its family. Device spaces have none. */
typedef union QDEColorSpaceParams {
    const QDECalGrayParams* calGray;
    const QDECalRGBParams* calRGB;
    const QDELabParams* lab;
    const QDEICCBasedParams* iccBased;
    const QDEIndexedParams* indexed;
    const QDESeparationParams* separation;
    const QDEDeviceNParams* deviceN;
    const QDEPatternParams* pattern;
} QDEColorSpaceParams;

/* Colour spaces. A space is a name or an array, and each has one object. */

/** Returns the colour space of a name or an array. The device spaces of inline images may be abbreviated. */
NIMBREL_API QDEColorSpace QDEColorSpaceCreateFromQabObj(const QabObj* object);

/** Returns DeviceGray, DeviceRGB or DeviceCMYK; raises QUErrBadParameter for any other name. */
NIMBREL_API QDEColorSpace QDEColorSpaceCreateFromName(QUAtom name);

/** Makes a colour space of that family. `params` may be null for a device space, and for a
 *  Pattern space without a colour space below it. */
NIMBREL_API QDEColorSpace QDEColorSpaceCreate(QUAtom family, const QDEColorSpaceParams* params);

/** Gives the name or the array. */
NIMBREL_API void QDEColorSpaceGetQabObj(QDEColorSpace space, QabObj* object);

/** Returns the name of the family, in full. */
NIMBREL_API QUAtom QDEColorSpaceGetName(QDEColorSpace space);

/** Returns the number of components of a colour. A Pattern space has as many as the space behind it, or 1. */
NIMBREL_API int32_t QDEColorSpaceGetNumComps(QDEColorSpace space);

/** Returns the family of the colours in an Indexed space. This, the highest index and the table raise
 *  QUErrWrongContentObject for any other space. */
NIMBREL_API QUAtom QDEColorSpaceGetBase(QDEColorSpace space);

/** Returns the number of components of a colour in an Indexed space's table. */
NIMBREL_API int32_t QDEColorSpaceGetBaseNumComps(QDEColorSpace space);

/** Returns the highest index, from 0 to 255. */
NIMBREL_API int32_t QDEColorSpaceGetHiVal(QDEColorSpace space);

/** Copies the colours of an Indexed space: a byte for each component of each index. */
NIMBREL_API void QDEColorSpaceGetCTable(QDEColorSpace space, uint8_t* table);

/* Patterns, and colours with many components */

/** Returns the pattern of a pattern dictionary or stream. */
NIMBREL_API QDEPattern QDEPatternCreate(const QabObj* object);
NIMBREL_API void QDEPatternGetQabObj(QDEPattern pattern, QabObj* object);

/** Makes the value of a colour with that many components. */
NIMBREL_API QDEDeviceNColors QDEDeviceNColorsCreate(const QUFixed* values, int32_t count);

/** Returns component `index` (from 0); raises QUErrBadParameter when there is none. */
NIMBREL_API QUFixed QDEDeviceNColorsGetColorValue(QDEDeviceNColors colors, int32_t index);

/* Shadings */

/** Makes an element that paints a shading dictionary. A direct one is copied. */
NIMBREL_API QDEShading QDEShadingCreateFromQabObj(const QabObj* shading, const QUFixedMatrix* matrix);
NIMBREL_API void QDEShadingGetQabObj(QDEShading shading, QabObj* object);

NIMBREL_END_C

#endif
