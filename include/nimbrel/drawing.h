/* Drawing pages and forms into memory and onto device contexts, and what helps to decide how.
 *
 * A matrix maps the page's user space to pixels whose y grows upwards, so that with the page's default matrix its top
 * row comes first in a buffer. Rectangles are in user space. A page is painted over what the target holds, so clear
 * that first; but a page with transparency turns its area white, and so does every draw onto a window. Malformed
 * content ends the drawing of its stream silently; other errors are raised. Without an exception frame a draw that
 * fails still returns what it returns for success: push a frame around every draw. */
#ifndef NIMBREL_DRAWING_H
#define NIMBREL_DRAWING_H

#include <nimbrel/document.h>
#include <nimbrel/geometry.h>
#include <nimbrel/platform.h>

NIMBREL_BEGIN_C

/** Draw flags. */
enum {
    QDDrawNoText = 0x100,
    QDDrawAllText = 0x200,     /**< Text is drawn even when it seems to lie outside the rectangles. */
    QDDrawForExport = 0x400,   /**< Optional content takes its automatic states for exporting; only into memory, and not
                                    in slices of time. */
    QDDrawStartsJob = 0x800,   /**< The page is the first of a PostScript job. */
    QDDrawFieldsOnly = 0x1000, /**< Together with QDDrawAnnots: widgets, and nothing else. Alone it draws nothing. */
    QDDrawOnPrinter = 0x2000,  /**< The target is a printer. */
    QDDrawForPrinting = 0x4000, /**< Annotations follow their rules for printing, and so does optional content, but
                                     not on windows or in slices of time. */
    QDDrawAnnots = 0x8000,
    QDDrawPrintNotes = 0x1000000, /**< Text annotations are drawn also when printing. */
    QDDrawTwoPasses = 0x2000000,  /**< See QDPageDrawEndEx. */
    QDDrawThinLines = 0x8000000   /**< Paths are stroked with hairlines. */
};

/** A draw flag: a PostScript printer too draws text with the fonts of its context. By default it is sent the glyphs. */
#define QDDrawSystemFonts 0x80000000u

/** The values of `pixelFormat`. */
enum {
    QDPixelsMono = 0,     /**< One bit, set where anything is painted. */
    QDPixelsHalftone = 1, /**< One bit of dithered gray. */
    QDPixelsGray8 = 2,
    QDPixelsBitField = 3,
    QDPixelsBGR24 = 4,
    QDPixelsRGB555 = 5,
    QDPixelsRGB24 = 6,
    QDPixelsCMYK32 = 7,
    QDPixelsMask8 = 100 /**< One byte of coverage. */
};

/** The values of `depthCode`. The last three draw with the options of the preferences. */
enum { QDDepthMono = 1, QDDepthHalftone = 2, QDDepthRGB24 = 24, QDDepthBGR24 = 25, QDDepthCMYK32 = 32 };

/** A host's bitmap, and the options to draw into it with. Zero it first. */
typedef struct QDBitmapDesc {
    /** sizeof(QDBitmapDesc). A smaller one leaves out fields from `exactAntialias` on; all before it are always
     *  read. */
    uint32_t size;
    uint32_t pixelFormat;
    uint32_t width;
    uint32_t height;
    uint32_t bytesPerPixel; /**< For QDPixelsBitField. */
    int32_t stride;         /**< Bytes per row. For the 24-bit and 32-bit formats, 0 means rows padded to 4 bytes. */
    uint32_t redBits, redShift, greenBits, greenShift, blueBits, blueShift; /**< For QDPixelsBitField. */
    QUBool textAntialias;
    uint16_t reserved50;
    QUBool antialias;
    uint16_t reserved54;
    QUBool smoothImages;
    uint16_t reserved58;
    uint16_t prefWord3; /**< Has no effect. */
    uint16_t reserved62;
    uint32_t prefWord2; /**< Has no effect. */
    QUBool topDown;     /**< For QDPixelsBitField: the row at y = 0 comes first. */
    uint16_t reserved70;
    uint32_t optionFlag72;   /**< Has no effect. */
    uint32_t exactAntialias; /**< Keeps rectangles and lines along the axes from snapping to pixels. */
    uint8_t reserved80[32];
    uint32_t colorReplace; /**< Draws on the paper and with the ink of QDPrefColorReplacement. */
    uint32_t reserved116;
} QDBitmapDesc;
static_assert(sizeof(QDBitmapDesc) == 120 && offsetof(QDBitmapDesc, stride) == 20 &&
                  offsetof(QDBitmapDesc, textAntialias) == 48 && offsetof(QDBitmapDesc, prefWord2) == 64 &&
                  offsetof(QDBitmapDesc, exactAntialias) == 76 && offsetof(QDBitmapDesc, colorReplace) == 112,
              "hosts fill this record");

