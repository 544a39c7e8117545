/* The fonts that a form field needs to show a text, whatever languages that is in.
 *
 * To write the text into the field's appearance, look each of its UTF-16 units up in `units` and `fallbackUnits` of the
 * records, which have every unit once. Choose the font that goes with it, and show its code: as one byte with
 * QDFormCodesOneByte, and else as two, high byte first. */
#ifndef NIMBREL_FORM_FONTS_H
#define NIMBREL_FORM_FONTS_H

#include <nimbrel/geometry.h>
#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** How a font's codes are written into a string. */
enum {
    QDFormCodesUnicode = 0, /**< Two bytes for each UTF-16 unit. */
    QDFormCodesOneByte = 1,
    QDFormCodesTwoBytes = 2, /**< The glyph numbers. */
};

/** The characters of one code page. Those that the chosen font does not show there are under the names with "fallback",
 *  with another font. The arrays have `count` elements each, with the widths in thousandths of the text size. */
typedef struct QDPelandiFormFontRes {
    uint16_t codePage;     /**< 1200 for characters that a font has outside its own code page. */
    int32_t count, filled; /**< Both the same. */
    char16_t* units;
    uint16_t* codes;
    uint16_t* widths;
    QabObj font;
    uint16_t embedded; /**< 1 for a font that is embedded for these characters alone, and has no name. */
    QUAtom name;       /**< Under which the form's default resources have the font. */
    uint32_t kind;     /**< QDFormCodesUnicode and its fellows. */
    int32_t fallbackCount, fallbackFilled;
    char16_t* fallbackUnits;
    uint16_t* fallbackCodes;
    uint16_t* fallbackWidths;
    QabObj fallbackFont;
    uint16_t fallbackEmbedded;
    QUAtom fallbackName;
    uint32_t fallbackKind;
} QDPelandiFormFontRes;
static_assert(sizeof(QDPelandiFormFontRes) == 120, "QDPelandiFormFontRes is part of the binary interface");

/** The forms of a text that QDPelandiFormAcquireFontRes takes. */
enum {
    QDFormTextPDF = 0,          /**< A PDF text string. */
    QDFormTextUTF16 = 1,        /**< UTF-16 in the machine's byte order. */
    QDFormTextUTF16Swapped = 2, /**< UTF-16 in the other byte order. */
};

/** Makes or finds the fonts that show the text, in the font of that name as far as possible. `fontName` may be a short
 *  name such as Helv. With `addToDR` the fonts are registered in the form's default resources; a font there that has
 *  another encoding stays as it is. Without `embed` only fonts for Western text bring their program. With it, a
 *  character that the usual fonts lack comes embedded, from any installed font that has it. `box` may be null, or
 *  receives the bounding box of the chosen font. Gives the number of records in `count`. Give the records back with
 *  QDPelandiFormReleaseFontRes. */
NIMBREL_API QDPelandiFormFontRes* QDPelandiFormAcquireFontResEx(QabDoc document, const char* text, int32_t length,
                                                                int32_t textForm, QUAtom fontName, int32_t* count,
                                                                QUBool addToDR, QUBool embed, QUFixedRect* box);

/** As QDPelandiFormAcquireFontResEx, embedding fonts as needed. */
NIMBREL_API QDPelandiFormFontRes* QDPelandiFormAcquireFontRes(QabDoc document, const char* text, int32_t length,
                                                              int32_t textForm, QUAtom fontName, int32_t* count,
                                                              QUBool addToDR, QUFixedRect* box);

/** Frees the records. The fonts stay. */
NIMBREL_API void QDPelandiFormReleaseFontRes(QDPelandiFormFontRes* records, int32_t count);

/** Returns the font of that name from the form's default resources, and adds it if need be. A font that is neither
 *  standard nor installed gives Helvetica. */
NIMBREL_API QabObj QDPelandiFormCreateFont(QabDoc document, QUAtom fontName);

/** Gives for each UTF-16 unit the first code page that has it, starting from the preferred one; 0 when none has. */
NIMBREL_API void QDGetCodePageFromUnicodeString(const char16_t* units, int32_t count, uint16_t preferredCodePage,
                                                uint16_t* codePages);

NIMBREL_END_C

#endif
