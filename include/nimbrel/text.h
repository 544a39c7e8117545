/* Text objects: a text in a host encoding, in UTF-16 or in both, with a language and a country.
 *
 * Unless noted, a handle that is not a live text raises QUErrBadParameter. A constructor's result goes back through
 * QUTextDestroy, and the result of a function whose name ends in Copy through QUfree. */
#ifndef NIMBREL_TEXT_H
#define NIMBREL_TEXT_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** A character set, each of which stands for one code page. */
typedef int32_t QUHostEncoding;
enum {
    QUEncodingRoman = 0,
    QUEncodingJapanese = 128,
    QUEncodingKorean = 129,
    QUEncodingSimplifiedChinese = 134,
    QUEncodingTraditionalChinese = 136,
    QUEncodingGreek = 161,
    QUEncodingTurkish = 162,
    QUEncodingHebrew = 177,
    QUEncodingArabic = 178,
    QUEncodingBaltic = 186,
    QUEncodingCyrillic = 204,
    QUEncodingThai = 222,
    QUEncodingCentralEuropean = 238
};

/** A writing system. */
typedef int32_t QUScript;
enum {
    QUScriptRoman = 0,
    QUScriptJapanese = 1,
    QUScriptTraditionalChinese = 2,
    QUScriptKorean = 3,
    QUScriptArabic = 4,
    QUScriptHebrew = 5,
    QUScriptGreek = 6,
    QUScriptCyrillic = 7,
    QUScriptThai = 21,
    QUScriptSimplifiedChinese = 25,
    QUScriptCentralEuropean = 29
};

/** No format writes or strips a byte-order mark. */
typedef int32_t QUUnicodeFormat;
enum { QUUTF16BigEndian = 0, QUUTF16HostEndian = 1, QUUTF8 = 2 };

/** Returns the encoding of a script; Roman for an unknown one. */
NIMBREL_API QUHostEncoding QUScriptToHostEncoding(QUScript script);
/** Returns the script of an encoding; Roman when it has none. */
NIMBREL_API QUScript QUScriptFromHostEncoding(QUHostEncoding encoding);

/* Making and freeing. Null input gives an empty text. Sized input ends early at a terminator; sizes are in bytes,
 * and a negative one raises QUErrBadParameter. */

/** Returns an empty text. */
NIMBREL_API QUText QUTextNew(void);
/** Frees a text; anything else is ignored. */
NIMBREL_API void QUTextDestroy(QUText text);
/** Returns a copy. */
NIMBREL_API QUText QUTextDup(QUText text);
/** Makes a text of bytes in a host encoding. */
NIMBREL_API QUText QUTextFromEncoded(const char* bytes, QUHostEncoding encoding);
NIMBREL_API QUText QUTextFromSizedEncoded(const char* bytes, int32_t size, QUHostEncoding encoding);
/** Makes a text of bytes in a script's encoding. */
NIMBREL_API QUText QUTextFromScriptText(const char* bytes, QUScript script);
NIMBREL_API QUText QUTextFromSizedScriptText(const char* bytes, int32_t size, QUScript script);
/** Makes a text of Unicode. An odd size of UTF-16 is rounded up. */
NIMBREL_API QUText QUTextFromUnicode(const void* input, QUUnicodeFormat format);
NIMBREL_API QUText QUTextFromSizedUnicode(const void* input, QUUnicodeFormat format, int32_t size);
/** Makes a text of a PDF text string: PDFDocEncoding, or UTF-16 behind a mark and an optional language escape. */
NIMBREL_API QUText QUTextFromQDText(const char* string);
NIMBREL_API QUText QUTextFromSizedQDText(const char* string, int32_t size);
/** Makes a text of a number's decimal digits. */
NIMBREL_API QUText QUTextFromInt32(int32_t value);
NIMBREL_API QUText QUTextFromUns32(uint32_t value);

/* Replacing the content, language and country included. Null input raises QUErrBadParameter; a negative size counts as
 * 0. */

