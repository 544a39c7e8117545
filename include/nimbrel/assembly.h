/* Page assembly: bringing pages of one document into another. */
#ifndef NIMBREL_ASSEMBLY_H
#define NIMBREL_ASSEMBLY_H

#include <nimbrel/pages.h>

NIMBREL_BEGIN_C

/** What comes along with inserted pages. */
enum {
    QDInsertBookmarks = 0x0001,    /**< The source's bookmarks, below one that is named after its file. */
    QDInsertAll = 0x1000,          /**< Every page, whichever are asked for, with the bookmarks, article threads, named
                                    *   destinations, logical structure and document information. */
    QDInsertNameBookmark = 0x2000, /**< The bookmark of the file is made even when the source has no others, and is
                                    *   named without ".pdf". */
    QDInsertSignedFields = 0x4000, /**< Signature fields that are signed. */
    QDInsertMergeBookmarks = 0x8000, /**< With QDInsertBookmarks: they join the top level, without one for the file. */
};

/** For QDDocInsertPagesExt: needs the right to copy the source, instead of the owner's rights. */
enum { QDInsertByCopying = 0x0001 };

/** As a count of pages: all that the source has. */
enum { QDAllPages = -3 };

/* Inserting copies of pages.
 *
 * * Pages go behind page `after` (or QDBeforeFirstPage, QDLastPage) of `doc`. Nothing happens when `source` is the same
 *   document, or for no pages.
 * * What the pages use comes along. Their form fields join those of the same name, but keep the font and the alignment
 *   that they had. One that is of another kind, or a signature, gets a number behind its name instead, and so does a
 *   field or a group of fields whose name the document has for the other of the two. Their layers and their logical
 *   structure are added to the document's. Links to pages that stay behind lead nowhere.
 * * Pages that come in one call share their pictures, and each further call brings its own; so insert many pages with
 *   one call, and put a letterhead on them as one form.
 * * Left behind are page labels, attachments, output intents and the identifiers of structure elements; form fields
 *   that have no name; and, without QDInsertAll, the names of destinations, whose links then go straight to their
 *   pages.
 * * Raises QUErrBadParameter for pages that do not exist, QUErrNotPermitted when the security of either document
 *   forbids it, and QUErrNeedsRepair when only a repair finds the contents or pictures of a page, or the document
 *   properties that the source's would replace. Later errors leave the document usable, with the pages in it or not.
 * * When `cancel` answers true, no pages are inserted, but the form fields and threads that were merged stay. Nothing
 *   is raised. */

/** Inserts `count` pages (or QDAllPages) from page `first` on. `flags` are QDInsertBookmarks and the like. */
NIMBREL_API void QDDocInsertPages(QDDoc doc, int32_t after, QDDoc source, int32_t first, int32_t count, uint16_t flags,
                                  const QDProgressMonitor* monitor, void* monitorData, QDCancelProc cancel,
                                  void* cancelData);

/** As QDDocInsertPages, with QDInsertByCopying or 0 as `access`. */
NIMBREL_API void QDDocInsertPagesExt(QDDoc doc, int32_t after, QDDoc source, int32_t first, int32_t count,
                                     uint16_t flags, uint16_t access, const QDProgressMonitor* monitor,
                                     void* monitorData, QDCancelProc cancel, void* cancelData);

/** Inserts the listed pages, in order of their numbers if `sort` is set and else in that of the list. A page that is
 *  listed again becomes a page of its own. */
NIMBREL_API void QDDocInsertPagesExt2(QDDoc doc, int32_t after, QDDoc source, const int32_t* pages, int32_t count,
                                      QUBool sort, const QDProgressMonitor* monitor, void* monitorData,
                                      QDCancelProc cancel, void* cancelData);

/** Gives `count` pages of `doc`, from `first` on, the contents, resources, rotation, boxes and thumbnails of as many
 *  pages of `source`, which may be the same document. They stay the same pages, with their annotations and all that
 *  refers to them. Only the forms and images of the old contents leave the logical structure. `unused` has no effect.
 *
 *  Raises QUErrNotPermitted unless pages of `doc` may be changed and `source` is open with its owner's rights,
 *  QUErrBadParameter for pages that do not exist, and QUErrNeedsRepair as QDDocInsertPages does. When `cancel` answers
 *  true, or after an error, some pages are replaced and the others are as they were. */
NIMBREL_API void QDDocReplacePages(QDDoc doc, int32_t first, QDDoc source, int32_t sourceFirst, int32_t count,
                                   int32_t unused, const QDProgressMonitor* monitor, void* monitorData,
                                   QDCancelProc cancel, void* cancelData);

NIMBREL_END_C

#endif
