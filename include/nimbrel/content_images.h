/* Editable images. */
#ifndef NIMBREL_CONTENT_IMAGES_H
#define NIMBREL_CONTENT_IMAGES_H

#include <nimbrel/content_objects.h>
#include <nimbrel/types.h>

NIMBREL_BEGIN_C

enum {
    QDEImageExternal = 0x01,    /**< An image XObject, not an inline image. */
    QDEImageIsMask = 0x02,      /**< A stencil that is painted with the fill colour. */
    QDEImageInterpolate = 0x04, /**< Samples are to be smoothed. */
    QDEImageHasDecode = 0x08,
    QDEImageIndexed = 0x10,
    QDEImageMaskedByDict = 0x20, /**< Its Mask is a dictionary. */
    QDEImageMaskedByColor = 0x40 /**< Its Mask is an array. */
};

/** What an image's dictionary says. */
typedef struct QDEImageAttrs {
    uint32_t flags; /**< QDEImageExternal and its fellows. */
    int32_t width;
    int32_t height;
    int32_t bitsPerComponent;
    QUFixed decode[8]; /**< The first values of the decode array. */
    QUAtom intent;     /**< The rendering intent; 0 or QUAtomNull for none. */
} QDEImageAttrs;
static_assert(sizeof(QDEImageAttrs) == 52, "hosts hold this record");

/** One filter of a stream. The objects are the null object where there are none. */
typedef struct QDEFilterSpec {
    QabObj decodeParms;
    QabObj encodeParms;
    QUAtom name;
} QDEFilterSpec;
static_assert(sizeof(QDEFilterSpec) == 24, "hosts hold this record");

/** The filters that data are encoded with, in the order that decodes them. Allocate it with room for `count` of them.
 */
typedef struct QDEFilterArray {
    int32_t count;
    QDEFilterSpec filters[1];
} QDEFilterArray;
static_assert(offsetof(QDEFilterArray, filters) == 8, "hosts hold this record");

NIMBREL_END_C

#endif
