/* Editable images. */
#ifndef NIMBREL_CONTENT_IMAGES_H
#define NIMBREL_CONTENT_IMAGES_H

#include <nimbrel/content_objects.h>
#include <nimbrel/content_state.h>
#include <nimbrel/geometry.h>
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

/** One filter of a stream. The objects are the null object where there are none. `decodeParms` describes data that are
 *  encoded already. `encodeParms` is a dictionary for the encoder:
 *
 *  - CCITTFaxDecode needs Columns, and takes BlackIs1. It writes Group 4.
 *  - DCTDecode needs Columns, Rows, Colors and Q: a name from VeryLow, Low, Medium, High to VeryHigh, or a number
 *    from 20 to 100 as a name.
 *  - JPXDecode needs Columns, Rows and Colors, and Quality (a name: Low, Medium-Low, Medium, Medium-High or High)
 *    or Rate.
 *  - JBIG2Decode needs Width and Height.
 *
 *  The others need none. */
typedef struct QDEFilterSpec {
    QabObj decodeParms;
    QabObj encodeParms;
    QUAtom name;
} QDEFilterSpec;
static_assert(sizeof(QDEFilterSpec) == 24, "hosts hold this record");

/** The filters that data are encoded with, in the order that decodes them. Allocate it with room for `count` of
 *  them. */
typedef struct QDEFilterArray {
    int32_t count;
    QDEFilterSpec filters[1];
} QDEFilterArray;
static_assert(offsetof(QDEFilterArray, filters) == 8, "hosts hold this record");

/** Given to QDEImageCreate and the functions for data: the data have passed through the filters already. */
enum { QDEImageDataEncoded = 0x1 };

/** Makes an image: an image XObject with QDEImageExternal among the flags of `attrs`, of which `size` bytes are read,
 *  or else an inline image. `space` is that of the samples, or for a stencil that of `color`, which may be null. The
 *  data are read from `source` or, if that is null, from `data`, which has `length` bytes when the data are encoded.
 *  `filters` (may be null) are those that the data have passed through, or that an image XObject is to be encoded
 *  with. */
NIMBREL_API QDEImage QDEImageCreate(const QDEImageAttrs* attrs, int32_t size, const QUFixedMatrix* matrix,
                                    uint32_t dataFlags, QDEColorSpace space, const QDEColorValue* color,
                                    const QDEFilterArray* filters, QUStm source, const void* data, int32_t length);

/** Makes an element for an image XObject. A stencil needs the space of the colour that it is painted with; `color` may
 *  be null. Threads that put the image into documents of their own need an element each. */
NIMBREL_API QDEImage QDEImageCreateFromQabObj(const QabObj* xobject, const QUFixedMatrix* matrix, QDEColorSpace space,
                                              const QDEColorValue* color);

/** Returns a copy with a stream and masks of its own; null for an inline image and when copying fails. */
NIMBREL_API QDEImage QDEImageCreateClone(QDEImage image);

/** Tells whether it is an image XObject, and not an inline image. */
NIMBREL_API QUBool QDEImageIsQabObj(QDEImage image);

/** Gives the stream of an image XObject, or the dictionary of an inline image that was read from a page; else null. */
NIMBREL_API void QDEImageGetQabObj(QDEImage image, QabObj* object);

/** Returns the space of the samples, or for a stencil that of its colour; null when the image has none. */
NIMBREL_API QDEColorSpace QDEImageGetColorSpace(QDEImage image);

/** Sets the space that QDEImageGetColorSpace returns. The image's dictionary stays as it is. */
NIMBREL_API void QDEImageSetColorSpace(QDEImage image, QDEColorSpace space);

/** Copies the first `size` bytes of the attributes. */
NIMBREL_API void QDEImageGetAttrs(QDEImage image, QDEImageAttrs* attrs, int32_t size);

/** Copies up to `capacity` values of the decode array and returns their number; with a null buffer, how many there are.
 *  0 for an image without a decode array. */
NIMBREL_API int32_t QDEImageGetDecodeArray(QDEImage image, QUFixed* values, int32_t capacity);

/** Replaces the decode array. */
NIMBREL_API void QDEImageSetDecodeArray(QDEImage image, const QUFixed* values, int32_t count);

/** Returns the number of filters and fills `filters`, unless that is null. Its count is left as it is. */
NIMBREL_API int32_t QDEImageGetFilterArray(QDEImage image, QDEFilterArray* filters);

