/* Device contexts: what the calls that draw on windows and printers paint on. */
#ifndef NIMBREL_PLATFORM_H
#define NIMBREL_PLATFORM_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** A drawing target in whole pixels, with y growing downwards. */
typedef struct QUDeviceContextRec* QUDeviceContext;

/** The pixels of columns left to right - 1 and rows top to bottom - 1. */
typedef struct QUDeviceRect {
    int32_t left;
    int32_t top;
    int32_t right;
    int32_t bottom;
} QUDeviceRect;

/** Returns a context over the host's bitmap: rows of blue, green and red bytes, the top row first, `stride` bytes
 *  apart. `resolution` is in dots per inch. Drawing stays within `clipBox`, or within the bitmap when that is null.
 *  The bitmap must outlive the context; give the context back with QUDeviceContextDelete. Returns null for a null
 *  bitmap, a negative size, a stride below 3 x width, or when memory is exhausted. */
NIMBREL_API QUDeviceContext QUBitmapContextCreate(void* pixels, int32_t width, int32_t height, int32_t stride,
                                                  int32_t resolution, const QUDeviceRect* clipBox);

/** Frees a context, but not its bitmap; null is ignored. */
NIMBREL_API void QUDeviceContextDelete(QUDeviceContext context);

/** Takes `size` bytes of a job and returns 0, or an error code with which the job has failed. */
typedef NIMBREL_PROC(QUErrorCode, QUJobOutputProc, const void* bytes, int32_t size, void* clientData);

/** Returns a PostScript printer as a context, to draw on between QUPostScriptJobBeginPage and QUPostScriptJobEndPage.
 *  The job goes to `file`, or to `procedure` when that is null; both must last until QUPostScriptJobEnd, which frees
 *  the context. `resolution` is in dots per inch. Raises QUErrBadParameter without an output or a resolution. */
NIMBREL_API QUDeviceContext QUPostScriptJobCreate(QUFile file, QUJobOutputProc procedure, void* clientData,
                                                  int32_t resolution);

/** Starts a sheet of that many pixels. Raises QUErrBadParameter when one is open or the size is not positive. */
NIMBREL_API void QUPostScriptJobBeginPage(QUDeviceContext job, int32_t width, int32_t height);

/** Ends the sheet. Raises QUErrBadParameter when none is open, and the first error that writing the job has met. */
NIMBREL_API void QUPostScriptJobEndPage(QUDeviceContext job);

/** Ends the job and frees its context. Raises the first error that writing the job has met. */
NIMBREL_API void QUPostScriptJobEnd(QUDeviceContext job);

NIMBREL_END_C

#endif
