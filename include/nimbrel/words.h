/* The words of a page, with their text, positions, styles and order.
 *
 * To read a page as Unicode: make a finder with QDDocCreateWordFinderUCS, acquire the page's word list, and write the
 * string of each word in content order. With `a = QDWordGetAttr(word) | QDWordGetAttrEx(word, QDWordAttrsTagged)`,
 * a line end follows the word when `a` has QDWordEndsLine, and else a space when it has QDWordGapFollows. Words keep
 * the punctuation that touches them, as in "end.".
 *
 * A finder holds the words of one page. Words and styles stay valid until it acquires another list, releases this
 * one or is destroyed. Only the functions that say so raise. */
#ifndef NIMBREL_WORDS_H
#define NIMBREL_WORDS_H

#include <nimbrel/fonts.h>
#include <nimbrel/geometry.h>

NIMBREL_BEGIN_C

/** Finds the words of a document, a page at a time. */
typedef struct QDWordFinderRec* QDWordFinder;
/** A word of a finder's current list. */
typedef struct QDWordRec* QDWord;
/** The font, size and colour of a word's characters. */
typedef struct QDStyleRec* QDStyle;

/** The bytes from one word of a word array to the next. */
enum { QDWordRecordSize = 128 };

/** The bits of a character type. */
enum {
    QDCharLetter = 0x0002,
    QDCharUpperCase = 0x0004,
    QDCharDigit = 0x0008,
    QDCharPunctuation = 0x0010, /**< Or a symbol. */
    QDCharHyphen = 0x0020,
    QDCharSoftHyphen = 0x0040, /**< A hyphen that ends a line inside a word. Never in a table of types. */
    QDCharLigature = 0x0080,
    QDCharComma = 0x0200,
    QDCharFullStop = 0x0400,
    QDCharAccent = 0x0800,  /**< An accented letter or a spacing accent. */
    QDCharControl = 0x1000, /**< Or a character without a type of its own. */
    QDCharEndsClause = 0x2000,
    QDCharSeparator = 0x8000
};

/** The attributes of a word. The bits from QDCharLetter to QDCharLigature tell which types its characters have. */
enum {
    QDWordHasPunctuation = 0x0001,
    QDWordStartsWithPunctuation = 0x0100,
    QDWordEndsWithPunctuation = 0x0200,
    QDWordHasUntyped = 0x0400, /**< A character has the type QDCharControl. */
    QDWordGapFollows = 0x0800,
    QDWordRotated = 0x1000, /**< By an angle that is no multiple of a quarter turn. */
    QDWordQuarterTurned = 0x2000,
    QDWordEndsLine = 0x8000
};

/** The selectors of QDWordGetAttrEx. */
enum {
    QDWordAttrsPlain = 0,
    QDWordAttrsReserved = 1,
    /** QDWordReversed; also QDWordGapFollows and QDWordEndsLine when the next word is in the same tagged sequence. */
    QDWordAttrsTagged = 2,
    /** The direction in which the word starts, in degrees from 0 to 359. */
    QDWordAttrsAngle = 256
};

/** The word is shown from its last character to its first, as right-to-left scripts are. */
enum { QDWordReversed = 0x0001 };

/** The kinds of QDStyleColor. */
enum { QDStyleGray = 0, QDStyleRGB = 1, QDStyleCMYK = 2 };

/** A fill colour. One of any other colour space reads as gray 0. */
typedef struct QDStyleColor {
    int32_t kind;
    QUFixed components[4];
} QDStyleColor;
static_assert(sizeof(QDStyleColor) == 20, "hosts hold this record");

/* Finders */

/** Makes a finder whose words are bytes of an output encoding. `characterTypes` and `glyphNames` describe its 256
 *  codes; `ligatures` lists, up to an empty name, the glyphs that are spelled out. Null stands for the defaults of
 *  WinAnsiEncoding. There is one algorithm: `algorithmVersion` is only remembered, and `flags` and `clientData` are
 *  ignored, so pass 0. The finder lives until QDWordFinderDestroy, or until the document is closed. Raises for a null
 *  document. */
NIMBREL_API QDWordFinder QDDocCreateWordFinder(QDDoc doc, const uint16_t* characterTypes, const char* const* glyphNames,
                                               const char* const* ligatures, uint16_t algorithmVersion, uint16_t flags,
                                               void* clientData);

