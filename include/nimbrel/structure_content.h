/* What the structure tree describes: marked content, and whole objects such as annotations (ISO 32000-1, 14.7.4).
 * Errors are those of <nimbrel/structure.h>.
 *
 * Marked content is handled as the container that stands for it in the editable content of its page or of a form there.
 * A function that marks a container, or takes its mark away, changes only that: write the content back with
 * QDPageSetQDEContent or QDEFormSetContent. A container that is given lives only as long as the library keeps the
 * page's content, so acquire that first. */
#ifndef NIMBREL_STRUCTURE_CONTENT_H
#define NIMBREL_STRUCTURE_CONTENT_H

#include <nimbrel/content_objects.h>
#include <nimbrel/structure.h>
#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** Where marked content is. */
typedef struct QDSMCInfo {
    uint32_t size; /**< of this record */
    int32_t mcid;
    QUBool onPage;      /**< false when the content is in `stream` */
    QabObj stream;      /**< null when the content is in the page's own contents */
    QabObj streamOwner; /**< what `stream` belongs to, if the file tells */
    QabObj page;
} QDSMCInfo;

/* Reading */

/** Returns the kind of kid `index` (from 0): the atom of MC for marked content, OBJR for an object, and for an element
 *  that of its Type, which is StructElem unless the file says otherwise. `kid` gets the element or the object, and
 *  `container` the marked content, null when the page has none with that MCID. What does not apply is left as it
 *  was. */
NIMBREL_API QUAtom QDSElementGetKid(QDSElement element, int32_t index, QabObj* kid, QDEContainer* container,
                                    QabObj* page);

/** As QDSElementGetKid, and gives the MCID, which is 0 for a kid of another kind. */
NIMBREL_API QUAtom QDSElementGetKidEx(QDSElement element, int32_t index, QabObj* kid, int32_t* mcid,
                                      QDEContainer* container, QabObj* page);

/** As QDSElementGetKid, and fills `info` for marked content. */
NIMBREL_API QUAtom QDSElementGetKidWithMCInfo(QDSElement element, int32_t index, QabObj* kid, QDSMCInfo* info,
                                              QDEContainer* container, QabObj* page);

/** Returns the page of the first marked content or object in the element or below it, and gives that with its kind, MC
 *  or OBJR. Returns the null object when there is none. Every failure raises QUErrStructFieldMissing. */
NIMBREL_API QabObj QDSElementGetFirstPage(QDSElement element, QUAtom* kind, QabObj* object, QDEContainer* container);

/** Returns its argument. */
NIMBREL_API QDEContainer QDSMCGetQDEContainer(QDEContainer container);

/** Does nothing and returns 0. */
NIMBREL_API int32_t QDSMCGetInfo(void);

/* Finding the element that something belongs to. These raise QUErrBadStructure for what belongs to none. */

/** Gives the element of an object. */
NIMBREL_API void QDSOBJGetParent(QabObj object, QDSElement* parent);

/** Gives the element of marked content on a page, or in the stream of a form. */
NIMBREL_API void QDSMCGetParent(QabObj pageOrStream, QDEContainer container, QDSElement* parent);

/** Gives the element of marked content by its MCID. Returns false when there is none, and raises "Expected a dict
 *  object." for anything but a page or a stream. */
NIMBREL_API QUBool QDSMCIDGetParent(int32_t mcid, QabObj pageOrStream, QDSElement* parent);

/* Changing. A kid is inserted behind kid `after`: first when that is negative, and last when it is beyond the end. */

/** Marks a container on a page, and makes it a kid. Raises QUErrStructDuplicateName for one that is marked already, and
 *  then changes nothing. */
NIMBREL_API void QDSElementInsertMCAsKid(QDSElement element, QabObj page, QDEContainer container, int32_t after);

/** As QDSElementInsertMCAsKid for a container in the stream of a form that the page draws. `streamOwner` may be null.
 *  Without a stream, this is QDSElementInsertMCAsKid. */
NIMBREL_API void QDSElementInsertStmMCAsKid(QDSElement element, QabObj page, QabObj stream, QabObj streamOwner,
                                            QDEContainer container, int32_t after);

/** Makes an object on a page, such as an annotation, a kid. */
NIMBREL_API void QDSElementInsertOBJAsKid(QDSElement element, QabObj page, QabObj object, int32_t after);

/** Takes the mark from a container, and removes the kid if it is one of the element's. An element that loses its last
 *  kid forgets its page. */
NIMBREL_API void QDSElementRemoveKidMC(QDSElement element, QabObj pageOrStream, QDEContainer container);

/** Removes an object from the kids. It belongs to no element then, even if it was not a kid of this one. */
NIMBREL_API void QDSElementRemoveKidOBJ(QDSElement element, QabObj object);

/** Marks `newContainer`, and puts it where `oldContainer` is, if that is a kid. The old one keeps its mark. */
NIMBREL_API void QDSElementReplaceKidMC(QDSElement element, QabObj page, QDEContainer oldContainer, QabObj newPage,
                                        QDEContainer newContainer);

/** Puts `newObject` where `oldObject` is, if that is a kid. */
NIMBREL_API void QDSElementReplaceKidOBJ(QDSElement element, QabObj oldObject, QabObj newObject, QabObj newPage);

/** Lets all marked content in the stream of one form be that of another. */
NIMBREL_API void QDSTreeRootReplaceStreamRef(QDSTreeRoot root, QabObj oldStream, QabObj newStream);

NIMBREL_END_C

#endif
