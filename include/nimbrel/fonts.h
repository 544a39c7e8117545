/* The fonts of a document: names, metrics, widths, encodings, and the text that their codes stand for.
 * Widths are in thousandths of the text size unless said otherwise. */
#ifndef NIMBREL_FONTS_H
#define NIMBREL_FONTS_H

#include <nimbrel/geometry.h>
#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** The record of one font dictionary. It belongs to the library and lives until its document closes or is
 *  linearized. */
typedef struct QDFontRec* QDFont;

/** The flags of a font descriptor (ISO 32000-1, 9.8.2). */
enum {
    QDFontFixedPitch = 0x1,
    QDFontSerif = 0x2,
    QDFontSymbolic = 0x4,
    QDFontScript = 0x8,
    QDFontNonsymbolic = 0x20,
    QDFontItalic = 0x40,
    QDFontAllCap = 0x10000,
    QDFontSmallCap = 0x20000,
    QDFontForceBold = 0x40000
};

/** The answers of QDFontGetEncodingIndex. */
enum {
    QDMacRomanEncoding,
    QDMacExpertEncoding,
    QDWinAnsiEncoding,
    QDStandardEncoding,
    QDPDFDocEncoding,
    QDOtherEncoding
};

/** The values of a font descriptor, or the built-in ones of a standard font. */
typedef struct QDFontMetrics {
    uint32_t flags;
    QUFixedRect fontBBox;
    int16_t missingWidth, stemV, stemH, capHeight, xHeight, ascent, descent, leading, maxWidth, avgWidth, italicAngle;
    uint8_t reserved[10];
} QDFontMetrics;
static_assert(sizeof(QDFontMetrics) == 52, "QDFontMetrics is part of the binary interface");

/** A glyph procedure of a Type 3 font, valid during the call that receives it. */
typedef struct QDCharProcRec {
    QabObj font;
    QabObj stream;
} QDCharProcRec, *QDCharProc;

/** A font that drawing could not extract or find. The error's message takes the name. */
typedef struct QDFontError {
    QUErrorCode code;
    QUAtom fontName;
} QDFontError;
static_assert(sizeof(QDFontError) == 8, "QDFontError is part of the binary interface");

enum { QDMaxFontErrors = 16 };

/** Receives one glyph procedure. Its result is ignored. */
typedef NIMBREL_PROC(QUBool, QDCharProcEnumProc, const char* glyphName, QDCharProc charProc, void* clientData);

/** Returns the record of a font dictionary, built on first use; null for an object that is no dictionary.
 *  Raises QUErrSyntaxError when the record cannot be built. */
NIMBREL_API QDFont QDFontFromQabObj(QabObj fontObject);

/** Returns the font dictionary. */
NIMBREL_API QabObj QDFontGetQabObj(QDFont font);

/** Returns Type1, TrueType, MMType1, Type3 or Type0; for a descendant, CIDFontType0 or CIDFontType2. */
NIMBREL_API QUAtom QDFontGetSubtype(QDFont font);

/** Copies the BaseFont (of a Type 3 font, the Name), cut to fit and terminated. Returns the bytes copied. */
NIMBREL_API int32_t QDFontGetName(QDFont font, char* buffer, int32_t size);

/** Gives the font's bounding box in glyph space. */
NIMBREL_API void QDFontGetBBox(QDFont font, QUFixedRect* box);

/** Gives the FontMatrix of a Type 3 font. Writes nothing for other fonts. */
NIMBREL_API void QDFontGetFontMatrix(QDFont font, QUFixedMatrix* matrix);

/** Copies the first `size` bytes of the font's metrics. */
NIMBREL_API void QDFontGetMetrics(QDFont font, QDFontMetrics* metrics, int32_t size);

/** Replaces the first `size` bytes of the metrics in the record; the document does not change. */
NIMBREL_API void QDFontSetMetrics(QDFont font, const QDFontMetrics* metrics, int32_t size);

/** Returns 1 for a font whose codes follow a standard Latin character set, else 0. */
NIMBREL_API uint16_t QDFontGetCharSet(QDFont font);

/** Whether the font's program is in the document. It turns false once drawing finds the program unusable. */
NIMBREL_API QUBool QDFontIsEmbedded(QDFont font);

/** Returns the Registry, a hyphen and the Ordering of a CID font; "Unknown" for other fonts. */
NIMBREL_API QUAtom QDFontGetCIDSystemInfo(QDFont font);

/** Returns the Supplement of a CID font. */
NIMBREL_API int32_t QDFontGetCIDSystemSupplement(QDFont font);

