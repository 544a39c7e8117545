/* Pages: acquiring them, their boxes, annotations and contents, and editing the order of a document's pages. */
#ifndef NIMBREL_PAGES_H
#define NIMBREL_PAGES_H

#include <nimbrel/document.h>
#include <nimbrel/geometry.h>
#include <nimbrel/notifications.h>

NIMBREL_BEGIN_C

/** Page numbers count from 0. These two may stand where a function says so. */
enum { QDBeforeFirstPage = -1, QDLastPage = -2 };

/* Reaching pages */

/** Returns the number of pages. */
NIMBREL_API int32_t QDDocGetNumPages(QDDoc doc);

/** Returns page `index` with a new reference; give it back with QDPageRelease. A page that cannot be read comes back
 *  as a blank placeholder of 100 by 100 points. Waits for a web server, and cannot be cancelled. Raises
 *  QUErrBadParameter for a bad document or index, and QUErrFileTimeout when the server does not deliver the page. */
NIMBREL_API QDPage QDDocAcquirePage(QDDoc doc, int32_t index);

/** Drops a reference. Raises QUErrReleaseUnlocked when the page has none. */
NIMBREL_API void QDPageRelease(QDPage page);

/** Drops every reference to every page of the document, and returns the number of pages. */
NIMBREL_API int32_t QDDocReleaseAllPages(QDDoc doc);

/** Returns the dictionary of page `index`; the null object when there is no such page. Raises QUErrBadRoot when the
 *  page tree does not lead to it. Numbers follow `Kids` at once: whoever reorders it collects the pages first. A node
 *  that moves leaves its old place before it gets a new one, since the tree keeps only the first of two. */
NIMBREL_API QabObj QDDocGetPageObjByNum(QDDoc doc, int32_t index);

/** Returns the number of the page whose dictionary is `object`, or -1. */
NIMBREL_API int32_t QDPageNumFromQabObj(QabObj object);

/** Returns the page's document, without a new reference. */
NIMBREL_API QDDoc QDPageGetDoc(QDPage page);

/** Returns the page's present number; -1 for a page that is no longer in the page tree. */
NIMBREL_API int32_t QDPageGetNumber(QDPage page);

/** Returns the page's dictionary; the null object for a placeholder. */
NIMBREL_API QabObj QDPageGetQabObj(QDPage page);

/** Returns the page's own or inherited resources, or the null object. */
NIMBREL_API QabObj QDPageGetQabResources(QDPage page);

/* Editing the page tree. These raise QUErrNotPermitted when the document's security forbids it, and QUErrBadParameter
 * for a bad page number. Page labels go by page numbers, and are left for the host to move. */

/** Inserts a blank page after page `after` (or QDBeforeFirstPage, QDLastPage) and returns it with a reference. */
NIMBREL_API QDPage QDDocCreatePage(QDDoc doc, int32_t after, const QUFixedRect* mediaBox);

/** Deletes pages `first` to `last` (or QDLastPage), with their annotations, the form fields that are on no other page
 *  and what the logical structure says about them. A form that loses fields also loses its XFA data, which repeat them.
 *  Bookmarks and named destinations stay, and lead nowhere.
 *  Raises QUErrPagesInUse while one of them is acquired. Later errors leave the document usable, with
 *  the pages in it or not. Pages that are still there may have lost fields or structure; delete them once more. */
NIMBREL_API void QDDocDeletePages(QDDoc doc, int32_t first, int32_t last, const QDProgressMonitor* monitor,
                                  void* monitorData);

/** Moves page `index` behind the page that is now number `after` (or QDBeforeFirstPage, QDLastPage). */
NIMBREL_API void QDDocMovePage(QDDoc doc, int32_t after, int32_t index);

/* Geometry. A null page raises QUErrBadParameter. */

/** Gives the extent of the medium. */
NIMBREL_API void QDPageGetMediaBox(QDPage page, QUFixedRect* box);

/** Gives the visible region. */
NIMBREL_API void QDPageGetCropBox(QDPage page, QUFixedRect* box);

/** Gives the box named CropBox, ArtBox, TrimBox or BleedBox. For a box that the page lacks, and for any other name,
 *  gives the crop box and returns false. */
NIMBREL_API QUBool QDPageGetBox(QDPage page, QUAtom name, QUFixedRect* box);

/** Sets the extent of the medium. */
NIMBREL_API void QDPageSetMediaBox(QDPage page, const QUFixedRect* box);

/** Sets the visible region and removes the page's thumbnail. */
NIMBREL_API void QDPageSetCropBox(QDPage page, const QUFixedRect* box);

