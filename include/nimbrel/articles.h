/* Article threads, and the beads that they string together: rectangles on pages, linked in a ring (ISO 32000-1,
 * 12.4.3). Each handle is its dictionary. document.h has the document's list of threads. */
#ifndef NIMBREL_ARTICLES_H
#define NIMBREL_ARTICLES_H

#include <nimbrel/geometry.h>

NIMBREL_BEGIN_C

/** The dictionary of a thread. */
typedef QabObj QDThread;
/** The dictionary of a bead: one rectangle of a thread, on one page. */
typedef QabObj QDBead;

/* Threads. Unless it says otherwise, a function raises QUErrBadThread for the null object. */

/** Makes a thread without beads, which is not in the document's list yet. */
NIMBREL_API QDThread QDThreadNew(QDDoc doc);

/** Destroys the thread, but not its beads. */
NIMBREL_API void QDThreadDestroy(QDThread thread);

/** Whether the handle is not the null object. Never raises. */
NIMBREL_API QUBool QDThreadIsValid(QDThread thread);

/** Returns its argument. */
NIMBREL_API QDThread QDThreadFromQabObj(QabObj object);

/** Returns its argument. Never raises. */
NIMBREL_API QabObj QDThreadGetQabObj(QDThread thread);

/** Returns the first bead, or the null object. */
NIMBREL_API QDBead QDThreadGetFirstBead(QDThread thread);

/** Makes the thread start at `bead`. */
NIMBREL_API void QDThreadSetFirstBead(QDThread thread, QDBead bead);

/** Copies up to `size` bytes of an item of information, such as "Title", without a terminator, and returns their
 *  number. Without a buffer it returns the length. Answers 0 rather than raise. */
NIMBREL_API int32_t QDThreadGetInfo(QDThread thread, const char* key, char* buffer, int32_t size);

/** Sets an item of information, and sends PDThreadDidChange. Null bytes stand for an empty text. */
NIMBREL_API void QDThreadSetInfo(QDThread thread, const char* key, const char* bytes, int32_t length);

/* Beads */

/** Makes a bead on a page, as a ring of its own. Returns the null object for a null page. */
NIMBREL_API QDBead QDBeadNew(QDPage page, const QUFixedRect* rect);

/** Takes the bead out of its ring and off its page, and destroys it. Raises QUErrBadBead for an invalid bead. */
NIMBREL_API void QDBeadDestroy(QDBead bead);

/** Whether the handle is a dictionary. */
NIMBREL_API QUBool QDBeadIsValid(QDBead bead);

/** Returns its argument; raises QUErrBadBead when that is no dictionary. */
NIMBREL_API QDBead QDBeadFromQabObj(QabObj object);

/** Returns its argument. */
NIMBREL_API QabObj QDBeadGetQabObj(QDBead bead);

/** Whether both are the same object. */
NIMBREL_API QUBool QDBeadEqual(QDBead first, QDBead second);

/** Gives the rectangle; all zeros when the bead has none. */
NIMBREL_API void QDBeadGetRect(QDBead bead, QUFixedRect* rect);

/** Sets the rectangle. */
NIMBREL_API void QDBeadSetRect(QDBead bead, const QUFixedRect* rect);

/** Returns the bead's page with a new reference, which goes back with QDPageRelease; null when there is none. */
NIMBREL_API QDPage QDBeadAcquirePage(QDBead bead, QDDoc doc);

/** Puts the bead on a page. A page that it was on before goes on listing it. */
NIMBREL_API void QDBeadSetPage(QDBead bead, QDPage page);

/** Returns the next bead of the ring, or the null object. Raises QUErrBadBead when that is no dictionary. */
NIMBREL_API QDBead QDBeadGetNext(QDBead bead);

/** As QDBeadGetNext, for the previous bead. */
NIMBREL_API QDBead QDBeadGetPrev(QDBead bead);

/** Puts `added` into the ring behind `bead`. */
NIMBREL_API void QDBeadInsert(QDBead bead, QDBead added);

/** Returns the bead's thread, or the null object. Never raises. */
NIMBREL_API QDThread QDBeadGetThread(QDBead bead);

/** Returns the bead's place in its thread, from 0; -1 when the ring does not lead to it. Raises QUErrBadThread for a
 *  bead without a thread. */
NIMBREL_API int32_t QDBeadGetIndex(QDBead bead);

NIMBREL_END_C

#endif