/* Into memory. These return 0, or -1 when `abortProc` has stopped the draw; it may be null, and is asked a few times a
 * second. Only what lies in the `count` rectangles is drawn, or in the crop box when `rects` is null. A null page or
 * an empty bitmap draws nothing. They raise for a null matrix or buffer and for an unknown format. */

/** The most general call. Annotations that keep their size on screen are scaled by `zoom`. */
NIMBREL_API int32_t QDPageDrawContentsToMemoryExV4(QDPage page, const QURealMatrix* matrix, uint32_t flags,
                                                   const QUFixedRect* rects, int32_t count, const QDBitmapDesc* desc,
                                                   void* buffer, QUFixed zoom, QDCancelProc abortProc, void* abortData);

/** As QDPageDrawContentsToMemoryExV4 at a zoom of 1. */
NIMBREL_API int32_t QDPageDrawContentsToMemoryExV3(QDPage page, const QURealMatrix* matrix, uint32_t flags,
                                                   const QUFixedRect* rects, int32_t count, const QDBitmapDesc* desc,
                                                   void* buffer, QDCancelProc abortProc, void* abortData);

/** As QDPageDrawContentsToMemoryExV3 with a fixed-point matrix. */
NIMBREL_API int32_t QDPageDrawContentsToMemoryExV2(QDPage page, const QUFixedMatrix* matrix, uint32_t flags,
                                                   const QUFixedRect* rects, int32_t count, const QDBitmapDesc* desc,
                                                   void* buffer, QDCancelProc abortProc, void* abortData);

/** As QDPageDrawContentsToMemoryExV2 with the flag QDDrawAnnots. */
NIMBREL_API int32_t QDPageDrawContentsToMemoryV2(QDPage page, const QUFixedMatrix* matrix, const QUFixedRect* rects,
                                                 int32_t count, const QDBitmapDesc* desc, void* buffer,
                                                 QDCancelProc abortProc, void* abortData);

/** Draws into a bitmap that a depth code describes. */
NIMBREL_API int32_t QDPageDrawContentsToMemoryEx(QDPage page, const QUFixedMatrix* matrix, uint32_t flags,
                                                 const QUFixedRect* updateRect, int32_t depthCode, void* buffer,
                                                 int32_t width, int32_t height, int32_t stride, QDCancelProc abortProc,
                                                 void* abortData);

/** As QDPageDrawContentsToMemoryEx with the flag QDDrawAnnots. */
NIMBREL_API int32_t QDPageDrawContentsToMemory(QDPage page, const QUFixedMatrix* matrix, const QUFixedRect* updateRect,
                                               int32_t depthCode, void* buffer, int32_t width, int32_t height,
                                               int32_t stride, QDCancelProc abortProc, void* abortData);

/** Draws a form XObject within `clip`, which may be null. Anything but a stream draws nothing. */
NIMBREL_API int32_t QDDrawQabObjToMemoryV3(QabObj form, const QURealMatrix* matrix, const QUFixedRect* clip,
                                           const QDBitmapDesc* desc, void* buffer, QDCancelProc abortProc,
                                           void* abortData);

/** As QDDrawQabObjToMemoryV3 with a fixed-point matrix. */
NIMBREL_API int32_t QDDrawQabObjToMemoryV2(QabObj form, const QUFixedMatrix* matrix, const QUFixedRect* clip,
                                           const QDBitmapDesc* desc, void* buffer, QDCancelProc abortProc,
                                           void* abortData);

/** As QDDrawQabObjToMemoryV2, but `content`, unless it is null, is drawn in place of the form's own, with the form's
 *  resources. `contentMatrix` and `contentBox` then stand for the form's Matrix and BBox; either may be null. */
