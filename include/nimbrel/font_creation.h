/* Fonts that a host adds to a document, to show text in an installed font or in one that it has in memory. */
#ifndef NIMBREL_FONT_CREATION_H
#define NIMBREL_FONT_CREATION_H

#include <nimbrel/system_fonts.h>
#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** A font file is damaged, or of a kind that cannot be embedded. */
enum { QUErrCannotSubsetFont = 0x40100005 };

/** What QDFontObjCreateWithParams does. All but the first two also find the font, unless `font` is set. */
enum {
    QDFontObjFind = 1,
    QDFontObjMapCodes = 2,         /**< Replaces the codes by the glyph numbers of the font. */
    QDFontObjCreate = 3,           /**< Makes a font dictionary for UTF-16 codes. */
    QDFontObjFindFamily = 5,       /**< Finds, and takes a family's name for that of one of its faces. */
    QDFontObjCreateFromGlyphs = 6, /**< Makes a font dictionary for glyph numbers. */
};

/** The request and the answer of QDFontObjCreateWithParams. */
typedef struct QDFontObjParams {
    uint32_t operation;        /**< QDFontObjFind and its fellows. */
    QabDoc document;           /**< Gets the new objects. */
    const char* name;          /**< The font's name, or null to use `nameUtf16`. */
    const char16_t* nameUtf16; /**< Zero-terminated. */
    YTFSysFont font;           /**< The font to use, or null; receives the one found. */
    QUAtom subtype;            /**< Type0, TrueType, or anything else to let the codes decide. */
    QUAtom encoding;           /**< The CMap of a Type0 font that is not embedded. */
    uint32_t embed;            /**< Not 0 to embed the font as far as the codes need it. */
    uint16_t* codes;
    int32_t count;
    uint16_t embeddingAllowed; /**< Receives 1 when the font's licence allows it. */
    uint32_t languageId;       /**< Receives the Windows language of the font. */
    QabObj fontObject;         /**< Receives the font dictionary, or the null object. */
} QDFontObjParams;
static_assert(sizeof(QDFontObjParams) == 88, "QDFontObjParams is part of the binary interface");

/** Finds an installed font and makes a font dictionary for it. Returns 1, or 0 when it finds or makes none.
 *  Raises QUErrCannotSubsetFont when the font file is damaged. */
NIMBREL_API int32_t QDFontObjCreateWithParams(QDFontObjParams* params);

/** Makes a font dictionary that embeds a whole TrueType font file. Its codes are the glyph numbers, of two bytes each.
 *  Raises QUErrCannotSubsetFont for data that are no such font. */
NIMBREL_API QabObj FontObjCreateFromOTF(QabDoc document, const char* fontName, const uint8_t* data, int32_t length);

/** Says which UTF-16 units the codes of such a font stand for. Sorts both arrays by code. Returns 0. */
NIMBREL_API int32_t FontObjAddUnicodeTbl(QabObj font, uint16_t* codes, char16_t* values, int32_t count);

/** Gives the widths of UTF-16 units in an installed font, in thousandths of the text size.
 *  Returns 1, or 0 when there is no such font. */
NIMBREL_API int32_t YTFGetWidthFromUCodeStr(const char* fontName, const char16_t* values, int32_t count,
                                            uint16_t* widths);

/** Returns the PostScript name of the installed font with that zero-terminated name, or QUAtomNull. */
NIMBREL_API QUAtom YTFGetNameFromUnicodeName(const char16_t* name);

NIMBREL_END_C

#endif
