/* Converting short strings between the host's code page and PDF text, in the caller's buffers. Nothing here raises or
 * writes a terminator. Text objects (text.h) do more. */
#ifndef NIMBREL_HOST_TEXT_H
#define NIMBREL_HOST_TEXT_H

#include <nimbrel/text.h>

NIMBREL_BEGIN_C

/** Translates PDFDocEncoding to WinAnsiEncoding, in place if need be. A character that is missing there becomes a
 *  space. */
NIMBREL_API void QDXlateToHost(const char* in, char* out, int32_t length);

/** The reverse of QDXlateToHost. Returns `length`. */
NIMBREL_API int32_t QDXlateToPDFDocEnc(const char* in, char* out, int32_t length);

/** Converts a PDF text string and returns the bytes written, or without room the bytes needed. PDFDocEncoding is cut to
 *  fit; UTF-16 that does not fit gives 0. */
NIMBREL_API int32_t QDXlateToHostEx(const char* in, int32_t length, char* out, int32_t size);

/** Makes a PDF text string and returns the bytes written, or without room the bytes needed. With `unicode` it is
 *  UTF-16, of which only the mark is written when it does not fit; without, the bytes are copied and cut to fit. */
NIMBREL_API int32_t QDXlateToPDFDocEncEx(QUBool unicode, const char* in, int32_t length, char* out, int32_t size);

/** Returns 1 for a byte beyond ASCII, which may start a longer character; otherwise 0. */
NIMBREL_API int32_t QDHostMBLen(uint8_t byte);

/** Returns the encoding of the host's code page. */
NIMBREL_API QUHostEncoding QDGetHostEncoding(void);

NIMBREL_END_C

#endif
