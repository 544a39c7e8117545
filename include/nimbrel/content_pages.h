/* The editable content of pages. A page's contents are read when they are first acquired. Change the elements, write
 * them back with QDPageSetQDEContent, and release the content while the document is still open. */
#ifndef NIMBREL_CONTENT_PAGES_H
#define NIMBREL_CONTENT_PAGES_H

#include <nimbrel/content_objects.h>
#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** Returns the page's content, which belongs to the page until it is released as often as it was acquired. Null for a
 *  null page. Raises what is wrong with contents that cannot be read. */
NIMBREL_API QDEContent QDPageAcquireQDEContent(QDPage page);

/** Gives the content back, and returns how often it is still acquired. Changes that were not written back stay for the
 *  next acquire, or go when the library needs room or a host has changed what the page draws. */
NIMBREL_API int32_t QDPageReleaseQDEContent(QDPage page);

/** Makes the acquired content the page's contents, with resources of their own, and removes the thumbnail. Returns
 *  false, and leaves the page as it was, on any failure. */
NIMBREL_API QUBool QDPageSetQDEContent(QDPage page);

/** Tells the procedures below that an acquired content has been changed. Raises QUErrBadParameter for a page whose
 *  content is not acquired. */
NIMBREL_API void QDPageQDEContentWasChanged(QDPage page);

/** Is told of a changed content. */
typedef NIMBREL_PROC(void, QDPageQDEContentChangedProc, QDPage page, QDEContent content);

/** Registers a procedure until it is unregistered with the same `clientData`, which it is not given. */
NIMBREL_API void QDPageRegisterForQDEContentChanged(QDPageQDEContentChangedProc proc, void* clientData);
NIMBREL_API void QDPageUnRegisterForQDEContentChanged(QDPageQDEContentChangedProc proc, void* clientData);

/* The flags and filters that a content is written back with. These return false for a page whose content is not
 * acquired. */

NIMBREL_API QUBool QDPageGetQDEContentFlags(QDPage page, uint32_t* flags);
NIMBREL_API QUBool QDPageSetQDEContentFlags(QDPage page, uint32_t flags);

/** Gives the number of filters and, unless `filters` is null, copies their names to `*filters`. At first they are those
 *  of the page's first content stream. */
NIMBREL_API QUBool QDPageGetQDEContentFilters(QDPage page, int32_t* count, QUAtom** filters);
NIMBREL_API QUBool QDPageSetQDEContentFilters(QDPage page, int32_t count, const QUAtom* filters);

/* Present, but each raises QUErrNotImplemented. */

NIMBREL_API void QDPageRegisterForQDEContentNotCached(void);
NIMBREL_API void QDPageUnRegisterForQDEContentNotCached(void);
NIMBREL_API void QDPageSuspendQDEContentChanged(void);
NIMBREL_API void QDPageResumeQDEContentChanged(void);

NIMBREL_END_C

#endif
