/* Editable text. */
#ifndef NIMBREL_CONTENT_TEXT_H
#define NIMBREL_CONTENT_TEXT_H

#include <nimbrel/content_objects.h>
#include <nimbrel/content_state.h>
#include <nimbrel/geometry.h>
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

/* Texts. A text is a row of runs, each of which is one string with a font, a graphics state and a place of its own. */

/** Makes a text without runs. */
NIMBREL_API QDEText QDETextCreate(void);

/** Return the number of runs, and that of the characters in all of them. */
NIMBREL_API int32_t QDETextGetNumRuns(QDEText text);
NIMBREL_API int32_t QDETextGetNumChars(QDEText text);

/** Returns the number of characters in a run. */
NIMBREL_API int32_t QDETextRunGetNumChars(QDEText text, int32_t run);

/** Returns the number of characters before a run; 0 for an index out of range. Raises QUErrBadParameter for a text
 *  without runs. */
NIMBREL_API int32_t QDETextRunGetCharOffset(QDEText text, int32_t run);

/** Returns the run that holds a character of the text. */
NIMBREL_API int32_t QDETextGetRunForChar(QDEText text, int32_t character);

/** Returns the string of a run. */
NIMBREL_API QDETextItem QDETextGetItem(QDEText text, int32_t run);

/* What a run, or the run of a character, has. `flags` says what `index` counts. An index out of range, and flags
 * without either, raise QUErrBadParameter. Records are copied up to `size` bytes; one that the run lacks reads as
 * zeros. */

NIMBREL_API QDEFont QDETextGetFont(QDEText text, uint32_t flags, int32_t index);
NIMBREL_API void QDETextGetGState(QDEText text, uint32_t flags, int32_t index, QDEGraphicState* state, int32_t size);

/** Gives the text state as it was set. */
NIMBREL_API void QDETextGetState(QDEText text, uint32_t flags, int32_t index, QDETextState* state, int32_t size);

/** Gives the text state that goes with the matrix of QDETextGetTextMatrix: for size 1 and 100 percent. */
NIMBREL_API void QDETextGetTextState(QDEText text, uint32_t flags, int32_t index, QDETextState* state, int32_t size);

/** Gives the matrix that lines and patterns are scaled by; the identity when there is none. */
NIMBREL_API void QDETextGetStrokeMatrix(QDEText text, uint32_t flags, int32_t index, QUFixedMatrix* matrix);

/** Returns the number of bytes in the run or in the character. */
NIMBREL_API uint32_t QDETextGetNumBytes(QDEText text, uint32_t flags, int32_t index);

/** As QDETextGetNumBytes, and copies the bytes unless `buffer` is null. Returns 0 for flags with both QDETextRun and
 *  QDETextChar. */
NIMBREL_API uint32_t QDETextGetText(QDEText text, uint32_t flags, int32_t index, uint8_t* buffer);

/* Changing a run */

NIMBREL_API void QDETextRunSetFont(QDEText text, int32_t run, QDEFont font);
/** Nothing changes when the first `size` bytes of the state are as they were. */
NIMBREL_API void QDETextRunSetGState(QDEText text, int32_t run, const QDEGraphicState* state, int32_t size);
/** Both take the first `size` bytes of a text state; the rest becomes 0. */
NIMBREL_API void QDETextRunSetTextState(QDEText text, int32_t run, const QDETextState* state, int32_t size);
NIMBREL_API void QDETextRunSetState(QDEText text, int32_t run, const QDETextState* state, int32_t size);

/* Adding text. With QDETextChar in `flags`, `index` is that of the character which the new text is put before; else it
 * is that of a run. Beyond the end it adds to the end. */

/** Adds a run of `length` bytes in a font. They are codes; for a font made with QDEFontUnicodeText they are characters
 *  in the font's encoding, and those that the font lacks are left out. `textState` may be null; of its fields, the size
 *  and those with a set flag are taken. The sizes of both records are not read. `matrix` is that of
 *  QDETextRunSetMatrix, and `strokeMatrix` null or that of QDETextRunSetStrokeMatrix. */
NIMBREL_API void QDETextAdd(QDEText text, uint32_t flags, int32_t index, const uint8_t* codes, uint32_t length,
                            QDEFont font, const QDEGraphicState* state, int32_t stateSize,
                            const QDETextState* textState, int32_t textStateSize, const QUFixedMatrix* matrix,
                            const QUFixedMatrix* strokeMatrix);

/** One glyph with its place and its meaning. */
typedef struct QDEGlyphRec {
    uint16_t code;               /**< As in a string of the font; 0 for that of the first character it stands for. */
    const int16_t* valueIndexes; /**< Which of the run's values it stands for, up to three. May be null. */
    int32_t indexCount;
    float x, y; /**< In the space of the text; both 0 for a glyph that follows the one before. */
} QDEGlyphRec;