/** Makes `destination` equal to `source`. */
NIMBREL_API void QUTextCopy(QUText destination, QUText source);
/** Clears a text; anything else is ignored. */
NIMBREL_API void QUTextMakeEmpty(QUText text);
/** Sets bytes in a host encoding. */
NIMBREL_API void QUTextSetEncoded(QUText text, const char* bytes, QUHostEncoding encoding);
NIMBREL_API void QUTextSetSizedEncoded(QUText text, const char* bytes, int32_t size, QUHostEncoding encoding);
/** Sets bytes in a script's encoding. */
NIMBREL_API void QUTextSetScriptText(QUText text, const char* bytes, QUScript script);
NIMBREL_API void QUTextSetSizedScriptText(QUText text, const char* bytes, int32_t size, QUScript script);
/** Sets Unicode. An odd size of UTF-16 is rounded down. */
NIMBREL_API void QUTextSetUnicode(QUText text, const void* input, QUUnicodeFormat format);
NIMBREL_API void QUTextSetSizedUnicode(QUText text, const void* input, QUUnicodeFormat format, int32_t size);
/** Sets a PDF text string. */
NIMBREL_API void QUTextSetQDText(QUText text, const char* string);
NIMBREL_API void QUTextSetSizedQDText(QUText text, const char* string, int32_t size);

/* Reading. A pointer that the text owns stays valid until the text changes. */

/** Returns the text's own bytes: those it holds already, in whatever encoding, or else a conversion to `encoding`. */
NIMBREL_API const char* QUTextGetEncoded(QUText text, QUHostEncoding encoding);
NIMBREL_API const char* QUTextGetScriptText(QUText text, QUScript script);
/** Returns a copy of those bytes; null for a handle that is not a text. */
NIMBREL_API char* QUTextGetEncodedCopy(QUText text, QUHostEncoding encoding);
NIMBREL_API char* QUTextGetScriptTextCopy(QUText text, QUScript script);
/** Returns the text's own zero-terminated UTF-16. */
NIMBREL_API const char16_t* QUTextGetUnicode(QUText text);
/** Returns zero-terminated Unicode in the given format. */
NIMBREL_API void* QUTextGetUnicodeCopy(QUText text, QUUnicodeFormat format);
/** Returns a PDF text string, in PDFDocEncoding where that can hold it, and stores its size in `length` (or null). */
NIMBREL_API char* QUTextGetQDTextCopy(QUText text, int32_t* length);
/** Returns the encoding that the text is held in, or else the one that holds most of it. */
NIMBREL_API QUHostEncoding QUTextGetBestEncoding(QUText text, QUHostEncoding preferred);
NIMBREL_API QUScript QUTextGetBestScript(QUText text, QUScript preferred);
/** True also for a handle that is not a text. */
NIMBREL_API QUBool QUTextIsEmpty(QUText text);

/* Language and country: two ASCII letters with the first in the high byte, or 0. */

/** Return 0 for a handle that is not a text. */
NIMBREL_API uint16_t QUTextGetLanguage(QUText text);
NIMBREL_API uint16_t QUTextGetCountry(QUText text);
/** Returns false for a handle that is not a text. */
NIMBREL_API QUBool QUTextSetLanguage(QUText text, uint16_t language);
/** Sets the country. */
NIMBREL_API void QUTextSetCountry(QUText text, uint16_t country);

/* Comparing and editing */

/** Returns -1, 0 or 1 by the order of the UTF-16 units. */
NIMBREL_API int32_t QUTextCmp(QUText first, QUText second);
/** Appends `source`; does nothing when either handle is not a text. */
NIMBREL_API void QUTextCat(QUText destination, QUText source);
/** Appends each text of a list that ends with null. */
NIMBREL_API void QUTextCatMany(QUText destination, ...);
/** Replaces every occurrence of `search`, which clears language and country. An empty search changes nothing. */
NIMBREL_API void QUTextReplace(QUText text, QUText search, QUText replacement);
NIMBREL_API void QUTextReplaceASCII(QUText text, const char* search, QUText replacement);
/** Turns every line end into CR LF. */
NIMBREL_API void QUTextNormalizeEndOfLine(QUText text);

NIMBREL_END_C

#endif