NIMBREL_API int32_t QDDrawQabObjToMemoryExV2(QabObj form, const QUFixedMatrix* matrix, const QUFixedRect* clip,
                                             const QDBitmapDesc* desc, void* buffer, QDCancelProc abortProc,
                                             void* abortData, const char* content, uint32_t contentLength,
                                             const QUFixedMatrix* contentMatrix, const QUFixedRect* contentBox);

/** Draws a form XObject into a bitmap that a depth code describes. */
NIMBREL_API int32_t QDDrawQabObjToMemory(QabObj form, const QUFixedMatrix* matrix, const QUFixedRect* clip,
                                         int32_t depthCode, void* buffer, int32_t width, int32_t height,
                                         int32_t stride);

/* In slices of time, so that a viewer can show the bitmap as it fills. */

/** A draw that has been prepared and not yet given back. */
typedef struct QDPageDrawProgressRec* QDPageDrawProgress;

/** What QDPageDrawInterval answers. */
enum { QDDrawFailed = 0, QDDrawAborted = 1, QDDrawFinished = 3, QDDrawUnfinished = 4 };

/** For QDPageDrawEnd. */
enum { QDDrawKeepUnfinished = 2 };

/** Prepares a draw like QDPageDrawContentsToMemoryExV4; null for a null page or an empty bitmap. The page and the
 *  buffer must stay until the draw is given back with QDPageDrawEnd. */
NIMBREL_API QDPageDrawProgress QDPageDrawBegin(QDPage page, const QURealMatrix* matrix, uint32_t flags,
                                               const QUFixedRect* rects, int32_t count, const QDBitmapDesc* desc,
                                               void* buffer, QDCancelProc abortProc, void* abortData, QUFixed zoom);

/** Draws for about that long and brings the bitmap up to date. Call it while it answers QDDrawUnfinished. It never
 *  raises. A linearized save of the document makes an unfinished draw fail, and so does its closing. */
NIMBREL_API int16_t QDPageDrawInterval(QDPageDrawProgress progress, uint32_t milliseconds);

/** Frees the draw. Give what QDPageDrawInterval answered last as `endResult`: the final output is written for
 *  QDDrawFinished, and for QDDrawKeepUnfinished, which keeps what an unfinished draw has painted so far. Returns
 *  null. */
NIMBREL_API void* QDPageDrawEnd(QDPageDrawProgress progress, uint16_t endResult);

/** As QDPageDrawEnd, but completes a draw with QDDrawTwoPasses first: its first pass has washed the page with white,
 *  and the second shows the page's invisible text on top. Writes the draw's timings to the debug log. Returns null, or
 *  QDMaxFontErrors of QDFontError, the unused ones zero, for the document's fonts that have failed and not been
 *  reported yet. Free them with QUfree. */
NIMBREL_API void* QDPageDrawEndEx(QDPageDrawProgress progress, uint16_t endResult);

/* Onto device contexts, with the options of the preferences. `window` is not used on this platform. These raise for a
 * null matrix and a null device context. */

/** The arguments of a draw onto a device context, as one record. */
typedef struct QDDrawWindowParams {
    uint64_t reserved;
    void* window;
    QUDeviceContext context;
    QUFixedMatrix matrix;
    uint32_t flags; /**< For pages. */
    QUFixedRect updateRect;
    uint32_t reserved68;
    QDCancelProc abortProc;
    void* abortData;
    QDOCContext ocContext; /**< Null for the document's. */
} QDDrawWindowParams;
static_assert(sizeof(QDDrawWindowParams) == 96 && offsetof(QDDrawWindowParams, updateRect) == 52,
              "hosts fill this record");

/** Draws what lies in `updateRect`, or in the crop box when that is null. A null page draws nothing. */
NIMBREL_API void QDPageDrawContentsToWindowEx(QDPage page, void* window, QUDeviceContext context, QUBool reserved,
                                              const QUFixedMatrix* matrix, uint32_t flags,
                                              const QUFixedRect* updateRect, QDCancelProc abortProc, void* abortData);

/** As QDPageDrawContentsToWindowEx with the flag QDDrawAnnots. */
NIMBREL_API void QDPageDrawContentsToWindow(QDPage page, void* window, QUDeviceContext context, QUBool reserved,
                                            const QUFixedMatrix* matrix, const QUFixedRect* updateRect,
                                            QDCancelProc abortProc, void* abortData);

/** As QDPageDrawContentsToWindow from a record. Nothing is drawn when the matrix leaves the update rectangle no
 *  area. */
