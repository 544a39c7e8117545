/* Editable contents and what all of their elements have in common. */
#ifndef NIMBREL_CONTENT_ELEMENTS_H
#define NIMBREL_CONTENT_ELEMENTS_H

#include <nimbrel/content_images.h>
#include <nimbrel/content_objects.h>
#include <nimbrel/content_state.h>
#include <nimbrel/geometry.h>
#include <nimbrel/optional_content.h>
#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** A flag of documents, for QDDocSetFlags: texts and their strings are parsed and written as they are, without joining
 *  those that continue each other. */
enum { QDDocFlagKeepTextRuns = 0x2000000 };

/** Which fields of QDEContentAttrs are present. */
enum {
    QDEContentHasGlyphBox = 0x1,   /**< A Type 3 glyph that gave its width and its bounding box (d1). */
    QDEContentHasGlyphWidth = 0x2, /**< A Type 3 glyph that gave its width alone (d0). */
    QDEContentHasFormMatrix = 0x4
};

/** What a glyph procedure or a form says beside its elements. Fields that do not apply are 0. */
typedef struct QDEContentAttrs {
    uint32_t flags;
    QUFixed glyphMetrics[8]; /**< The operands of d0 or d1. */
    int32_t formType;
    QUFixedRect formBBox;
    QUFixedMatrix formMatrix;
    QabObj xuid;
} QDEContentAttrs;
static_assert(sizeof(QDEContentAttrs) == 88 && offsetof(QDEContentAttrs, xuid) == 80, "hosts hold this record");

/* Contents */

/** Makes an empty content. */
NIMBREL_API QDEContent QDEContentCreate(void);

/** Reads the elements of a content: a stream, or an array of streams that make one. A null `contents` gives an empty
 *  content. Raises where the content is damaged or lacks a resource. */
NIMBREL_API QDEContent QDEContentCreateFromQabObj(const QabObj* contents, const QabObj* resources);

/** Returns the number of elements. Those inside containers, groups and forms do not count. */
NIMBREL_API int32_t QDEContentGetNumElems(QDEContent content);

/** Returns element `index` (from 0); raises QUErrBadParameter when there is none. */
NIMBREL_API QDEElement QDEContentGetElem(QDEContent content, int32_t index);

/** Inserts an element behind element `after`: first when that is negative, and last when it is beyond the end. One that
 *  was read from another document stays that document's. A page that is written with it gets a copy in its place, which
 *  always shows: the layers of the other document do not come along. One that is put on several pages is one object
 *  until these are released, and then each gets its own. */
NIMBREL_API void QDEContentAddElem(QDEContent content, int32_t after, QDEElement element);

/** Takes an element out. An index out of range is ignored. */
NIMBREL_API void QDEContentRemoveElem(QDEContent content, int32_t index);

/** Copies the first `size` bytes of the attributes. */
NIMBREL_API void QDEContentGetAttrs(QDEContent content, QDEContentAttrs* attrs, int32_t size);

/** Returns the space that the content's resources name DefaultGray, DefaultRGB or DefaultCMYK; null for none. */
NIMBREL_API QDEColorSpace QDEContentGetDefaultColorSpace(QDEContent content, QUAtom name);

/** What QDEContentToQabObj writes a content for. */
enum {
    QDEWriteForPage = 0x1,
    QDEWriteForForm = 0x2,       /**< The stream becomes a form XObject, with the box and the matrix of `attrs`. */
    QDEWriteKeepRuns = 0x800000, /**< Leaves the runs of texts as they are, and does not join those that can be. */
};

/** Writes a content into a new stream of `doc`, which the filters encode, and gives the stream and a new dictionary of
 *  the resources that it names. A form shows nothing of these until the host puts them into its dictionary
 *  as Resources. `attrs`, of `size` bytes, and `filters` may be null. */
NIMBREL_API void QDEContentToQabObj(QDEContent content, uint32_t flags, const QDEContentAttrs* attrs, int32_t size,
                                    QabDoc doc, const QDEFilterArray* filters, QabObj* contents, QabObj* resources);

/** What QDEContentGetResources collects. */
enum {
    QDEResourceFonts = 0,      /**< The fonts of its texts. */
    QDEResourceColorSpaces = 2 /**< The fill and stroke spaces of its paths, images, forms and shadings. */
};

/** Stores the different resources of the content's own elements in `resources`, unless that is null, and returns how
 *  many there are. An element whose state leaves a colour space out counts with null. Raises
 *  QUErrNotImplemented for kind 1. */
NIMBREL_API int32_t QDEContentGetResources(QDEContent content, int32_t kind, QDEObject* resources);

/* Containers, places and groups. The tag and the property list are those of marked content (ISO 32000-1, 14.6). A null
 * `dict` stands for no list, and an inline one is written into the content instead of the resources. */

