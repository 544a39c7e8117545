/* Reading a content stream token by token. */
#ifndef NIMBREL_CONTENT_TOKENS_H
#define NIMBREL_CONTENT_TOKENS_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** The kinds of token. */
enum {
    QDTokenNone = 0,
    QDTokenInteger = 1,
    QDTokenReal = 2,
    /** A name with its leading "/", an operator, or one of [ ] { } << >>. */
    QDTokenWord = 4,
    QDTokenString = 5
};

/** One token of a content stream. */
typedef struct QDPageStmToken {
    uint32_t size; /**< Set by the call. */
    uint32_t kind;
    uint32_t reserved;
    int32_t value;  /**< The integer, or the real as a QUFixed. */
    char text[256]; /**< The word or the bytes of the string. */
    uint32_t length;
} QDPageStmToken;
static_assert(sizeof(QDPageStmToken) == 276, "hosts allocate this record");

/** Receives a word (with a terminating zero, which is counted) or a string that is too long for the token record. */
typedef NIMBREL_PROC(void, QDPageStmLongTokenProc, const char* bytes, int32_t count, void* clientData);

/** Reads the next token and returns the number of bytes it took from the stream; 0 at the end of the data. Without
 *  `longTokenProc` a long token is cut. Raises QUErrTooComplex for one of more than 32,000 bytes with its
 *  delimiters, and others for a malformed string and a real that does not fit a QUFixed. */
NIMBREL_API uint32_t QDPageStmGetToken(QUStm stream, uint32_t reserved, QDPageStmLongTokenProc longTokenProc,
                                       void* clientData, QDPageStmToken* token);

/** Receives the decoded data of an inline image. */
typedef NIMBREL_PROC(void, QDPageStmImageDataProc, const uint8_t* data, uint32_t count, void* clientData);

/** Reads the inline image that follows a BI token, up to and including EI, and returns the number of bytes it took.
 *  `resources` supplies named colour spaces. The caller owns the direct dictionary stored in `imageDict`, also when
 *  the call raises afterwards. */
NIMBREL_API uint32_t QDPageStmGetInlineImage(QUStm stream, uint32_t reserved, QabDoc doc, QabObj resources,
                                             QDPageStmImageDataProc dataProc, void* clientData, void* reserved2,
                                             void* reserved3, QabObj* imageDict);

NIMBREL_END_C

#endif