/** Returns the length of the decoded data. */
NIMBREL_API int32_t QDEImageGetDataLen(QDEImage image);

/** Copies the decoded data, QDEImageGetDataLen bytes. */
NIMBREL_API void QDEImageGetData(QDEImage image, uint32_t reserved, void* data);

/** Opens the data of an image XObject, decoded unless `dataFlags` has QDEImageDataEncoded. The caller closes the
 *  stream. Raises QUErrBadParameter for an inline image, as does QDEImageSetDataStm. */
NIMBREL_API QUStm QDEImageGetDataStm(QDEImage image, uint32_t dataFlags);

/** Replaces the data. Those of an image XObject are then stored without filters, unless `dataFlags` is
 *  QDEImageDataEncoded and they fit the present ones. An inline image takes as many bytes as it has. */
NIMBREL_API void QDEImageSetData(QDEImage image, uint32_t dataFlags, const void* data, int32_t length);

/** As QDEImageSetData from a stream. With `filters`, which replace the present ones, the data are encoded unless
 *  `dataFlags` is QDEImageDataEncoded. */
NIMBREL_API void QDEImageSetDataStm(QDEImage image, uint32_t dataFlags, const QDEFilterArray* filters, QUStm source);

/** Tells whether an inline image was made from encoded data. What QDEImageGetData gives is decoded even then. */
NIMBREL_API QUBool QDEImageDataIsEncoded(QDEImage image);

/** Tells whether the image has a soft mask. */
NIMBREL_API QUBool QDEImageHasSMask(QDEImage image);

/** Tells whether the image has a mask that is an image. */
NIMBREL_API QUBool QDEImageHasMaskStream(QDEImage image);

/** Returns a new element for the soft mask, or null. */
NIMBREL_API QDEImage QDEImageGetSMask(QDEImage image);

/** Returns a new element for the mask, or null when that is no image. */
NIMBREL_API QDEImage QDEImageGetMaskStream(QDEImage image);

/** Gives one image XObject another as its soft mask. */
NIMBREL_API void QDEImageSetSMask(QDEImage image, QDEImage mask);

/** Gives one image XObject another as its mask. */
NIMBREL_API void QDEImageSetMaskStream(QDEImage image, QDEImage mask);

/* Redaction. What these paint over is gone from the image and its masks, which show the new colour instead. An image
 * XObject changes wherever it is drawn. After redaction of any kind, save with QDSaveFull: an update leaves the old
 * data in the file. */

/** The colour to paint with. Images in other spaces than DeviceGray, DeviceRGB, DeviceCMYK and Indexed ones over these
 *  are painted with the highest value of each component. */
typedef struct QDEImageFillColor {
    uint32_t reserved;
    QUAtom space; /**< DeviceRGB. With any other, and without a colour, the highest values are painted. */
    uint8_t red, green, blue;
} QDEImageFillColor;
static_assert(sizeof(QDEImageFillColor) == 12, "hosts hold this record");

/** Paints over a quadrilateral of the content's space. Returns 0, and leaves the image as it is, when that misses the
 *  image or is thinner than a sample. */
NIMBREL_API int32_t QDEImageSubQuad(QDEImage image, const QUFixedQuad* quad, const QDEImageFillColor* color);

/** Does what QDEImageSubQuad does for `count` quadrilaterals, and stores in `results` what that returns for each.
 *  Returns 1. */
NIMBREL_API int32_t QDEImageSubQuad2(QDEImage image, const QUFixedQuad* quads, int32_t count, int32_t* results,
                                     const QDEImageFillColor* color);

/** Replaces the whole image by one pixel. `color` has the components of DeviceRGB, each of which is rounded to 0 or 1;
 *  null for white. */
NIMBREL_API void QDEImageRedact(QDEImage image, const QUFixed* color);

/* Present, but each raises QUErrNotImplemented. */

NIMBREL_API void QDEImageGetMatteArray(void);
NIMBREL_API void QDEImageSetMatteArray(void);
NIMBREL_API void QDEPSCreate(void);
NIMBREL_API void QDEPSCreateFromQabObj(void);
NIMBREL_API void QDEPSGetData(void);
NIMBREL_API void QDEPSGetDataStm(void);

NIMBREL_END_C

#endif