/** Makes a marked-content sequence without a content. */
NIMBREL_API QDEContainer QDEContainerCreate(QUAtom tag, const QabObj* dict, QUBool isInline);
NIMBREL_API QUAtom QDEContainerGetMCTag(QDEContainer container);
NIMBREL_API void QDEContainerSetMCTag(QDEContainer container, QUAtom tag);
/** Gives the property list, and returns whether there is one. An inline one goes with the content that it is from. */
NIMBREL_API QUBool QDEContainerGetDict(QDEContainer container, QabObj* dict, QUBool* isInline);
NIMBREL_API void QDEContainerSetDict(QDEContainer container, const QabObj* dict, QUBool isInline);
/** Returns what is in the container; raises QUErrBadParameter before it was given a content. */
NIMBREL_API QDEContent QDEContainerGetContent(QDEContainer container);
NIMBREL_API void QDEContainerSetContent(QDEContainer container, QDEContent content);

/** Makes a marked-content point. */
NIMBREL_API QDEPlace QDEPlaceCreate(QUAtom tag, const QabObj* dict, QUBool isInline);
NIMBREL_API QUAtom QDEPlaceGetMCTag(QDEPlace place);
NIMBREL_API void QDEPlaceSetMCTag(QDEPlace place, QUAtom tag);
/** As QDEContainerGetDict. */
NIMBREL_API QUBool QDEPlaceGetDict(QDEPlace place, QabObj* dict, QUBool* isInline);
NIMBREL_API void QDEPlaceSetDict(QDEPlace place, const QabObj* dict, QUBool isInline);

/** Makes a group without a content. */
NIMBREL_API QDEGroup QDEGroupCreate(void);
/** Returns null before the group was given a content. */
NIMBREL_API QDEContent QDEGroupGetContent(QDEGroup group);
NIMBREL_API void QDEGroupSetContent(QDEGroup group, QDEContent content);

/* Marks without a counterpart. They are not written back. */

/** Makes the beginning of a marked-content sequence. */
NIMBREL_API QDEElement QDEBeginContainerCreate(QUAtom tag, const QabObj* dict, QUBool isInline);
NIMBREL_API QUAtom QDEBeginContainerGetMCTag(QDEElement mark);
NIMBREL_API void QDEBeginContainerSetMCTag(QDEElement mark, QUAtom tag);
/** As QDEContainerGetDict. */
NIMBREL_API QUBool QDEBeginContainerGetDict(QDEElement mark, QabObj* dict, QUBool* isInline);
NIMBREL_API void QDEBeginContainerSetDict(QDEElement mark, const QabObj* dict, QUBool isInline);
/** Makes the end of a marked-content sequence, and the beginning and the end of a group. */
NIMBREL_API QDEElement QDEEndContainerCreate(void);
NIMBREL_API QDEElement QDEBeginGroupCreate(void);
NIMBREL_API QDEElement QDEEndGroupCreate(void);

/** Returns the name of an operator that no other element stands for. */
NIMBREL_API QUAtom QDEUnknownGetOpName(QDEElement unknown);

/* Any element. Where a kind has no such property, these raise QUErrWrongContentObject. */

/** Gives the matrix that maps the element into the space of its content. Places, containers and groups have none. */
NIMBREL_API void QDEElementGetMatrix(QDEElement element, QUFixedMatrix* matrix);

/** Moves a path, an image, a form or a shading. A text is moved by its runs. Null changes nothing. */
NIMBREL_API void QDEElementSetMatrix(QDEElement element, const QUFixedMatrix* matrix);

/** As QDEElementSetMatrix in floats: gives the matrix with `set` 0, and takes it with 1. */
NIMBREL_API void QDEElementRealMatrix(QDEElement element, QURealMatrix* matrix, int32_t set);

/** Returns what the element is clipped to; null for nothing. */
NIMBREL_API QDEClip QDEElementGetClip(QDEElement element);
NIMBREL_API void QDEElementSetClip(QDEElement element, QDEClip clip);

/** Gives a box around what the element paints. One that paints nothing gives a box whose left is right of its right. */
NIMBREL_API void QDEElementGetBBox(QDEElement element, QUFixedRect* box);

/** Gives the corners of what the element paints: top left, top right, bottom left, bottom right. */
NIMBREL_API void QDEElementGetQuad(QDEElement element, QUFixedQuad* quad);

/** Copies the first `size` bytes of the graphics state of a path, an image, a form or a shading, unless `state` is
 *  null. Returns false for one without a state and for any other element. */
NIMBREL_API QUBool QDEElementHasGState(QDEElement element, QDEGraphicState* state, int32_t size);

