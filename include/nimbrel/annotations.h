/* Annotations, their handlers, and turning them into page content. pages.h adds them to pages and takes them off.
 *
 * An annotation is its dictionary, and is valid when that has a Rect. A setter sends PDAnnotWillChange before its
 * change and PDAnnotDidChange after it, and only then raises if the change has failed. */
#ifndef NIMBREL_ANNOTATIONS_H
#define NIMBREL_ANNOTATIONS_H

#include <nimbrel/actions.h>
#include <nimbrel/geometry.h>
#include <nimbrel/optional_content.h>

NIMBREL_BEGIN_C

/** The dictionary of an annotation. */
typedef QabObj QDAnnot;

/** The annotation flags that the library heeds (ISO 32000-1, 12.5.3). */
enum { QDAnnotHidden = 2, QDAnnotPrint = 4, QDAnnotNoZoom = 8, QDAnnotNoRotate = 16, QDAnnotNoView = 32 };

/** The `colorSpace` of the colours of annotations and bookmarks. */
enum { QDColorRecRGB = 1 };

/** The colour of an annotation or a bookmark. */
typedef struct QDColorRec {
    uint16_t colorSpace;
    QUFixed components[4];
} QDColorRec;
static_assert(sizeof(QDColorRec) == 20, "hosts fill this record");

/** A local date and time, with its zone. */
typedef struct QDDateTimeRec {
    int16_t year, month, day, hour, minute, second;
    int16_t spare;
    int16_t dayOfWeek;  /**< 0 is Sunday; it is only ever given, never read */
    int16_t zoneOffset; /**< half hours east of Greenwich */
} QDDateTimeRec;
static_assert(sizeof(QDDateTimeRec) == 18, "hosts fill this record");

/** The most dash lengths that a border holds. */
enum { QDLinkBorderMaxDashes = 10 };

/** The Border array of a link: corner radii, line width and dash lengths. */
typedef struct QDLinkBorderRec {
    int32_t hRadius, vRadius, width, dashCount;
    QUFixed dashes[QDLinkBorderMaxDashes];
} QDLinkBorderRec;
static_assert(sizeof(QDLinkBorderRec) == 56, "hosts fill this record");

/* Handles */

/** Whether the handle is a dictionary with a Rect. Never raises. */
NIMBREL_API QUBool QDAnnotIsValid(QDAnnot annot);

/** Returns its argument; raises QUErrBadAnnotation when that is no valid annotation. */
NIMBREL_API QDAnnot QDAnnotFromQabObj(QabObj object);

/** Returns its argument. */
NIMBREL_API QabObj QDAnnotGetQabObj(QDAnnot annot);

/** Whether both are valid and the same object. Never raises. */
NIMBREL_API QUBool QDAnnotEqual(QDAnnot first, QDAnnot second);

/** Sends PDAnnotWillChange, for a caller that changes an entry through the annotation's object. */
NIMBREL_API void QDAnnotNotifyWillChange(QDAnnot annot, QUAtom key);

/** Sends PDAnnotDidChange. */
NIMBREL_API void QDAnnotNotifyDidChange(QDAnnot annot, QUAtom key, QUErrorCode error);

/* Annotations of every subtype */

/** Returns the subtype. Raises QUErrBadAnnotation for an invalid annotation. */
NIMBREL_API QUAtom QDAnnotGetSubtype(QDAnnot annot);

/** Gives the rectangle, with its sides in order. Raises QUErrBadAnnotation for an invalid annotation. */
NIMBREL_API void QDAnnotGetRect(QDAnnot annot, QUFixedRect* rect);

/** Sets the rectangle. */
NIMBREL_API void QDAnnotSetRect(QDAnnot annot, const QUFixedRect* rect);

/** Returns the flags. Raises QUErrBadAnnotation for an invalid annotation. */
NIMBREL_API uint32_t QDAnnotGetFlags(QDAnnot annot);

/** Sets the flags. */
NIMBREL_API void QDAnnotSetFlags(QDAnnot annot, uint32_t flags);

/** Gives the colour as RGB. Without one it returns false, and gives yellow for a Text annotation and else black. */
NIMBREL_API QUBool QDAnnotGetColor(QDAnnot annot, QDColorRec* color);

/** Sets the colour from the first three components. Raises QUErrBadParameter for a null record. */
NIMBREL_API void QDAnnotSetColor(QDAnnot annot, const QDColorRec* color);

/** Gives the time of the last change; false when there is none, or it is no whole date with a time. Raises
 *  QUErrBadParameter for a null record, and QUErrBadAnnotation when the entry is no string. */
NIMBREL_API QUBool QDAnnotGetDate(QDAnnot annot, QDDateTimeRec* date);

/** Sets the time of the last change. A zone offset outside -47 to 48 leaves the zone out. */
NIMBREL_API void QDAnnotSetDate(QDAnnot annot, const QDDateTimeRec* date);

/** Copies up to `size` bytes of the title, without a terminator, and returns their number. Without a buffer it
 *  returns the length. Raises QUErrBadAnnotation for an invalid annotation. */