NIMBREL_API void QDPageDrawContentsWithParams(QDPage page, const QDDrawWindowParams* params);

/** Draws a form XObject within `clip`, or within its BBox when that is null. Raises for anything but a stream. */
NIMBREL_API void QDDrawQabObjToWindow(QabObj form, void* window, QUDeviceContext context, QUBool reserved,
                                      const QUFixedMatrix* matrix, const QUFixedRect* clip, QDCancelProc abortProc,
                                      void* abortData);

/** As QDDrawQabObjToWindow from a record. Nothing is drawn for anything but a stream, or when the update rectangle has
 *  no area. */
NIMBREL_API void QDDrawQabObjWithParams(QabObj form, const QDDrawWindowParams* params);

/* Onto printers. What a printer cannot draw by itself is sent as pictures. Annotations follow their rules for printing.
 * `window` and `reserved` are not used on this platform. These return 0, or -1 when `abortProc` has stopped the draw or
 * a picture could not be made. They raise for a null page, matrix or device context, and QUErrTooComplex for a page
 * that asks for too much work in all. */

/** Prints what lies in `updateRect`, or in the crop box when that is null. The matrix leads to the printer's pixels,
 *  whose y grows downwards, as from QDPageGetFlippedMatrix. A `psLevel` of 2 or 3 sends PostScript of that language
 *  level, and raises when the printer takes none; with any other, the printer draws. The flag QDDrawStartsJob belongs
 *  on the first page of every PostScript job. */
NIMBREL_API int32_t QDPageDrawContentsToPrinterEx(QDPage page, void* window, QUDeviceContext context, QUBool reserved,
                                                  const QURealMatrix* matrix, uint32_t flags,
                                                  const QUFixedRect* updateRect, uint32_t psLevel,
                                                  QDCancelProc abortProc, void* abortData);

/** As QDPageDrawContentsToPrinterEx. */
NIMBREL_API int32_t QDPageDrawContentsToPrinterExV2(QDPage page, void* window, QUDeviceContext context, QUBool reserved,
                                                    const QURealMatrix* matrix, uint32_t flags,
                                                    const QUFixedRect* updateRect, uint32_t psLevel,
                                                    QDCancelProc abortProc, void* abortData);

/** As QDPageDrawContentsToPrinterExV2 with the flag QDDrawAnnots and without PostScript. */
NIMBREL_API int32_t QDPageDrawContentsToPrinter(QDPage page, void* window, QUDeviceContext context, QUBool reserved,
                                                const QURealMatrix* matrix, const QUFixedRect* updateRect,
                                                QDCancelProc abortProc, void* abortData);

/* What a page draws. */

/** Stores the bounds of the page's content within its crop box, whichever layers are hidden; the crop box itself for a
 *  blank page. */
NIMBREL_API void QDPageGetBBox(QDPage page, QUFixedRect* box);

/** Stores the bounds of the printable annotations that a draw with `flags` takes, and returns whether there are any. */
NIMBREL_API QUBool QDPageGetAnnotsBBox(QDPage page, uint32_t flags, int32_t rotation, QUFixedRect* box);

/** Whether the page's resources, and those of its annotations when asked, use opacity, blending or soft masks. */
NIMBREL_API QUBool QDPageHasTransparency(QDPage page, QUBool withAnnots);

/** The kinds of colour that a page paints with. */
typedef struct QDColorUse {
    QUBool blackAndWhite;
    QUBool gray;
    QUBool rgb;
    QUBool cmyk;
} QDColorUse;

/** Stores the kinds of colour in a draw with `flags`, and the highest resolution of its images in dots per inch, which
 *  is 200 when it has none. */
NIMBREL_API void QDPageGetUsedColorSpace(QDPage page, uint32_t flags, QDColorUse* use, uint32_t* imageResolution);

/** Returns the size of the page's unit in points. Drawing does not apply it. Raises for a null page. */
NIMBREL_API float QDPageGetUserUnitSize(QDPage page);

/** Sets it. Raises for a null page and a size that is not positive. */
NIMBREL_API void QDPageSetUserUnitSize(QDPage page, float size);

/** Returns 0: no document has a cover for rights management. */
NIMBREL_API int64_t QDDocGetRMSCover(QDDoc doc);

NIMBREL_END_C

#endif
