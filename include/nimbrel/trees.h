/* Name trees, number trees and page labels. Each handle is the object of its dictionary. */
#ifndef NIMBREL_TREES_H
#define NIMBREL_TREES_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** The root node of a tree keyed by strings. */
typedef QabObj QDNameTree;
/** The root node of a tree keyed by integers. */
typedef QabObj QDNumTree;
/** The dictionary that labels a range of pages. */
typedef QabObj QDPageLabel;

/** Gets one pair of a tree. */
typedef NIMBREL_PROC(QUBool, QDTreeEnumProc, QabObj key, QabObj value, void* clientData);

/* Name trees */

/** Returns the document's tree of that name, such as Dests, or the null object. */
NIMBREL_API QDNameTree QDDocGetNameTree(QDDoc doc, QUAtom name);

/** As QDDocGetNameTree, but makes a missing tree. Returns the null object when that fails. */
NIMBREL_API QDNameTree QDDocCreateNameTree(QDDoc doc, QUAtom name);

/** Takes the tree of that name out of the document. Attached files stay in it as long as an AF entry or an annotation
 *  refers to them. */
NIMBREL_API void QDDocRemoveNameTree(QDDoc doc, QUAtom name);

/** Makes an empty tree. */
NIMBREL_API QDNameTree QDNameTreeNew(QDDoc doc);

/** Returns its argument. */
NIMBREL_API QDNameTree QDNameTreeFromQabObj(QabObj object);

/** Returns its argument. */
NIMBREL_API QabObj QDNameTreeGetQabObj(QDNameTree tree);

/** Whether the handle is a dictionary. */
NIMBREL_API QUBool QDNameTreeIsValid(QDNameTree tree);

/** Finds the key with these bytes, or else one that spells the same text. `value` may be null. */
NIMBREL_API QUBool QDNameTreeGet(QDNameTree tree, const char* key, int32_t length, QabObj* value);

/** As QDNameTreeGet; returns the value, or the null object. */
NIMBREL_API QabObj QDNameTreeLookup(QDNameTree tree, const char* key, int32_t length);

/** Adds a pair or replaces its value. `key` is a string. */
NIMBREL_API void QDNameTreePut(QDNameTree tree, QabObj key, QabObj value);

/** Removes the pair whose key has exactly these bytes, if there is one. */
NIMBREL_API void QDNameTreeRemove(QDNameTree tree, const char* key, int32_t length);

/** Calls `proc` for each pair in order. Returns false when `proc` stopped the walk by answering false. */
NIMBREL_API QUBool QDNameTreeEnum(QDNameTree tree, QDTreeEnumProc proc, void* clientData);

/** Whether two trees of one document hold equal keys with the very same values. */
NIMBREL_API QUBool QDNameTreeEqual(QDNameTree first, QDNameTree second);

/** Announces a pair that the caller has added through the tree's objects. */
NIMBREL_API void QDNameTreeNotifyNameAdded(QDNameTree tree, QabObj key, QabObj value);

/** Announces a key that the caller has removed through the tree's objects. */
NIMBREL_API void QDNameTreeNotifyNameRemoved(QDNameTree tree, QabObj key);

/* Number trees */

/** Makes an empty tree. */
NIMBREL_API QDNumTree QDNumTreeNew(QDDoc doc);

/** Returns a dictionary as a tree, and the null object for anything else. */
NIMBREL_API QDNumTree QDNumTreeFromQabObj(QabObj object);

/** Returns its argument. */
NIMBREL_API QabObj QDNumTreeGetQabObj(QDNumTree tree);

/** Whether the handle is a dictionary. */
NIMBREL_API QUBool QDNumTreeIsValid(QDNumTree tree);

/** Finds a key. `value` may be null. */
NIMBREL_API QUBool QDNumTreeGet(QDNumTree tree, int32_t key, QabObj* value);

/** Adds a pair or replaces its value. */
NIMBREL_API void QDNumTreePut(QDNumTree tree, int32_t key, QabObj value);

/** Removes a pair, if there is one. */
NIMBREL_API void QDNumTreeRemove(QDNumTree tree, int32_t key);

/** Calls `proc` for each pair in order, whatever it answers. An error ends the walk silently. */
NIMBREL_API void QDNumTreeEnum(QDNumTree tree, QDTreeEnumProc proc, void* clientData);

/** Whether two trees of one document hold equal keys with the very same values. */
NIMBREL_API QUBool QDNumTreeEqual(QDNumTree first, QDNumTree second);

/* Page labels. A style is the atom of D, R, r, A or a, or of None for a label without a number. */

/** Makes a label. A `start` below 1 counts as 1. Raises QUErrBadParameter for a null document or another style. */
NIMBREL_API QDPageLabel QDPageLabelNew(QDDoc doc, QUAtom style, const char* prefix, int32_t prefixLength,
                                       int32_t start);

/** Returns its argument. */
NIMBREL_API QDPageLabel QDPageLabelFromQabObj(QabObj object);

/** Returns its argument. */
NIMBREL_API QabObj QDPageLabelGetQabObj(QDPageLabel label);

/** Whether the handle is a dictionary. */
NIMBREL_API QUBool QDPageLabelIsValid(QDPageLabel label);

/** Returns the style. */
NIMBREL_API QUAtom QDPageLabelGetStyle(QDPageLabel label);

/** Returns the number of the first page that the label applies to. */
NIMBREL_API int32_t QDPageLabelGetStart(QDPageLabel label);

/** Returns the prefix, valid until the label changes, or null when it is empty. `length` may be null. */
NIMBREL_API const char* QDPageLabelGetPrefix(QDPageLabel label, int32_t* length);

/** Whether style, start and prefix agree. */
NIMBREL_API QUBool QDPageLabelEqual(QDPageLabel first, QDPageLabel second);

NIMBREL_END_C

#endif
