/* The small pictures of pages that a document may carry. Pixels are 8-bit RGB, rows from top to bottom. */
#ifndef NIMBREL_THUMBNAILS_H
#define NIMBREL_THUMBNAILS_H

#include <nimbrel/document.h>

NIMBREL_BEGIN_C

/** Whether page `index` has a thumbnail with a width or a height. */
NIMBREL_API QUBool QDThumbIsValid(QDDoc doc, int32_t index);

/** Gives the thumbnail's size, or zeros and false. Raises QUErrFileTimeout when a remote one cannot be fetched. */
NIMBREL_API QUBool QDThumbGetSize(QDDoc doc, int32_t index, int32_t* width, int32_t* height);

/** Gives the thumbnail's pixels, for QUfree, and returns their bytes. A missing or damaged one gives zeros and null.
 *  Raises QUErrFileTimeout when a remote one cannot be fetched. */
NIMBREL_API int32_t QDThumbGet(QDDoc doc, int32_t index, int32_t* width, int32_t* height, uint8_t** pixels);

/** Makes the colour space for QDThumbSet: DeviceRGB, or with `hival` and a table of hival + 1 colours an Indexed space
 *  over it. Returns the null object for any other family. */
NIMBREL_API QabObj QDThumbGetColorSpace(QDDoc doc, QUAtom family, int32_t hival, const uint8_t* table);

/** Sets the thumbnail. In an Indexed space each pixel takes a near colour of the table. It is stored with 8 bits per
 *  component, whatever `bitsPerComponent` says. */
NIMBREL_API void QDThumbSet(QDDoc doc, int32_t index, int32_t width, int32_t height, const uint8_t* pixels,
                            QabObj colorSpace, int32_t bitsPerComponent);

/** Removes the thumbnails of pages `first` to `last`. Raises QUErrBadParameter for a bad range. */
NIMBREL_API void QDDocDeleteThumbs(QDDoc doc, int32_t first, int32_t last);

/** A thumbnail that QDDocCreateThumbs has just stored. */
typedef struct QDThumbCreated {
    QabObj page;
    QabObj thumb;
    int32_t pageNumber;
    int16_t width;
    int16_t height;
    const uint8_t* pixels;
} QDThumbCreated;

/** A host's part in QDDocCreateThumbs. Any procedure may be null. */
typedef struct QDThumbCreationServer {
    size_t size; /**< sizeof(QDThumbCreationServer). */
    NIMBREL_PROC(void, notifyPage, int32_t index, void* clientData);
    /** Draws the page in the library's place. Answering false ends the whole run. */
    NIMBREL_PROC(QUBool, getThumbData, QDPage page, QUFixed scale, int32_t width, int32_t height, uint8_t* pixels,
                 void* clientData);
    NIMBREL_PROC(void, thumbCreated, const QDThumbCreated* thumb, void* clientData);
} QDThumbCreationServer;
static_assert(sizeof(QDThumbCreationServer) == 32, "hosts fill this record");

/** Gives a thumbnail to each page from `first` to `last` (or QDLastPage) that has none. `server` may be null; the
 *  monitor is not used. Raises QUErrBadParameter for a bad range, and for anything but DeviceRGB with 8 bits. */
NIMBREL_API void QDDocCreateThumbs(QDDoc doc, int32_t first, int32_t last, const QDThumbCreationServer* server,
                                   void* serverData, QUAtom family, int32_t bitsPerComponent, int32_t hival,
                                   const uint8_t* table, const QDProgressMonitor* monitor, void* monitorData,
                                   QDCancelProc cancel, void* cancelData);

NIMBREL_END_C

#endif