typedef struct QDEGlyphRun {
    const QDEGlyphRec* glyphs;
    int32_t glyphCount;
    const uint32_t* values; /**< Unicode values that the glyphs refer to. May be null. */
    int32_t valueCount;
} QDEGlyphRun;

/** Adds glyphs in a font that was made from an installed one: a run for each glyph that has a place, which those that
 *  follow it join. A first glyph without a place is at that of `matrix`. The new runs and those beside them are joined
 *  where they continue one another. Raises QUErrBadParameter for any other font. */
NIMBREL_API void QDETextAddGlyphs(QDEText text, uint32_t flags, int32_t index, const QDEGlyphRun* glyphs, QDEFont font,
                                  const QDEGraphicState* state, int32_t stateSize, const QDETextState* textState,
                                  int32_t textStateSize, const QUFixedMatrix* matrix,
                                  const QUFixedMatrix* strokeMatrix);

/** Adds a string as run `run`. The text gets a reference of its own. */
NIMBREL_API void QDETextAddItem(QDEText text, int32_t run, QDETextItem item);

/* Removing and replacing text. What follows in the same run moves up, so split the run first to keep it in its place.
 *
 * To leave nothing of a text in the file, look for it wherever a document may repeat it, and then save with QDSaveFull:
 *
 * - Where it clips (render modes 4 to 7), the clips of later elements hold a copy: see QDEElementGetClip.
 * - The containers around it may have it as ActualText, Alt or E: see QDEContainerGetDict. So may the structure
 *   elements that describe it: see QDSElementSetActualText, QDSElementSetAlt and QDSElementSetTitle.
 * - Forms that the page draws, and other pages: see QDEFormGetContent and QDEFormSetContent.
 * - Annotations have it in Contents and in their appearances, and fields of a form as their values.
 * - The title and other information, which the metadata repeat: see QDDocSetInfo and QDDocSetXAPMetadata.
 * - Bookmarks, names of layers, and attached files: see QDBookmarkSetTitle and QDDocGetNameTree. */

/** Removes runs or characters. Runs that the text does not have are ignored. */
NIMBREL_API void QDETextRemove(QDEText text, uint32_t flags, int32_t index, int32_t count);
/** Removes runs, as QDETextRemove does with QDETextRun. */
NIMBREL_API void QDETextRemoveItems(QDEText text, int32_t run, int32_t count);

/** Replaces all codes of a run or, with QDETextChar, as many bytes as are given from a character on. The run grows when
 *  it has fewer. */
NIMBREL_API void QDETextReplaceChars(QDEText text, uint32_t flags, int32_t index, const uint8_t* codes,
                                     uint32_t length);

/** Makes a character the first of a run. */
NIMBREL_API void QDETextSplitRunAt(QDEText text, int32_t character);

/* Another font */

/** Gives the codes that show the text of a run in another font, and leaves the run as it is. Returns their length: that
 *  of all without a buffer, else that of as many as fit. It is 0 when the font cannot show text from Unicode, and -1
 *  when the codes of one of two Type0 fonts cannot be read. `lossy`, which may be null, is set when a full stop stands
 *  in for some character. The document is not read. */
NIMBREL_API int32_t QDETextGetNewTextEx(QDEText text, int32_t run, QDEFont font, uint8_t* buffer, int32_t size,
                                        QabDoc doc, QUBool* lossy);
NIMBREL_API int32_t QDETextGetNewText(QDEText text, int32_t run, QDEFont font, uint8_t* buffer, int32_t size,
                                      QabDoc doc);

/* Strings by themselves. The same string can be in several texts. */

/** Makes a string of `length` bytes. `matrix` is the one of QDETextItemSetTextMatrix. */
NIMBREL_API QDETextItem QDETextItemCreate(const uint8_t* codes, uint32_t length, QDEFont font,
                                          const QDEGraphicState* state, int32_t stateSize,
                                          const QDETextState* textState, int32_t textStateSize,
                                          const QUFixedMatrix* matrix);

/** Copies up to `size` bytes of the string and returns their number; without a buffer, returns the length. */
NIMBREL_API uint32_t QDETextItemCopyText(QDETextItem item, uint8_t* buffer, uint32_t size);
NIMBREL_API uint32_t QDETextItemGetTextLen(QDETextItem item);
NIMBREL_API QDEFont QDETextItemGetFont(QDETextItem item);
/** As QDETextGetGState and QDETextGetTextState. */
NIMBREL_API void QDETextItemGetGState(QDETextItem item, QDEGraphicState* state, int32_t size);
NIMBREL_API void QDETextItemGetTextState(QDETextItem item, QDETextState* state, int32_t size);
/** An item that is gone is ignored. */
NIMBREL_API void QDETextItemSetFont(QDETextItem item, QDEFont font);
/** As QDETextRunSetGState and QDETextRunSetTextState. */
NIMBREL_API void QDETextItemSetGState(QDETextItem item, const QDEGraphicState* state, int32_t size);
NIMBREL_API void QDETextItemSetTextState(QDETextItem item, const QDETextState* state, int32_t size);
NIMBREL_API void QDETextItemReplaceText(QDETextItem item, const uint8_t* codes, uint32_t length);
/** Removes characters, counted from 0. Nothing changes when the string has fewer. */
NIMBREL_API void QDETextItemRemoveChars(QDETextItem item, int32_t character, int32_t count);
/** Replaces bytes from a character on, up to the end of the string. A character that it does not have means the
 *  first. */
