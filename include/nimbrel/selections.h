/* Selections of words on a page. A word's index is its place, in content order, among the words that a Unicode finder
 * sees in the document's optional-content context. The caller frees a new selection with QDTextSelectDestroy. One whose
 * page or document has gone selects nothing. */
#ifndef NIMBREL_SELECTIONS_H
#define NIMBREL_SELECTIONS_H

#include <nimbrel/words.h>

NIMBREL_BEGIN_C

/** Ranges of words on one page. */
typedef struct QDTextSelectRec* QDTextSelect;

/** The words from `first` to `last`; without `last` when `lastCount` is 0. */
typedef struct QDTextSelectRange {
    int32_t first;
    int32_t last;
    int32_t firstOffset; /**< Where the range starts in its first word; it selects the whole word all the same. */
    int32_t lastCount;   /**< The characters of the last word. */
} QDTextSelectRange;
static_assert(sizeof(QDTextSelectRange) == 16, "hosts fill this record");

/** A stretch of code bytes, or of words. */
typedef struct QDHiliteEntry {
    uint16_t offset;
    uint16_t length;
} QDHiliteEntry;

/** Selects the words that a rectangle touches; null when there are none, and for a null document. Raises for a bad
 *  page number. */
NIMBREL_API QDTextSelect QDDocCreateTextSelect(QDDoc doc, int32_t page, const QUFixedRect* rect);

/** Selects by code bytes, counted as QDWordGetCharOffset does; null without entries. This and the following creators
 *  raise for a null page. */
NIMBREL_API QDTextSelect QDTextSelectCreatePageHilite(QDPage page, const QDHiliteEntry* entries, int32_t count);

/** Selects by word indices; null without entries. */
NIMBREL_API QDTextSelect QDTextSelectCreateWordHilite(QDPage page, const QDHiliteEntry* entries, int32_t count);

/** Selects the given ranges, sorted and merged; null without any. */
NIMBREL_API QDTextSelect QDTextSelectCreateRanges(QDPage page, const QDTextSelectRange* ranges, int32_t count);

/** Selects the words that lie where the given ones, of any finder, do; null when there are none. */
NIMBREL_API QDTextSelect QDWordCreateTextSelect(QDPage page, const QDWord* words, int32_t count);

/** Frees the selection and all that are chained after it. */
NIMBREL_API void QDTextSelectDestroy(QDTextSelect selection);

/** Returns the document; null for a null selection, and once the document has closed. */
NIMBREL_API QDDoc QDTextSelectGetDoc(QDTextSelect selection);

/** Returns the number that the page has now; -1 for a null selection, and once the page has gone. */
NIMBREL_API int32_t QDTextSelectGetPage(QDTextSelect selection);

/** Returns the next selection of a chain, or null. */
NIMBREL_API QDTextSelect QDTextSelectGetNext(QDTextSelect selection);

/** Chains `next` after the selection. One that was there before is the caller's again. */
NIMBREL_API void QDTextSelectSetNext(QDTextSelect selection, QDTextSelect next);

/** Returns the number of ranges; 0 for a null selection. */
NIMBREL_API int32_t QDTextSelectGetRangeCount(QDTextSelect selection);

/** Gives a range, or nothing when there is no such range. */
NIMBREL_API void QDTextSelectGetRange(QDTextSelect selection, int32_t index, QDTextSelectRange* range);

/** Gives the bounds of the selected words. Without words, the left side lies beyond the right one. */
NIMBREL_API void QDTextSelectGetBoundingRect(QDTextSelect selection, QUFixedRect* rect);

/** Gets UTF-16 text, high byte first, in one style. Answers false to stop. */
typedef NIMBREL_PROC(QUBool, QDTextSelectTextProc, void* clientData, QDFont font, QUFixed size,
                     const QDStyleColor* color, const char* text, int32_t byteCount);

/** Calls `proc` with each stretch of one style of each selected word, once for every range that holds the word. Raises
 *  what `proc` raises. */
NIMBREL_API void QDTextSelectEnumText(QDTextSelect selection, QDTextSelectTextProc proc, void* clientData);

/** The same as QDTextSelectEnumText. */
NIMBREL_API void QDTextSelectEnumTextUCS(QDTextSelect selection, QDTextSelectTextProc proc, void* clientData);

/** Answers false to stop. */
typedef NIMBREL_PROC(QUBool, QDTextSelectQuadProc, void* clientData, int32_t page, const QUFixedQuad* quad);

/** Calls `proc` with each quad of each selected word, once for every range that holds the word. Raises what `proc`
 *  raises. */
NIMBREL_API void QDTextSelectEnumQuads(QDTextSelect selection, QDTextSelectQuadProc proc, void* clientData);

NIMBREL_END_C

#endif
