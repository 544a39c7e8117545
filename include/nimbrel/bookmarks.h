/* Bookmarks: the items of a document's outline, whose root QDDocGetBookmarkRoot returns (ISO 32000-1, 12.3.3).
 *
 * A bookmark is its dictionary. Functions that change one raise QUErrBadBookmark for the null object, and keep the
 * counts of its ancestors right. The first descent into an outline, or insertion, mends its links and counts; like
 * opening and closing items, that does not count as a change of the document. */
#ifndef NIMBREL_BOOKMARKS_H
#define NIMBREL_BOOKMARKS_H

#include <nimbrel/actions.h>
#include <nimbrel/annotations.h>

NIMBREL_BEGIN_C

/** The dictionary of an outline item, or of the outline's root. */
typedef QabObj QDBookmark;

/* Handles */

/** Whether the handle is not the null object. */
NIMBREL_API QUBool QDBookmarkIsValid(QDBookmark bookmark);

/** Returns its argument; raises QUErrBadBookmark for the null object. */
NIMBREL_API QDBookmark QDBookmarkFromQabObj(QabObj object);

/** Returns its argument. */
NIMBREL_API QabObj QDBookmarkGetQabObj(QDBookmark bookmark);

/** Whether both are the same object. */
NIMBREL_API QUBool QDBookmarkEqual(QDBookmark first, QDBookmark second);

/* Walking the outline. These return the null object where there is no such item. */

/** Returns the parent. */
NIMBREL_API QDBookmark QDBookmarkGetParent(QDBookmark bookmark);

/** Returns the first child. */
NIMBREL_API QDBookmark QDBookmarkGetFirstChild(QDBookmark bookmark);

/** Returns the last child. */
NIMBREL_API QDBookmark QDBookmarkGetLastChild(QDBookmark bookmark);

/** Returns the next sibling. */
NIMBREL_API QDBookmark QDBookmarkGetNext(QDBookmark bookmark);

/** Returns the previous sibling. */
NIMBREL_API QDBookmark QDBookmarkGetPrev(QDBookmark bookmark);

/** Finds the first item with exactly this title, from `start` down to `depth` levels below it (-1: all). An item found
 *  below `start` is opened, and so are its ancestors. Raises QUErrBadBookmark when `start` is the null object. */
NIMBREL_API QDBookmark QDBookmarkGetByTitle(QDBookmark start, const char* title, int32_t length, int32_t depth);

/** Whether the item has children, be it open or closed. */
NIMBREL_API QUBool QDBookmarkHasChildren(QDBookmark bookmark);

/** Returns the number of descendants that are shown; 0 for a closed item. */
NIMBREL_API int32_t QDBookmarkGetCount(QDBookmark bookmark);

/** Returns 0 for the root and its children, 1 for their children and so on; -1 for the null object. */
NIMBREL_API int32_t QDBookmarkGetIndent(QDBookmark bookmark);

/* Properties. A setter sends PDBookmarkWillChange and PDBookmarkDidChange, and only then raises if it has failed. */

/** Copies up to `size` bytes of the title, with a terminator if there is room, and returns their number. With a size
 *  of 0 it returns the length. */
NIMBREL_API int32_t QDBookmarkGetTitle(QDBookmark bookmark, char* buffer, int32_t size);

/** Sets the title to PDFDocEncoding text, or to UTF-16 behind a mark of either byte order. */
NIMBREL_API void QDBookmarkSetTitle(QDBookmark bookmark, const char* bytes, int32_t length);

/** Returns the item's action, or else its destination, or else the null object. */
NIMBREL_API QDAction QDBookmarkGetAction(QDBookmark bookmark);

/** Sets the item's action or destination and removes the other. */
NIMBREL_API void QDBookmarkSetAction(QDBookmark bookmark, QDAction action);

/** Removes the item's action, or else its destination. */
NIMBREL_API void QDBookmarkRemoveAction(QDBookmark bookmark);

/** Gives the colour of the title. Without one it gives black and returns false. */
NIMBREL_API QUBool QDBookmarkGetColor(QDBookmark bookmark, QDColorRec* color);

/** Sets the colour of the title. Raises QUErrBadParameter for anything but an RGB colour. */
NIMBREL_API void QDBookmarkSetColor(QDBookmark bookmark, const QDColorRec* color);

/** Returns the style flags of the title. */
NIMBREL_API uint32_t QDBookmarkGetFlags(QDBookmark bookmark);

/** Sets the style flags of the title. */
NIMBREL_API void QDBookmarkSetFlags(QDBookmark bookmark, uint32_t flags);

/** Whether the item shows its children. */
NIMBREL_API QUBool QDBookmarkIsOpen(QDBookmark bookmark);

/** Shows or hides the item's children. When that changes nothing, only PDBookmarkWillChange is sent. */
NIMBREL_API void QDBookmarkSetOpen(QDBookmark bookmark, QUBool open);

/* Editing the outline. An insertion opens the nearest closed ancestor. A title ends at a zero byte, or at two when it
 * starts with a UTF-16 mark. An item that is in an outline already is left where it is: unlink it first. */

/** Makes an item as the last child of `parent`. */
NIMBREL_API QDBookmark QDBookmarkAddNewChild(QDBookmark parent, const char* title);

/** Makes an item behind `bookmark`; returns the null object when that has no parent. */
NIMBREL_API QDBookmark QDBookmarkAddNewSibling(QDBookmark bookmark, const char* title);

/** Makes `added` the first child of `parent`. */
NIMBREL_API void QDBookmarkAddChild(QDBookmark parent, QDBookmark added);

/** Puts `added` behind `bookmark`. */
NIMBREL_API void QDBookmarkAddNext(QDBookmark bookmark, QDBookmark added);

/** Puts `added` before `bookmark`. */
NIMBREL_API void QDBookmarkAddPrev(QDBookmark bookmark, QDBookmark added);

/** As QDBookmarkAddChild, and gives `added` a title and a destination that leads nowhere. */
NIMBREL_API void QDBookmarkAddSubtree(QDBookmark parent, QDBookmark added, const char* title);

/** Takes the item out of its outline, together with its descendants. */
NIMBREL_API void QDBookmarkUnlink(QDBookmark bookmark);

/** Unlinks the item and destroys it, but not its descendants. */
NIMBREL_API void QDBookmarkDestroy(QDBookmark bookmark);

NIMBREL_END_C

#endif