/** As QDEElementHasGState, but it raises QUErrBadParameter for an element without a state. Always returns true. */
NIMBREL_API QUBool QDEElementGetGState(QDEElement element, QDEGraphicState* state, int32_t size);

/** Gives the element a graphics state; null takes it away. The whole record is read, but nothing changes when its first
 *  `size` bytes are as they were. */
NIMBREL_API void QDEElementSetGState(QDEElement element, const QDEGraphicState* state, int32_t size);

/** What QDEElementCopy takes along. */
enum {
    QDECopyBarePath = 0x1, /**< Leaves out the graphics state of a path. */
    QDECopyState = 0x2     /**< Shares the clip, and the graphics state of every kind of element. */
};

/** Returns a copy of an element or of a content. A text without QDECopyState has no graphics states. A copy draws
 *  the same images and forms, until a page of another document is written with it. From then on it has that document's
 *  own. */
NIMBREL_API QDEElement QDEElementCopy(QDEElement element, uint32_t flags);

/** Tells whether a point hits an element: a path near its lines or in the area that it fills, and any other element in
 *  its box. */
NIMBREL_API QUBool QDEElementIsAtPoint(QDEElement element, QUFixedPoint point);

/** Tells whether an element touches a rectangle. `matrix` maps the element's content to where the rectangle is; null
 *  for no change. */
NIMBREL_API QUBool QDEElementIsAtRectWithMatrix(QDEElement element, const QUFixedMatrix* matrix,
                                                const QUFixedRect* rect);
NIMBREL_API QUBool QDEElementIsAtRect(QDEElement element, const QUFixedRect* rect);

/* Optional content. An image XObject or a form may be part of a layer by itself, and a container by its property
 * list. */

/** Returns the membership of an element; null for none, and on any failure. */
NIMBREL_API QDOCMD QDEElementGetOCMD(QDEElement element);

/** Makes an element part of a layer. The content of a container moves into a new container inside it. Never raises. */
NIMBREL_API void QDEElementSetOCMD(QDEElement element, QDOCMD membership);

/** Takes an element out of its layer. Never raises. */
NIMBREL_API void QDEElementRemoveOCMD(QDEElement element);

/** Whether the context shows the element. The containers around it count too, when they are to be found in `content`,
 *  which may be null. Never raises. */
NIMBREL_API QUBool QDEElementIsCurrentlyVisible(QDEElement element, QDEContent content, QDOCContext context);

/** Removes what the context hides, in forms too, and makes the rest ordinary content. Returns false on a failure, after
 *  which some layers may have been dealt with. */
NIMBREL_API QUBool QDEContentFlattenOC(QDEContent content, QDOCContext context);

/* Clips. Elements share them: change a copy unless the clip is new. A clip holds paths and texts, perhaps within
 * containers, groups and places. */

/** Makes a clip that clips nothing away. */
NIMBREL_API QDEClip QDEClipCreate(void);

/** Returns a copy with copies of its elements, which have neither clips nor graphics states. */
NIMBREL_API QDEClip QDEClipCopy(QDEClip clip);

/** Returns the number of elements, all of which clip. */
NIMBREL_API int32_t QDEClipGetNumElems(QDEClip clip);

/** Returns element `index` (from 0); raises QUErrBadParameter when there is none. */
NIMBREL_API QDEElement QDEClipGetElem(QDEClip clip, int32_t index);

/** Inserts an element behind element `after`, as QDEContentAddElem does. */
NIMBREL_API void QDEClipAddElem(QDEClip clip, int32_t after, QDEElement element);

/** Removes up to `count` elements from `index` on; raises QUErrWrongContentObject when there is no element `index`. */
NIMBREL_API void QDEClipRemoveElems(QDEClip clip, int32_t index, int32_t count);

/* Present, but each does nothing and returns 0. */

NIMBREL_API int32_t QDEElementGetAllVisibilities(void);
NIMBREL_API int32_t QDEElementMakeVisible(void);

/* Present, but each raises QUErrNotImplemented. */

NIMBREL_API void QDEAttrEnumTable(void);
NIMBREL_API void QDEClipFlattenedEnumElems(void);
NIMBREL_API void QDEContainerGetXAPMetadata(void);
NIMBREL_API void QDEContainerSetXAPMetadata(void);
NIMBREL_API void QDEContentAddPage(void);
NIMBREL_API void QDEMergeResourcesDict(void);
NIMBREL_API void QDEObjectDump(void);
NIMBREL_API void QDEPSGetAttrs(void);
NIMBREL_API void QDEPSSetData(void);
NIMBREL_API void QDEPSSetDataStm(void);
NIMBREL_API void QDEPurgeCache(void);

NIMBREL_END_C

#endif
