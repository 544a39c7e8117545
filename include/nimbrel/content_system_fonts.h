/* Installed fonts as objects of editable content, and those that documents and hosts have added. A CJK font comes
 * twice: its second record, whose family starts with "@", is for vertical writing.
 *
 * A QDSysFont belongs to the library. It lives until the library stops; one that a document has added lives until that
 * closes. The functions raise QUErrWrongContentObject for any other object. */
#ifndef NIMBREL_CONTENT_SYSTEM_FONTS_H
#define NIMBREL_CONTENT_SYSTEM_FONTS_H

#include <nimbrel/content_fonts.h>
#include <nimbrel/fonts.h>

NIMBREL_BEGIN_C

/* Finding fonts */

/** What must fit beside the name. */
enum { QDSysFontMatchType = 0x2, QDSysFontMatchWritingMode = 0x4 };

/** Returns the installed font with the name in `query`, or null. Its type and writing mode count only as far as the
 *  flags say; a query for vertical writing always finds a vertical font. A `size` of 0 stands for the whole record. */
NIMBREL_API QDSysFont QDFindSysFont(const QDEFontAttrs* query, uint32_t size, uint32_t flags);

/** As QDFindSysFont. Clears the `count` numbers (at most 4) at `reserved`, and the count; both may be null. */
NIMBREL_API QDSysFont QDFindSysFontEx(const QDEFontAttrs* query, uint32_t size, uint32_t flags, uint32_t* reserved,
                                      int32_t* count);

/** Returns the font that a font of editable text was made from, or else the installed font of its name; or null. */
NIMBREL_API QDSysFont QDFindSysFontForQDEFont(QDEFont font, uint32_t flags);

/** How well a font fits. */
enum { QDSysFontSameName = 1, QDSysFontSameFamily = 2, QDSysFontOther = 4 };

/** Returns the installed font that is most like a font of a document, or null. */
NIMBREL_API QDSysFont QDFindSysFontFromQDFont(QDFont font, int32_t* quality);

/** Returns a font of that family and style: one of the document's, of the host's or an installed one, in this order.
 *  `fromDocument` tells whether it is one of the first two. */
NIMBREL_API QDSysFont QDFindSysFontForDoc(QUAtom name, QUBool bold, QUBool italic, QDDoc doc, QUBool* fromDocument);

/** Receives one font, and how many there are. Return false to stop. */
typedef NIMBREL_PROC(QUBool, QDSysFontEnumProc, QDSysFont font, void* clientData, int32_t count);

/** Calls `proc` with each installed font that writes horizontally. */
NIMBREL_API void QDEnumSysFonts(QDSysFontEnumProc proc, void* clientData);

/** As QDEnumSysFonts with those for vertical writing. */
NIMBREL_API void QDEnumSysFontsAll(QDSysFontEnumProc proc, void* clientData);

/** Receives one font of a document. Return false to stop. */
typedef NIMBREL_PROC(QUBool, QDDocSysFontEnumProc, QDSysFont font, void* clientData);

/** Calls `proc` with each font that a document has added. */
NIMBREL_API void QDEnumSysFontsForDoc(QDDocSysFontEnumProc proc, QDDoc doc, void* clientData);

/* Adding fonts */

/** Adds the fonts of a font dictionary, or those under Font in a resource dictionary, for the use of their document.
 *  Returns 1 for a font dictionary, else 0. */
NIMBREL_API int32_t QDSysFontAddFontFromDR(QabObj resources);

/** Adds the faces of a font file in memory for the use of a document. */
NIMBREL_API void QDSysFontAddFontFromFontData(const uint8_t* data, int32_t length, QDDoc doc);

/** Adds the faces of a font file of the host's, which must stay where it is. */
NIMBREL_API void QDSysFontAddVyrFont(const char* fontPath);

/* Names and other facts */

/** The main facts of a font. */
typedef struct QDSysFontInfo {
    QUAtom name;
    QUAtom type;     /**< Type0 for a CJK font, else Type1 or TrueType. */
    QUAtom charSet;  /**< Roman, or an empty name for CJK and symbol fonts. */
    QUAtom encoding; /**< The encoding or CMap that suits the font; an empty name for a symbol font. */
    uint32_t flags;  /**< 0. */
} QDSysFontInfo;
static_assert(sizeof(QDSysFontInfo) == 20, "QDSysFontInfo is part of the binary interface");

/** Returns the name as a PDF file spells it, such as "Arial,Bold". */
NIMBREL_API QUAtom QDSysFontGetName(QDSysFont font);

/** Returns the full name in the font's own language, in UTF-8 or in the host's code page. */
NIMBREL_API QUAtom QDSysFontGetNameEx1(QDSysFont font, QUBool utf8);

/** Copies the first `size` bytes of the font's facts. Returns 0. */
NIMBREL_API int32_t QDSysFontGetInfo(QDSysFont font, QDSysFontInfo* info, uint32_t size);

enum { QDSysFontNameInUtf8 = 0x1, QDSysFontPreferNativeName = 0x2 };

/** As QDSysFontGetInfo with the name in the font's own language, where the host's code page is of that language or the
 *  other name cannot be used. Returns 0. */
