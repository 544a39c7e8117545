/* The logical structure of a document: its tree of elements, role map, class map and attribute objects (ISO 32000-1,
 * 14.7). Each handle is the PDF object itself, and nothing is cached.
 *
 * A handle of the wrong kind raises QUErrStructWrongParameter, and objects that are not as they should be raise
 * QUErrBadStructure, unless a function names one code for all its failures. What was written before a failure stays. An
 * output may be null. */
#ifndef NIMBREL_STRUCTURE_H
#define NIMBREL_STRUCTURE_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** The StructTreeRoot dictionary. */
typedef QabObj QDSTreeRoot;
/** The dictionary of a structure element. */
typedef QabObj QDSElement;
/** Maps a document's own structure types to others. */
typedef QabObj QDSRoleMap;
/** Maps class names to attribute objects. */
typedef QabObj QDSClassMap;
/** A dictionary, or a stream. */
typedef QabObj QDSAttrObj;

/* The root. A kid is inserted behind kid `after`: first when that is negative, and last when it is beyond the end. */

/** Gives the root, if the document has one. */
NIMBREL_API QUBool QDDocGetStructTreeRoot(QDDoc doc, QDSTreeRoot* root);

/** Gives the root, which is made if need be. One that only lacks its Type is mended. */
NIMBREL_API void QDDocCreateStructTreeRoot(QDDoc doc, QDSTreeRoot* root);

/** Takes the tree out of the catalog, and out of the bookmarks and links that lead to it, without destroying it. */
NIMBREL_API void QDDocRemoveStructTreeRoot(QDDoc doc);

/** Returns the number of the root's kids. */
NIMBREL_API int32_t QDSTreeRootGetNumKids(QDSTreeRoot root);

/** Gives kid `index` (from 0). Raises QUErrBadStructure when there are no kids, and QUErrStructWrongParameter for a bad
 *  index. */
NIMBREL_API void QDSTreeRootGetKid(QDSTreeRoot root, int32_t index, QDSElement* kid);

/** Inserts a kid, and makes the root its parent. */
NIMBREL_API void QDSTreeRootInsertKid(QDSTreeRoot root, QDSElement kid, int32_t after);

/** Removes a kid, if it is one. It goes on naming the root as its parent. */
NIMBREL_API void QDSTreeRootRemoveKid(QDSTreeRoot root, QDSElement kid);

/** Puts `newKid` wherever `oldKid` is, and makes the root its parent. */
NIMBREL_API void QDSTreeRootReplaceKid(QDSTreeRoot root, QDSElement oldKid, QDSElement newKid);

/** Finds the element with an ID. Raises QUErrStructWrongParameter for an empty ID, and QUErrStructWrongEntryType when
 *  the tree has no IDs at all. */
NIMBREL_API QUBool QDSTreeRootGetElementFromID(QDSTreeRoot root, const char* id, int32_t length, QDSElement* element);

/* The role map, from structure types to more standard ones. No function follows more than one step of it. */

/** Gives the tree an empty role map, in place of any that it had. */
NIMBREL_API void QDSTreeRootCreateRoleMap(QDSTreeRoot root, QDSRoleMap* roleMap);

/** Gives the role map, if the tree has one. */
NIMBREL_API QUBool QDSTreeRootGetRoleMap(QDSTreeRoot root, QDSRoleMap* roleMap);

/** Leaves the tree without a role map. */
NIMBREL_API void QDSTreeRootRemoveRoleMap(QDSTreeRoot root);

/** Maps `src` to `dst`. Raises QUErrStructDuplicateName when `src` is mapped already. */
NIMBREL_API void QDSRoleMapMap(QDSRoleMap roleMap, QUAtom src, QUAtom dst);

/** Whether `src` is mapped straight to `dst`. */
NIMBREL_API QUBool QDSRoleMapDoesMap(QDSRoleMap roleMap, QUAtom src, QUAtom dst);

/** Returns what `src` is mapped to, or QUAtomNull. */
NIMBREL_API QUAtom QDSRoleMapGetDirectMap(QDSRoleMap roleMap, QUAtom src);

/** Removes the mapping of `src`. With `reroute`, what was mapped to `src` goes to where that went. */
NIMBREL_API void QDSRoleMapUnMapSrc(QDSRoleMap roleMap, QUAtom src, QUBool reroute);