/** As QDDocCreateWordFinder for a finder whose words are UTF-16, high byte first. */
NIMBREL_API QDWordFinder QDDocCreateWordFinderUCS(QDDoc doc, uint16_t algorithmVersion, uint16_t flags,
                                                  void* clientData);

/** Returns the document's own finder, of WinAnsi words. Raises for a null document. */
NIMBREL_API QDWordFinder QDDocGetWordFinder(QDDoc doc, uint16_t reserved);

/** Frees a finder, unless it is the document's own. */
NIMBREL_API void QDWordFinderDestroy(QDWordFinder finder);

/** Returns the algorithm version that the finder was made with. */
NIMBREL_API uint16_t QDWordFinderGetLatestAlgVersion(QDWordFinder finder);

/** Finds the words of a page, those of its annotations and of hidden layers included. `words` gets the array in
 *  content order, and `readingOrder` its words from top to bottom and then from left to right; both belong to the
 *  finder. Any output may be null. A bad page number and a page that cannot be read give no words.
 *  Raises QUErrTooComplex or QUErrOutOfMemory for a page that asks for too much. */
NIMBREL_API void QDWordFinderAcquireWordList(QDWordFinder finder, int32_t page, QDWord* words, QDWord** readingOrder,
                                             void* reserved, int32_t* count);

/** As QDWordFinderAcquireWordList without what is hidden in `context`; null stands for the document's. */
NIMBREL_API void QDWordFinderAcquireVisibleWordList(QDWordFinder finder, int32_t page, QDOCContext context,
                                                    QDWord* words, QDWord** readingOrder, void* reserved,
                                                    int32_t* count);

/** Frees the finder's words if they are those of that page, or of a page that no longer exists. */
NIMBREL_API void QDWordFinderReleaseWordList(QDWordFinder finder, int32_t page);

/** Returns a word of the acquired list in content order; null when there is no such word. */
NIMBREL_API QDWord QDWordFinderGetNthWord(QDWordFinder finder, int32_t index);

/** Answers false to stop. */
typedef NIMBREL_PROC(QUBool, QDWordProc, QDWordFinder finder, QDWord word, int32_t page, void* clientData);

/** Acquires a page's words and calls `proc`, if given, with each in content order. Returns false when it was stopped,
 *  and for a bad page number. Raises what `proc` raises, and like QDWordFinderAcquireWordList. */
NIMBREL_API QUBool QDWordFinderEnumWords(QDWordFinder finder, int32_t page, QDWordProc proc, void* clientData);

/** As QDWordFinderEnumWords without what is hidden in `context`; null stands for the document's. */
NIMBREL_API QUBool QDWordFinderEnumVisibleWords(QDWordFinder finder, int32_t page, QDOCContext context, QDWordProc proc,
                                                void* clientData);

/** The quads of one word. */
typedef struct QDPageQuad {
    QUFixedQuad* quads;
    uint16_t charOffset;
    uint8_t quadCount;
    uint8_t rotated;
    uint8_t length;
    uint16_t annotFlag;
} QDPageQuad;
static_assert(sizeof(QDPageQuad) == 16, "hosts read this record");

/** Acquires a page's words and returns their quads in content order, stretched over the small gaps between them. A
 *  cleared entry ends the array; free it with QDPageQuadRelease. Raises when memory runs out. */
NIMBREL_API QDPageQuad* QDWordFinderGetPageQuads(QDWordFinder finder, int32_t page, int32_t* count);

/** Frees the result of QDWordFinderGetPageQuads, or nothing for null. */
NIMBREL_API void QDPageQuadRelease(QDPageQuad* quads);

/* The text of a word */

/** Returns the bytes of the word's text, at most 254; 0 for a null word. */
NIMBREL_API uint8_t QDWordGetLength(QDWord word);

/** As QDWordGetLength without the hyphens that end a line inside the word. */
NIMBREL_API uint8_t QDWordGetLengthExcludeSoftHyphen(QDWord word);

/** Copies as much of the text as fits, and one zero byte if there is room. In UTF-16, a code of a composite font that
 *  has no known character comes as U+100000 plus the code. */