NIMBREL_API int32_t QDAnnotGetTitle(QDAnnot annot, char* buffer, int32_t size);

/** Sets the title. */
NIMBREL_API void QDAnnotSetTitle(QDAnnot annot, const char* bytes, int32_t length);

/** Gives the annotation a new unique name. Raises QUErrBadAnnotation for an invalid annotation. */
NIMBREL_API void QDAnnotAddNM(QDAnnot annot);

/* Optional content. These send no notifications. */

/** Returns what decides whether the annotation is visible, which stays the document's; null when nothing does. */
NIMBREL_API QDOCMD QDAnnotGetOCMD(QDAnnot annot);

/** Lets a membership dictionary decide whether the annotation is visible. */
NIMBREL_API void QDAnnotSetOCMD(QDAnnot annot, QDOCMD membership);

/** Makes the annotation independent of optional content. */
NIMBREL_API void QDAnnotRemoveOCMD(QDAnnot annot);

/** Whether the states of `context` let the annotation be seen. */
NIMBREL_API QUBool QDAnnotIsCurrentlyVisible(QDAnnot annot, QDOCContext context);

/* Text annotations */

/** As QDAnnotGetTitle, for the annotation's text. */
NIMBREL_API int32_t QDTextAnnotGetContents(QDAnnot annot, char* buffer, int32_t size);

/** Sets the annotation's text. */
NIMBREL_API void QDTextAnnotSetContents(QDAnnot annot, const char* bytes, int32_t length);

/** Whether the note is shown open at first. */
NIMBREL_API QUBool QDTextAnnotIsOpen(QDAnnot annot);

/** Sets whether the note is shown open at first. */
NIMBREL_API void QDTextAnnotSetOpen(QDAnnot annot, QUBool open);

/* Links */

/** Returns the link's action, or else its destination. Raises QUErrBadAction when it has neither. */
NIMBREL_API QDAction QDLinkAnnotGetAction(QDAnnot annot);

/** Sets the link's action or destination and removes the other. */
NIMBREL_API void QDLinkAnnotSetAction(QDAnnot annot, QDAction action);

/** Removes the link's action, or else its destination. */
NIMBREL_API void QDLinkAnnotRemoveAction(QDAnnot annot);

/** Gives the border; a solid one of width 1 when the annotation does not say. */
NIMBREL_API void QDLinkAnnotGetBorder(QDAnnot annot, QDLinkBorderRec* border);

/** Sets the border. */
NIMBREL_API void QDLinkAnnotSetBorder(QDAnnot annot, const QDLinkBorderRec* border);

/* Handlers */

/** What an appearance is wanted for. */
enum {
    QDAppearanceForPrinting = 1,
    QDAppearanceForPrintingFields = 2,
    QDAppearanceForFlattening = 1024 /**< The handler puts it into the annotation's AP; its result is not used. */
};

/** Supplies the appearances of one subtype. The other slots, and any that follow, are the registrant's own. */
typedef struct QDAnnotHandler QDAnnotHandler;
struct QDAnnotHandler {
    void* slots0To1[2];
    NIMBREL_PROC(QUAtom, GetType, QDAnnotHandler* handler);
    void* slots3To15[13];
    /** Returns a form, or the null object for the annotation's own. `rect` may be null, and so may this procedure. */
    NIMBREL_PROC(QabObj, GetAppearance, QDAnnotHandler* handler, QDAnnot annot, QUFixedRect* rect, uint32_t mode);
};
static_assert(offsetof(QDAnnotHandler, GetAppearance) == 16 * sizeof(void*), "hosts fill this record");

/** Registers a record that the caller keeps alive, in place of any other for its subtype. */
NIMBREL_API void QDRegisterAnnotHandler(QDAnnotHandler* handler);

/** Returns the handler of a subtype, or null. */
NIMBREL_API QDAnnotHandler* QDGetAnnotHandlerByName(QUAtom subtype);

/* Flattening */

/** Which annotations leave the page after flattening, whether or not they were drawn. They are destroyed, with
 *  their form fields, unless they are on another page too. */
enum {
    QDFlattenKeepAnnots = 0,
    QDFlattenRemoveAll = 1,
    QDFlattenRemoveListed = 2 /**< with their pop-ups */
};

/** Adds the appearances of the annotations at `indices` to the page's content, in that order. `skipHidden` passes over
 *  those that are not shown on screen. Raises QUErrBadAnnotation, before the content changes, for an invalid
 *  annotation. */
NIMBREL_API void QDPageAnnotationFlatten(QDPage page, const int32_t* indices, int32_t count, QUBool skipHidden,
                                         uint16_t removeMode);

/** QDPageAnnotationFlatten for the page's annotations in drawing order, but for those of the `excluded` subtypes (which
 *  may be null) and those that are only printed. */
NIMBREL_API void QDPageAnnotationFlattenAll(QDPage page, const QUAtom* excluded, int32_t excludedCount,
                                            QUBool skipHidden, uint16_t removeMode);

NIMBREL_END_C

#endif