/** Removes every mapping to `dst`. */
NIMBREL_API void QDSRoleMapUnMapDst(QDSRoleMap roleMap, QUAtom dst);

/** Makes a copy of `source` the role map of `root`, which may be another document's. */
NIMBREL_API void QDSRoleMapCopy(QDSRoleMap source, QDSTreeRoot root, QDSRoleMap* copy);

/* The class map, from class names to attribute objects */

/** Gives the tree an empty class map, in place of any that it had. */
NIMBREL_API void QDSTreeRootCreateClassMap(QDSTreeRoot root, QDSClassMap* classMap);

/** Gives the class map, if the tree has one. */
NIMBREL_API QUBool QDSTreeRootGetClassMap(QDSTreeRoot root, QDSClassMap* classMap);

/** Leaves the tree without a class map. */
NIMBREL_API void QDSTreeRootRemoveClassMap(QDSTreeRoot root);

/** Adds an attribute object to a class, unless it is there. Every failure raises QUErrBadStructure. */
NIMBREL_API void QDSClassMapAddAttrObj(QDSClassMap classMap, QUAtom className, QDSAttrObj attr);

/** Returns the number of a class's attribute objects. Every failure raises QUErrStructFieldMissing. */
NIMBREL_API int32_t QDSClassMapGetNumAttrObjs(QDSClassMap classMap, QUAtom className);

/** Gives attribute object `index` (from 0) of a class. Every failure raises QUErrStructFieldMissing. */
NIMBREL_API void QDSClassMapGetAttrObj(QDSClassMap classMap, QUAtom className, int32_t index, QDSAttrObj* attr);

/** Removes an attribute object from a class, and the class with its last one. Every failure raises
 *  QUErrStructFieldMissing. */
NIMBREL_API void QDSClassMapRemoveAttrObj(QDSClassMap classMap, QUAtom className, QDSAttrObj attr);

/** Removes a class. Every failure raises QUErrStructFieldMissing. */
NIMBREL_API void QDSClassMapRemoveClass(QDSClassMap classMap, QUAtom className);

/* Attribute objects */

/** Makes an attribute object that has only its owner. */
NIMBREL_API void QDSAttrObjCreate(QDDoc doc, QUAtom owner, QUBool indirect, QDSAttrObj* attr);

/** Turns a stream into an attribute object by giving it an owner. */
NIMBREL_API void QDSAttrObjCreateFromStream(QUAtom owner, QabObj stream, QDSAttrObj* attr);

/** Returns the owner, or QUAtomNull. Every failure raises QUErrBadStructure. */
NIMBREL_API QUAtom QDSAttrObjGetOwner(QDSAttrObj attr);

/** Returns its argument. */
NIMBREL_API QabObj QDSAttrObjGetQabObj(QDSAttrObj attr);

/* Elements */

/** Makes an element without a type or a place in the tree, and the tree's root if need be. Every failure raises
 *  QUErrStructFieldMissing. */
NIMBREL_API void QDSElementCreate(QDDoc doc, QDSElement* element);

/** Returns its argument. */
NIMBREL_API QabObj QDSElementGetQabObj(QDSElement element);

/** Returns the structure type. Raises QUErrBadStructure before one has been set. */
NIMBREL_API QUAtom QDSElementGetType(QDSElement element);

/** Sets the structure type. */
NIMBREL_API void QDSElementSetType(QDSElement element, QUAtom type);

/** Gives what the element's document has as its root, untested; false when it has none. */
NIMBREL_API QUBool QDSElementGetStructTreeRoot(QDSElement element, QDSTreeRoot* root);

/** Gives the parent element, or else says that the parent is the root. Raises QUErrBadStructure when there is no
 *  parent. */
NIMBREL_API void QDSElementGetParent(QDSElement element, QDSElement* parent, QUBool* parentIsRoot);

/** Returns the revision number, which starts at 0. Raises QUErrStructWrongParameter for a negative one. */
NIMBREL_API int32_t QDSElementGetRevision(QDSElement element);

/** Adds 1 to the revision number. */
NIMBREL_API void QDSElementIncrementRevision(QDSElement element);

/* The texts of an element. A getter returns the length in bytes, which is 0 for a missing text. Ask with a null buffer
 * first: a buffer gets the whole text and a terminator. */

/** Gives the title. */
NIMBREL_API int32_t QDSElementGetTitle(QDSElement element, char* buffer);

