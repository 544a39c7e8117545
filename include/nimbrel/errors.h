/* Exception frames, error codes and their messages.
 *
 * A function that fails raises a code, which resumes at the calling thread's newest frame:
 *
 *     jmp_buf context;
 *     QCPushExceptionFrame(context, RestorePlugInFrame);
 *     if (setjmp(context) == 0) {
 *         ... calls that may raise ...
 *         QCPopExceptionFrame();
 *     } else {
 *         QCPopExceptionFrame();
 *         ... QCGetExceptionErrorCode() tells what happened ...
 *     }
 *
 * Every way out of the block needs its pop, a `return` too. Without a frame the failing function returns 0 or null.
 * A C++ host may push a handler that throws.
 *
 * A host's callback may raise, or let an error pass: the library cleans up on the way out. While the callback runs, the
 * newest frame is the library's, and its handler throws a C++ exception. C and C++ let that pass. In any other
 * language, and wherever a handler returns, a callback pushes and pops a frame of its own around its calls of the
 * library. A C++ exception of the host's own that leaves a callback arrives as QUErrInternal. */
#ifndef NIMBREL_ERRORS_H
#define NIMBREL_ERRORS_H

#include <nimbrel/error_codes.h>
#include <nimbrel/types.h>

NIMBREL_BEGIN_C

typedef struct QUExceptionFrame QUExceptionFrame; /**< One entry of a thread's stack of handlers. */
typedef void (*QUExceptionHandler)(void* context, QUExceptionFrame* frame); /**< Is called by a raise. */

struct QUExceptionFrame {
    void* context;
    QUExceptionHandler handler;
};

/** Pushes a frame on the calling thread's stack. A raise calls handler(context, frame) and leaves the frame pushed. */
NIMBREL_API void QCPushExceptionFrame(void* context, QUExceptionHandler handler);

/** Removes the calling thread's newest frame, if it has one. */
NIMBREL_API void QCPopExceptionFrame(void);

/** Returns the code that the calling thread raised last. */
NIMBREL_API QUErrorCode QCGetExceptionErrorCode(void);

/** Hands `code` to the newest frame. Returns if there is none, so callers return right after it. */
NIMBREL_API void QURaise(QUErrorCode code);

/** The standard handler: jumps to `context`, a jmp_buf, where setjmp answers 1. */
NIMBREL_API void RestorePlugInFrame(void* context, QUExceptionFrame* frame);

/** Announces a thread by its kernel id; false if it was announced already. Every thread has its own frames anyway. */
NIMBREL_API QUBool QUExceptionMgrCreate(uint32_t threadId);

/** Withdraws a thread; false if it was not announced. */
NIMBREL_API QUBool QUExceptionMgrRelease(uint32_t threadId);

/** Has no effect. */
NIMBREL_API void QUExceptionAddBreak(uint64_t value);

/** Copies the message of `code` into the buffer, cut to fit, and returns the buffer.
 *  A code without a message leaves the buffer as it was. */
NIMBREL_API char* QUGetErrorString(QUErrorCode code, char* buffer, int32_t size);

/** Returns a new code of the given severity (0 to 15) whose message is a copy of `text`. */
NIMBREL_API QUErrorCode QURegisterErrorString(int16_t severity, const char* text);

/** Makes a copy of the `length` bytes at `text` the message of `code`. Returns true. */
NIMBREL_API QUBool QUSetErrorString(QUErrorCode code, const char* text, uint32_t length);

NIMBREL_END_C

#endif
