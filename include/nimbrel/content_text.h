/* Editable text. */
#ifndef NIMBREL_CONTENT_TEXT_H
#define NIMBREL_CONTENT_TEXT_H

#include <nimbrel/content_objects.h>
#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** The fields of a QDETextState that were set, and do not just have their default. */
enum {
    QDECharSpacingSet = 0x01,
    QDEWordSpacingSet = 0x02,
    QDERenderModeSet = 0x04,
    QDEFontSizeSet = 0x08,
    QDEHorizontalScaleSet = 0x10,
    QDERiseSet = 0x20
};

/** How a string is set, beside its font and its graphics state. */
typedef struct QDETextState {
    uint32_t setFlags; /**< QDECharSpacingSet and its fellows. */
    QUFixed charSpacing;
    QUFixed wordSpacing;
    int32_t renderMode; /**< 0 to 7, as for the operator Tr. */
    QUFixed fontSize;
    QUFixed horizontalScale; /**< In percent. */
    QUFixed rise;
} QDETextState;
static_assert(sizeof(QDETextState) == 28, "hosts hold this record");

/** What the index given to a function of a text counts, and the space that its result is in. */
enum {
    QDETextRun = 0x1,          /**< A run: a string that is shown. */
    QDETextChar = 0x2,         /**< A character of the whole text. It takes precedence over QDETextRun. */
    QDETextPageSpace = 0x4,    /**< Advances are in the space of the text element. */
    QDETextGlyphWidths = 0x800 /**< With QDETextRun: the advance of every glyph. */
};

NIMBREL_END_C

#endif