/** Sets the title. */
NIMBREL_API void QDSElementSetTitle(QDSElement element, const char* bytes, int32_t length);

/** Whether the element has an alternate description. */
NIMBREL_API QUBool QDSElementHasAlt(QDSElement element);

/** Gives the alternate description. Every failure raises QUErrStructFieldMissing. */
NIMBREL_API int32_t QDSElementGetAlt(QDSElement element, char* buffer);

/** Sets the alternate description. */
NIMBREL_API void QDSElementSetAlt(QDSElement element, const char* bytes, int32_t length);

/** Whether the element has a text that stands for its content. */
NIMBREL_API QUBool QDSElementHasActualText(QDSElement element);

/** Gives the text that stands for the content. Every failure raises QUErrStructFieldMissing. */
NIMBREL_API int32_t QDSElementGetActualText(QDSElement element, char* buffer);

/** Sets the text that stands for the content. Any dictionary is accepted. */
NIMBREL_API void QDSElementSetActualText(QDSElement element, const char* bytes, int32_t length);

/** Whether the element names its language. */
NIMBREL_API QUBool QDSElementHasLanguage(QDSElement element);

/** Gives the language. */
NIMBREL_API int32_t QDSElementGetLanguage(QDSElement element, char* buffer);

/** Sets the language. */
NIMBREL_API void QDSElementSetLanguage(QDSElement element, const char* bytes, int32_t length);

/** Gives the ID, which alone comes without a terminator. */
NIMBREL_API int32_t QDSElementGetID(QDSElement element, char* buffer);

/** Sets the ID, by which the root then finds the element. It still finds it by an earlier ID that was not cleared. */
NIMBREL_API void QDSElementSetID(QDSElement element, const char* bytes, int32_t length);

/** Removes the ID from the element and from the root. Every failure raises QUErrStructFieldMissing. */
NIMBREL_API void QDSElementClearID(QDSElement element);

/* The classes and attribute objects of an element */

/** Puts the element into a class, unless it is there. Every failure raises QUErrStructFieldMissing. */
NIMBREL_API void QDSElementAddClass(QDSElement element, QUAtom className);

/** Returns the number of classes. */
NIMBREL_API int32_t QDSElementGetNumClasses(QDSElement element);

/** Gives class `index` (from 0), and returns the element's revision. Every failure raises QUErrStructFieldMissing. */
NIMBREL_API int32_t QDSElementGetClass(QDSElement element, int32_t index, QUAtom* className);

/** Takes the element out of a class, if it is there. */
NIMBREL_API void QDSElementRemoveClass(QDSElement element, QUAtom className);

/** Takes the element out of all classes. */
NIMBREL_API void QDSElementRemoveAllClasses(QDSElement element);

/** Adds an attribute object, unless it is there. Every failure raises QUErrStructFieldMissing. */
NIMBREL_API void QDSElementAddAttrObj(QDSElement element, QDSAttrObj attr);

/** Returns the number of attribute objects. Revision numbers that a file has between them count too. */
NIMBREL_API int32_t QDSElementGetNumAttrObjs(QDSElement element);

/** Gives attribute object `index` (from 0), and returns the element's revision. Every failure raises
 *  QUErrStructFieldMissing. */
NIMBREL_API int32_t QDSElementGetAttrObj(QDSElement element, int32_t index, QDSAttrObj* attr);

/** Removes an attribute object, if it is there. */
NIMBREL_API void QDSElementRemoveAttrObj(QDSElement element, QDSAttrObj attr);

/** Removes all attribute objects. */
NIMBREL_API void QDSElementRemoveAllAttrObjs(QDSElement element);

/* The kids of an element */

/** Returns the number of kids of every kind. */
NIMBREL_API int32_t QDSElementGetNumKids(QDSElement element);

/** Inserts a kid as QDSTreeRootInsertKid does, and makes the element its parent. */
NIMBREL_API void QDSElementInsertKid(QDSElement element, QDSElement kid, int32_t after);

/** Removes a kid whose parent is this element; it goes on naming that parent. An element that loses its last kid
 *  forgets its page. */
NIMBREL_API void QDSElementRemoveKid(QDSElement element, QDSElement kid);

/** Puts `newKid` where `oldKid` first is, and makes the element its parent. */
NIMBREL_API void QDSElementReplaceKid(QDSElement element, QDSElement oldKid, QDSElement newKid);

NIMBREL_END_C

#endif
