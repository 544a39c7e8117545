/* The fonts that the text of an editable page is set in. */
#ifndef NIMBREL_CONTENT_FONTS_H
#define NIMBREL_CONTENT_FONTS_H

#include <nimbrel/content_objects.h>
#include <nimbrel/fonts.h>
#include <nimbrel/geometry.h>
#include <nimbrel/streams.h>
#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** What describes a font: its names, the values of its descriptor, and the character collection of a CID font.
 *  An atom that does not apply is QUAtomNull. Callers pass the size of the record along with it. */
typedef struct QDEFontAttrs {
    QUAtom name;    /**< The BaseFont. */
    QUAtom type;    /**< Type1, TrueType, Type0, Type3 or MMType1. */
    QUAtom charSet; /**< Roman for a font that is not symbolic. */
    QUAtom encoding;
    uint32_t flags; /**< QDFontFixedPitch and its fellows. */
    QUFixedRect fontBBox;
    int16_t missingWidth, stemV, stemH, capHeight, xHeight, ascent, descent, leading, maxWidth, avgWidth, italicAngle;
    QUAtom cidFontType; /**< CIDFontType0 or CIDFontType2, for a Type0 font. */
    uint16_t writingMode;
    QUAtom psName;       /**< The PostScript name, of an installed font only. */
    QUAtom platformName; /**< The name that the system gives an installed font. */
    uint32_t language;   /**< The Windows language of an installed font. */
    QUAtom registry, ordering;
    int32_t supplement;
    uint32_t cantEmbed; /**< Not 0 for a font whose program cannot be taken into other documents. */
    uint32_t reserved[3];
} QDEFontAttrs;
static_assert(sizeof(QDEFontAttrs) == 108, "QDEFontAttrs is part of the binary interface");

/** Error codes of fonts for new text. */
enum { QUErrNoFontWidths = 0x40100008, QUErrFontToEmbedNotFound = 0x40100009, QUErrFontIsLicensed = 0x4010000A };

/* Encodings */

/** Makes an encoding of one-byte codes. The base is QUAtomNull for a symbol font's own codes. `glyphNames` is null, or
 *  256 names that replace those of the base; null where the base holds. */
NIMBREL_API QDSysEncoding QDSysEncodingCreateFromBaseName(QUAtom baseEncoding, const char* const* glyphNames);

/** Makes an encoding of a CMap; raises QUErrBadParameter when there is none of that name. */
NIMBREL_API QDSysEncoding QDSysEncodingCreateFromCMapName(QUAtom cmapName);

/** Returns 1 for vertical writing, else 0; 0 for null. */
NIMBREL_API uint16_t QDSysEncodingGetWMode(QDSysEncoding encoding);

/** Whether it is the CMap Identity-H or Identity-V. */
NIMBREL_API QUBool QDSysEncodingIsIdentity(QDSysEncoding encoding);

/** Whether it is a CMap. */
NIMBREL_API QUBool QDSysEncodingIsMultiByte(QDSysEncoding encoding);

/** Returns the name of its CMap; QUAtomNull for any other encoding and for null. */
NIMBREL_API QUAtom QDSysEncodingGetCMapName(QDSysEncoding encoding);

/* Making fonts */

/** What is done with a font that is made from an installed one. */
enum {
    QDEFontEmbed = 0x01,
    QDEFontSubset = 0x02,       /**< With QDEFontEmbed: only the glyphs that are shown. */
    QDEFontGlyphCodes = 0x08,   /**< The codes are glyph numbers of two bytes. Implies the two above. */
    QDEFontUnicodeText = 0x20,  /**< Likewise, and texts that hosts add are turned into such codes. */
    QDEFontToUnicode = 0x40,    /**< Says what the codes stand for. */
    QDEFontAnyOrdering = 0x8000 /**< In the encoding Identity-H, those texts are in big-endian UTF-16. */
};

/** Returns the font of a font dictionary; raises QUErrBadParameter for any other object. */
NIMBREL_API QDEFont QDEFontCreateFromQabObj(const QabObj* dictionary);

/** Makes a simple font. `widths` are those of the codes `firstChar` to `lastChar`, and may be null; `glyphNames` are as
 *  for QDSysEncodingCreateFromBaseName. A TrueType or Type 1 font may come with its program, whose lengths are as in
 *  ISO 32000-1, 9.9; the stream stays the caller's. */
NIMBREL_API QDEFont QDEFontCreate(const QDEFontAttrs* attrs, uint32_t size, int32_t firstChar, int32_t lastChar,
                                  const int16_t* widths, const char* const* glyphNames, QUAtom baseEncoding,
                                  QUStm program, int32_t length1, int32_t length2, int32_t length3);

/** Makes a Type0 font in the CMap of `attrs`. `widths` are pairs of a UTF-16 unit and its width; other characters get
 *  the default width. Returns null without attributes. */
NIMBREL_API QDEFont QDEFontCreateCID(const QDEFontAttrs* attrs, uint32_t size, const uint16_t* widths,
                                     int32_t pairCount, int32_t defaultWidth);

/** What QDEFontCreateWithParams makes a font of. Streams stay the caller's. */
typedef struct QDEFontCreateParams {
    QDEFontAttrs* attrs;
    uint32_t attrsSize;
    int32_t firstChar, lastChar;
    const int16_t* widths;         /**< Of a simple font; null to take those of the installed font. */
    const char* const* glyphNames; /**< As for QDSysEncodingCreateFromBaseName. */
    QUAtom baseEncoding;
    QUStm program; /**< Null for a font that is not embedded. */
    int32_t length1, length2, length3;
    int32_t hasDW, dw; /**< Of a Type0 font, like the rest. */
    QabObj w;
    int32_t hasDW2;
    int32_t dw2[2];
    QabObj w2;
    int32_t toUnicodeLength;
    QUStm toUnicode;
    void* reserved[2];
    QabObj fontDescriptor; /**< The null object to have one made. */
} QDEFontCreateParams;