NIMBREL_API void QDWordGetString(QDWord word, char* buffer, int32_t size);

/** As QDWordGetString without the hyphens that end a line inside the word. */
NIMBREL_API void QDWordGetStringExcludeSoftHyphen(QDWord word, char* buffer, int32_t size);

/** Copies the character type of each byte of the text, at most `capacity`, and returns how many. With null `types` it
 *  returns the length. */
NIMBREL_API int32_t QDWordGetCharacterTypes(QDWord word, uint16_t* types, int32_t capacity);

/** Returns the attributes. */
NIMBREL_API uint16_t QDWordGetAttr(QDWord word);

/** Returns what a QDWordAttrs selector names; 0 for any other selector. */
NIMBREL_API uint16_t QDWordGetAttrEx(QDWord word, uint32_t selector);

/** Returns how many code bytes the page shows before the word, modulo 65536; 0 for a null word. */
NIMBREL_API uint16_t QDWordGetCharOffset(QDWord word);

/** Returns 0 less the characters that spelling out ligatures has added. */
NIMBREL_API int8_t QDWordGetCharDelta(QDWord word);

/** Whether the word is part of an annotation's appearance. */
NIMBREL_API QUBool QDWordGetAnnotFlag(QDWord word);

/** Returns 1 for vertical writing, else 0. */
NIMBREL_API int32_t QDWordGetWritingMode(QDWord word);

/** These three do nothing and return 0. */
NIMBREL_API QUBool QDWordFilterWord(void);
NIMBREL_API QUBool QDWordFilterString(const uint16_t* characterTypes, char* filtered, const char* text);
NIMBREL_API int32_t QDWordSplitString(const uint16_t* characterTypes, char* split, const char* text, int32_t capacity);

/* The place of a word. A quad's points are the start and the end of its top edge and then of its bottom edge, in the
 * page's default space. */

/** Whether the word has the attribute QDWordRotated. */
NIMBREL_API QUBool QDWordIsRotated(QDWord word);

/** Returns the number of quads: one for each straight stretch of the word. */
NIMBREL_API int32_t QDWordGetNumQuads(QDWord word);

/** Gives one of the quads: the start and end of its top edge, then of its bottom edge; in reverse order for a reversed
 *  word. False when there is no such quad. */
NIMBREL_API QUBool QDWordGetNthQuad(QDWord word, int32_t index, QUFixedQuad* quad);

/** Gives the quad of the character that starts at a byte of the text. Only the words of Unicode finders have them. */
NIMBREL_API QUBool QDWordGetCharQuad(QDWord word, int32_t byteIndex, QUFixedQuad* quad);

/* Styles */

/** Gives the bytes of the text at which a style starts, at most `capacity` and 0 first, and returns how many. Without
 *  room it returns how many there are. */
NIMBREL_API int32_t QDWordGetStyleTransition(QDWord word, int16_t* byteIndices, int32_t capacity);

/** Returns the style that starts at a byte of the text, or null when none does. A word of one style gives it for any
 *  index that is not negative. */
NIMBREL_API QDStyle QDWordGetNthCharStyle(QDWordFinder finder, QDWord word, int32_t byteIndex);

/** Returns the font, which belongs to the document; null once a save has made the document read its fonts anew. */
NIMBREL_API QDFont QDStyleGetFont(QDStyle style);

/** Returns the height of an em on the page. */
NIMBREL_API QUFixed QDStyleGetFontSize(QDStyle style);

/** Returns the width of an em on the page. */
NIMBREL_API QUFixed QDStyleGetFontWidth(QDStyle style);

/** Gives the fill colour. */
NIMBREL_API void QDStyleGetColor(QDStyle style, QDStyleColor* color);

/* Optional content. Both raise QUErrBadParameter for a null word; for a word in optional marked content also for a
 * null context and a page beyond the last. */

/** Whether all the optional content that the word of that page lies in is visible. */
NIMBREL_API QUBool QDWordIsCurrentlyVisible(QDWord word, int32_t page, QDOCContext context);

/** Switches groups so that the word is visible, and tells whether that was possible. */
NIMBREL_API QUBool QDWordMakeVisible(QDWord word, int32_t page, QDOCContext context);

NIMBREL_END_C

#endif
