/* Forms and images, as the enumerations of resources and contents hand them out. */
#ifndef NIMBREL_XOBJECTS_H
#define NIMBREL_XOBJECTS_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** A form or an image. It belongs to the library and lives until its document closes or is linearized. */
typedef struct QDXObjectRec* QDXObject;

/** What an image's dictionary says, or its JPEG 2000 data where that leaves it to them. */
typedef struct QDImageAttrs {
    int32_t width;
    int32_t height;
    int32_t bitsPerComponent; /**< 1 for an image mask. */
    QUBool imageMask;
    QUBool interpolate;
    QUBool hasDecode;
    QUFixed decode[8];       /**< The first values of the decode array. */
    QUAtom colorSpaceFamily; /**< 0 for an image mask. */
    QUBool indexed;
    int32_t hival;      /**< The highest index of an Indexed colour space. */
    QabObj colorSpace;  /**< The null object for an image mask. */
    int32_t dataLength; /**< Enough bytes for the samples: each component's rows are rounded up to whole bytes. */
} QDImageAttrs;
static_assert(sizeof(QDImageAttrs) == 80 && offsetof(QDImageAttrs, colorSpace) == 64, "hosts hold this record");

/** Returns the atom of Form or Image. */
NIMBREL_API QUAtom QDXObjectGetSubtype(QDXObject xobject);

/** Returns the stream. */
NIMBREL_API QabObj QDXObjectGetQabObj(QDXObject xobject);

/** Returns the data length of an image's attributes; 0 for a form. */
NIMBREL_API int32_t QDXObjectGetDataLength(QDXObject xobject);

/** Calls `proc` with each filter's name and parameters until it answers false. */
NIMBREL_API void QDXObjectEnumFilters(QDXObject xobject,
                                      NIMBREL_PROC(QUBool, proc, const char* filter, QabObj parms, void* clientData),
                                      void* clientData);

/** Calls `proc` with each decoded row of an image until it answers false. The last call has fewer bytes than a row,
 *  or none. */
NIMBREL_API void QDXObjectGetData(QDXObject image,
                                  NIMBREL_PROC(QUBool, proc, const char* row, int32_t length, void* clientData),
                                  void* clientData);

/** Copies the first `size` bytes of an image's attributes. */
NIMBREL_API void QDImageGetAttrs(QDXObject image, QDImageAttrs* attrs, int32_t size);

/** Copies at most `size` bytes of an Indexed image's colour table. CalRGB and Lab tables come converted to RGB. */
NIMBREL_API void QDImageColorSpaceGetIndexLookup(QDXObject image, uint8_t* table, int32_t size);

NIMBREL_END_C

#endif