/** Makes a font in the document of the given objects, or else in none. */
NIMBREL_API QDEFont QDEFontCreateWithParams(const QDEFontCreateParams* params);

/** Makes a font from an installed one, in an encoding. The document that its text is added to gets the font, which is
 *  to be completed with QDEFontEmbedNow. `name` is not read. Raises QUErrBadParameter when the font lacks the
 *  encoding's character collection. */
NIMBREL_API QDEFont QDEFontCreateFromSysFontAndEncoding(QDSysFont font, QDSysEncoding encoding, QUAtom name,
                                                        uint32_t flags);

/** As QDEFontCreateFromSysFontAndEncoding in the encoding that suits the font. */
NIMBREL_API QDEFont QDEFontCreateFromSysFont(QDSysFont font, uint32_t flags);
NIMBREL_API QDEFont QDEFontCreateFromSysFontEx(QDSysFont font, uint32_t flags, QUAtom name);

typedef struct QDEFontFromSysFontParams {
    uint32_t size;
    uint32_t flags; /**< QDEFontEmbed and its fellows. */
    QUAtom name;    /**< Not read. */
    uint32_t reserved[4];
    QUAtom encoding; /**< A base encoding or a CMap; QUAtomNull for the one that suits the font. */
} QDEFontFromSysFontParams;
static_assert(sizeof(QDEFontFromSysFontParams) == 32, "QDEFontFromSysFontParams is part of the binary interface");

/** As QDEFontCreateFromSysFontEx with an encoding by name. Returns null for a null font. */
NIMBREL_API QDEFont QDEFontCreateFromSysFontWithParams(QDSysFont font, const QDEFontFromSysFontParams* params);

/* Completing a font that was made from an installed one, after text in it has been added to a document and before that
 * is saved. Null and other fonts are left alone. */

/** Embeds the font as its flags say, and describes the codes that are shown. Raises QUErrFontIsLicensed for a font that
 *  may not be embedded. */
NIMBREL_API void QDEFontEmbedNow(QDEFont font, QabDoc doc);
NIMBREL_API void QDEFontSubsetNow(QDEFont font, QabDoc doc);

/** As QDEFontSubsetNow with the whole program of a simple font. */
NIMBREL_API void QDEFontEmbedNowDontSubset(QDEFont font, QabDoc doc);

/** Write the widths of a Type0 font. */
NIMBREL_API void QDEFontCreateWidthsNow(QDEFont font, QabDoc doc);
NIMBREL_API void QDEFontGetWidthsNow(QDEFont font, QabDoc doc);

/** Writes the ToUnicode map. */
NIMBREL_API void QDEFontCreateToUnicodeNow(QDEFont font, QabDoc doc);

/** Lets the library know what the codes stand for, and leaves the document as it is. */
NIMBREL_API void QDEFontCreateToUnicodeNowEx(QDEFont font, QabDoc doc);

/* Reading fonts */

/** Gives the font dictionary. */
NIMBREL_API void QDEFontGetQabObj(QDEFont font, QabObj* dictionary);

/** Returns the installed font that the font was made from, or null. */
NIMBREL_API QDSysFont QDEFontGetSysFont(QDEFont font);

/** Returns the record of the font as that document has it; null for a null font and for one that cannot be read. */
NIMBREL_API QDFont QDEFontGetFontByDoc(QDEFont font, QabDoc doc);

/** Whether it is a Type0 font. */
NIMBREL_API QUBool QDEFontIsMultiByte(QDEFont font);

/** Whether a font of a document has its program there. */
NIMBREL_API QUBool QDEFontIsEmbedded(QDEFont font);

/** What still has to be completed before the document is saved. */
enum { QDEFontNeedsWidths = 0x10000, QDEFontNeedsToUnicode = 0x20000, QDEFontNeedsEmbedding = 0x40000 };

/** Returns the operations that the font is made for; 0 for a stale handle. */
NIMBREL_API uint32_t QDEFontGetCreateNeedFlags(QDEFont font);

/** Fills `size` bytes with the attributes. */
NIMBREL_API void QDEFontGetAttrs(QDEFont font, QDEFontAttrs* attrs, uint32_t size);

/** Returns the number of bytes of the first code. */
NIMBREL_API int32_t QDEFontGetNumCodeBytes(QDEFont font, const uint8_t* codes, int32_t length);

/** Gives the widths of the 256 codes; raises QUErrNoFontWidths for a Type0 font. */
NIMBREL_API void QDEFontGetWidths(QDEFont font, int16_t* widths);

/** Returns the sum of the widths of a string, in thousandths of the text size. */
NIMBREL_API int32_t QDEFontSumWidths(QDEFont font, const uint8_t* codes, int32_t length);

/** Gives the glyph names of the 256 codes. Returns 1, or 0 for a Type0 font. */
NIMBREL_API int32_t QDEFontGetOneByteEncoding(QDEFont font, QUAtom* glyphNames);

/** Turns codes into big-endian UTF-16 by the font's ToUnicode map; those without an entry give nothing. Returns 0 when
 *  the whole text was copied, and its size in bytes when that is more than `size` or `text` is null. Raises
 *  QUErrBadParameter for a font without such a map. */
NIMBREL_API int32_t QDEFontTranslateGlyphIdsToUnicode(QDEFont font, const uint8_t* codes, int32_t length, uint8_t* text,
                                                      int32_t size);

NIMBREL_END_C

#endif