/** Returns the CID font of a Type0 font, which lives as long as its parent; null for other fonts. */
NIMBREL_API QDFont QDFontGetDescendant(QDFont font);

/** Returns the name of the encoding or CMap in force, empty when there is none. The library owns the text. */
NIMBREL_API const char* QDFontGetEncodingName(QDFont font);

/** Returns QDMacRomanEncoding ... QDOtherEncoding. */
NIMBREL_API int32_t QDFontGetEncodingIndex(QDFont font);

/** Returns the glyph names of the 256 codes (null for a code without one), or null when the encoding is a CMap.
 *  Give the array back with QDFontEncodingArrayRelease. */
NIMBREL_API char** QDFontAcquireEncodingArray(QDFont font);

/** Frees an encoding array and its names; null is ignored. */
NIMBREL_API void QDFontEncodingArrayRelease(char** array);

/** Returns the host-encoding code of each of the 256 codes (-1 where there is none), or null when the font's
 *  encoding is unknown. The table is shared; give it back with QDFontXlateTableRelease. */
NIMBREL_API const int16_t* QDFontAcquireXlateTable(QDFont font);

/** Gives back a translation table; null is ignored. */
NIMBREL_API void QDFontXlateTableRelease(const int16_t* table);

/** Translates `length` codes to WinAnsiEncoding. Returns false when there is no table and they were copied. */
NIMBREL_API QUBool QDFontXlateString(QDFont font, const uint8_t* in, uint8_t* out, int32_t length);

/** Rearranges 256 widths from the font's encoding to WinAnsiEncoding. */
NIMBREL_API void QDFontXlateWidths(QDFont font, const int16_t* in, int16_t* out);

/** Translates a shown string to the host code page and returns the bytes written.
 *  With `out` null or `outSize` 0 it returns the bytes needed. */
NIMBREL_API int32_t QDFontXlateToHost(QDFont font, const uint8_t* in, int32_t length, uint8_t* out, int32_t outSize);

/** Translates a shown string to big-endian UTF-16 and returns the bytes written.
 *  With `out` null or `outSize` 0 it returns the bytes needed. */
NIMBREL_API int32_t QDFontXlateToUCS(QDFont font, const uint8_t* in, int32_t length, uint8_t* out, int32_t outSize);

/** Whether the font holds enough to tell the text of its codes. */
NIMBREL_API QUBool QDFontCanXlateToUCS(QDFont font);

/** Replaces UTF-16 units by the font's codes, leaving out those that have none. Returns the number of codes. */
NIMBREL_API int32_t QDFontGetCodeFromUCode(QDFont font, char16_t* units, int32_t count);

/** Gives the widths of the 256 one-byte codes. */
NIMBREL_API void QDFontGetWidths(QDFont font, int16_t* widths);

/** Returns the width of a code as a fraction of the text size, and stores it in thousandths when `width` is given.
 *  `reserved` has no effect. */
NIMBREL_API QUFixed QDFontGetCodeWidth(QDFont font, uint32_t code, int16_t* width, QUBool reserved);

/** Returns the width of a shown string as a fraction of the text size; 0 when any argument is null or 0. */
NIMBREL_API QUFixed QDFontSumWidth(QDFont font, const uint8_t* bytes, int32_t length);

/** Calls `proc` for each glyph procedure of a Type 3 font, in the order of the glyph names' atoms. */
NIMBREL_API void QDFontEnumCharProcs(QDFont font, QDCharProcEnumProc proc, void* clientData);

/** Returns the stream of a glyph procedure. */
NIMBREL_API QabObj QDCharProcGetQabObj(QDCharProc charProc);

/** Reserved: it calls nothing and returns false. */
NIMBREL_API QUBool QDCharProcEnum(QDCharProc charProc, QUProc proc, void* clientData);

/** Returns 256 glyph names of PDFDocEncoding, null where WinAnsiEncoding has the same. The library owns them. */
NIMBREL_API const char* const* QDGetPDFDocEncoding(void);

/** Returns the Windows code page that suits the font's text; 1252 when none is known. */
NIMBREL_API uint32_t QDFontGetANSICodepage(QDFont font);

/** Returns 8192 bytes with a bit, highest first, for each UTF-16 unit that the named CMap covers; null when there
 *  is no such CMap or its codes are not Unicode. Free the result with QUfree. */
NIMBREL_API uint8_t* UTF16CheckTbl(QUAtom cmapName);

NIMBREL_END_C

#endif