NIMBREL_API int32_t QDSysFontGetInfoDBCS(QDSysFont font, QDSysFontInfo* info, uint32_t size, uint32_t flags);

/** Copies the first `size` bytes of the font's attributes. */
NIMBREL_API void QDSysFontGetAttrs(QDSysFont font, QDEFontAttrs* attrs, uint32_t size);

/** Gives WinAnsiEncoding, or QUAtomNull for a symbol font. Returns 0. */
NIMBREL_API int32_t QDSysFontGetEncoding(QDSysFont font, QUAtom* encoding);

/** Gives the character collection of a CJK font; for any other, QUAtomNull and a supplement of -1.
 *  Returns the ordering. */
NIMBREL_API QUAtom QDSysFontGetCIDSystemInfo(QDSysFont font, QUAtom* registry, QUAtom* ordering, int32_t* supplement);

/** Returns the flags that a QDEFont of this font needs in that encoding: none, or those of an embedded subset with a
 *  ToUnicode map. Returns -1 when the font does not suit the encoding. */
NIMBREL_API int32_t QDSysFontGetCreateFlags(QDSysFont font, QDSysEncoding encoding);

/** Gives the font's Windows character set, its weight, and its pitch and family. Returns 1, or 0 when they are not
 *  known. */
NIMBREL_API int32_t QDSysFontGetWinAttrs(QDSysFont font, uint32_t* charSet, uint32_t* weight, uint32_t* pitchAndFamily);

/** A font as Windows programs describe it: the fields of a LOGFONTA. */
typedef struct QDSysFontLogFont {
    int32_t height, width, escapement, orientation, weight;
    uint8_t italic, underline, strikeOut, charSet, outPrecision, clipPrecision, quality, pitchAndFamily;
    char faceName[32];
} QDSysFontLogFont;
static_assert(sizeof(QDSysFontLogFont) == 60, "QDSysFontLogFont is part of the binary interface");

typedef struct QDSysFontPlatformData {
    uint32_t size;
    QDSysFontLogFont* logFont;
    uint64_t reserved[2];
} QDSysFontPlatformData;
static_assert(sizeof(QDSysFontPlatformData) == 32, "QDSysFontPlatformData is part of the binary interface");

/** Returns a description, or null for a font that is not installed. Give it back with
 *  QDSysFontReleasePlatformData. */
NIMBREL_API QDSysFontPlatformData* QDSysFontAcquirePlatformData(QDSysFont font);

/** Frees a description; null is ignored. */
NIMBREL_API void QDSysFontReleasePlatformData(QDSysFontPlatformData* data);

/* Characters. Widths are in thousandths of the text size. Of a surrogate pair, the first unit has the width or the
 * glyph of the character, and the second has 0. */

/** Give the widths of the 256 codes of WinAnsiEncoding, or of a symbol font's own codes. */
NIMBREL_API void QDSysFontGetWidths(QDSysFont font, int16_t* widths);
NIMBREL_API void QDSysFontGetWidthsEx(QDSysFont font, int16_t* widths);

/** Gives the default width and the W array of a CJK font for its own CMap; the array is the null object when there is
 *  none. `hasDefaultWidth` tells whether the font could be read. Raises QUErrNoFontWidths for any other font. */
NIMBREL_API void QDSysFontGetType0Widths(QDSysFont font, QUBool* hasDefaultWidth, int32_t* defaultWidth,
                                         QabObj* widths);

/** Gives the glyph numbers of UTF-16 units; 0 for those that the font lacks. */
NIMBREL_API void QDSysFontGetGlyphIndex(QDSysFont font, const char16_t* units, int32_t count, uint16_t* glyphs);

/** Tells for each UTF-16 unit whether the font has it. Returns 1, or 0 for a font that cannot be read. */
NIMBREL_API int32_t QDSysFontUnicodeCheck(QDSysFont font, const char16_t* units, int32_t count, uint16_t* known);

/** Gives the widths of UTF-16 units. Returns 1, or 0 for a font that cannot be read. */
NIMBREL_API int32_t QDSysFontWidthFromUCodeStr(QDSysFont font, const char16_t* units, int32_t count, uint16_t* widths);

/** Whether the font draws something for a character. It knows that only of the space, and answers 1 for any other. */
NIMBREL_API int32_t QDSysfontCheckGlyphContour(QDSysFont font, char16_t unit);

/** Gives the font file, or with `partial` and for a CJK font a copy of the face without its outlines; `whole` tells
 *  which. Returns the size, and copies the bytes when `buffer` is not null. */
NIMBREL_API int32_t QDSysFontGetVyrFont(QDSysFont font, uint8_t* buffer, QUBool* whole, QUBool partial);

/** Embeds the whole of the installed font in a simple font of editable text, which takes on its descriptor, and in the
 *  documents that have text in that font already. `flags` are those of QDFindSysFont. Raises QUErrBadParameter for a
 *  font that is a subset or has a CID font, and QUErrFontToEmbedNotFound when there is no such font. */
NIMBREL_API void QDEmbedSysFontForQDEFont(QDEFont font, uint32_t flags);

NIMBREL_END_C

#endif