NIMBREL_API void QDETextItemReplaceChars(QDETextItem item, int32_t character, const uint8_t* codes, uint32_t length);

/** Gives a colour as red, green and blue from 0 to 1. Returns false, and grey, for a Pattern or DeviceN space and for
 *  one that is not known. */
NIMBREL_API QUBool QDETextColorToDeviceRGBColor(const QDEColorSpec* color, QUFixed* rgb);

/* Where text is, in the space of the content that it is in. `flags` and `index` choose a run or a character. */

/** Gives the matrix that the string would need at its place with its present size, scaling and rise. */
NIMBREL_API void QDETextGetMatrix(QDEText text, uint32_t flags, int32_t index, QUFixedMatrix* matrix);

/** Gives the matrix that a font of size 1 is shown with. */
NIMBREL_API void QDETextGetTextMatrix(QDEText text, uint32_t flags, int32_t index, QUFixedMatrix* matrix);

/** Gives how far the text moves on, spacing included: in text space or, with QDETextPageSpace, in that of the
 *  content. */
NIMBREL_API void QDETextGetAdvance(QDEText text, uint32_t flags, int32_t index, QUFixedPoint* advance);

/** As QDETextGetAdvance for a font of size 1. With QDETextRun and QDETextGlyphWidths it gives a point for each glyph,
 *  which is how far the text has moved on behind it. */
NIMBREL_API void QDETextGetAdvanceWidth(QDEText text, uint32_t flags, int32_t index, QUFixedPoint* advances);

/** Gives the corners of the text: top left, top right, bottom left, bottom right. With `spacing`, that behind a
 *  character belongs to it. */
NIMBREL_API void QDETextGetRealQuad(QDEText text, uint32_t flags, int32_t index, QURealQuad* quad, QUBool spacing);
/** As QDETextGetRealQuad with spacing. */
NIMBREL_API void QDETextGetQuad(QDEText text, uint32_t flags, int32_t index, QUFixedQuad* quad);
/** The corners of one character, without spacing. */
NIMBREL_API void QDETextGetCharQuad(QDEText text, int32_t character, QUFixedQuad* quad);

/** Give the box around those corners. */
NIMBREL_API void QDETextGetRealBBox(QDEText text, uint32_t flags, int32_t index, QURealRect* box);
NIMBREL_API void QDETextGetBBox(QDEText text, uint32_t flags, int32_t index, QUFixedRect* box);

/** Tell whether that box holds a point, and whether it touches a rectangle. */
NIMBREL_API QUBool QDETextIsAtPoint(QDEText text, uint32_t flags, int32_t index, QUFixedPoint point);
NIMBREL_API QUBool QDETextIsAtRect(QDEText text, uint32_t flags, int32_t index, const QUFixedRect* rect);

/** Gives where the baseline starts and ends. */
NIMBREL_API void QDETextGetBaseline(QDEText text, uint32_t flags, int32_t index, QUFixedPoint* start,
                                    QUFixedPoint* end);

/** Returns the size that a run appears in. */
NIMBREL_API float QDETextRunGetFontSize(QDEText text, int32_t run);

/** Moves a run to a place, as QDETextGetMatrix gives it. */
NIMBREL_API void QDETextRunSetMatrix(QDEText text, int32_t run, const QUFixedMatrix* matrix);

/** Moves a run, as QDETextGetTextMatrix gives it. Its state then has size 1, 100 percent and no rise. */
NIMBREL_API void QDETextRunSetTextMatrix(QDEText text, int32_t run, const QUFixedMatrix* matrix);
NIMBREL_API void QDETextRunSetStrokeMatrix(QDEText text, int32_t run, const QUFixedMatrix* matrix);

/** As QDETextGetTextMatrix, for a character (from 0) of a string. */
NIMBREL_API void QDETextItemGetTextMatrix(QDETextItem item, int32_t character, QUFixedMatrix* matrix);
NIMBREL_API void QDETextItemSetTextMatrix(QDETextItem item, const QUFixedMatrix* matrix);

NIMBREL_END_C

#endif