/** Sets the box named CropBox, ArtBox, TrimBox or BleedBox. Raises QUErrInternal for any other name. */
NIMBREL_API void QDPageSetBox(QDPage page, QUAtom name, const QUFixedRect* box);

/** Returns the clockwise rotation, 0 to 359 degrees; 0 for a null page. */
NIMBREL_API int16_t QDPageGetRotate(QDPage page);

/** Sets the rotation and, when that changes it, removes the page's thumbnail. */
NIMBREL_API void QDPageSetRotate(QDPage page, int16_t degrees);

/** Gives the matrix that rotates the page and puts the crop box's lower left corner at the origin. It is all zeros
 *  for a rotation that is no multiple of 90. */
NIMBREL_API void QDPageGetDefaultMatrix(QDPage page, QUFixedMatrix* matrix);

/** As QDPageGetDefaultMatrix, but with the origin at the upper left and y growing downwards. */
NIMBREL_API void QDPageGetFlippedMatrix(QDPage page, QUFixedMatrix* matrix);

/* Annotations. An annotation is its dictionary. A page that shares its array of annotations with others gets a new one
 * when it is given an annotation or loses one, and so may any page while QDDocRemoteBrowse holds. */

/** Returns the number of annotations. Raises QUErrBadParameter for a null page. */
NIMBREL_API int32_t QDPageGetNumAnnots(QDPage page);

/** Returns annotation `index` (from 0). Raises QUErrExpectedArray when the page has no annotation array. */
NIMBREL_API QabObj QDPageGetAnnot(QDPage page, int32_t index);

/** Returns the index of `annot`, or -1. */
NIMBREL_API int32_t QDPageGetAnnotIndex(QDPage page, QabObj annot);

/** Makes an annotation that is not on the page yet. */
NIMBREL_API QabObj QDPageCreateAnnot(QDPage page, QUAtom subtype, const QUFixedRect* rect);

/** Places for QDPageAddAnnot. */
enum { QDBeforeFirstAnnot = -1, QDAfterLastAnnot = -2 };

/** Puts `annot` behind annotation `after`, or at one of the two places above. */
NIMBREL_API void QDPageAddAnnot(QDPage page, int32_t after, QabObj annot);

/** QDPageCreateAnnot followed by QDPageAddAnnot. */
NIMBREL_API QabObj QDPageAddNewAnnot(QDPage page, int32_t after, QUAtom subtype, const QUFixedRect* rect);

/** Takes annotation `index` off the page, without destroying it. It stays in the file as long as the form, the logical
 *  structure, a reply or a pop-up refers to it; QabObjDestroy takes it out everywhere. */
NIMBREL_API void QDPageRemoveAnnot(QDPage page, int32_t index);

/* Contents and resources. A change of what a page shows has its editable content read again, without changes that were
 * not written back. */

/** Makes a stream, or an array of streams, the page's contents in place of what it had. */
NIMBREL_API void QDPageAddQabContents(QDPage page, QabObj contents);

/** Leaves the page without contents. */
NIMBREL_API void QDPageRemoveQabContents(QDPage page);

/** Adds a resource. Inherited resources are changed where they are, and so for other pages too. Raises
 *  QUErrInternal for the category ProcSet. */
NIMBREL_API void QDPageAddQabResource(QDPage page, const char* category, const char* name, QabObj resource);

/** Removes a resource from the page's own resources. Raises QUErrInternal for the category ProcSet. */
NIMBREL_API void QDPageRemoveQabResource(QDPage page, const char* category, const char* name);

/** Tells the library and its listeners that the page's contents were changed through its objects. Listeners get
 *  `invalidateViews`. */
NIMBREL_API void QDPageNotifyContentsDidChangeEx(QDPage page, QUBool invalidateViews);

/** QDPageNotifyContentsDidChangeEx with true. */
NIMBREL_API void QDPageNotifyContentsDidChange(QDPage page);

/** Does nothing. */
NIMBREL_API void QDPageEnumContents(QDPage page, const void* procs, void* clientData);

/* Presentations */

/** Returns the seconds for which the page is shown; 0 when it does not say. */
NIMBREL_API QUFixed QDPageGetDuration(QDPage page);

/** Sets the seconds for which the page is shown. Raises QUErrBadParameter for a null page. */
NIMBREL_API void QDPageSetDuration(QDPage page, QUFixed seconds);

/** Returns the transition to the page, or the null object. */
NIMBREL_API QabObj QDPageGetTransition(QDPage page);

/** Whether QDPageGetTransition finds one. */
NIMBREL_API QUBool QDPageHasTransition(QDPage page);

/** Sets the transition to the page. */
NIMBREL_API void QDPageSetTransition(QDPage page, QabObj transition);

NIMBREL_END_C

#endif
