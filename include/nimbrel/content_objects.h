/* The objects that editable content is made of: contents, the elements in them, and the resources that elements use.
 * Edit the contents of one document on one thread at a time.
 *
 * One type of handle serves them all, so any of them can be passed wherever a QDEObject or a QDEElement is expected.
 * The other names say which kind a function takes or gives. A function raises QUErrBadParameter for null, and
 * QUErrWrongContentObject for a handle of another kind or of an object that is gone.
 *
 * Objects are counted. What a Create, Copy or Acquire function returns is the caller's, to be given back with
 * QDERelease; what a Get function returns belongs to the object that it came from. An object that is added to another
 * is shared by both. */
#ifndef NIMBREL_CONTENT_OBJECTS_H
#define NIMBREL_CONTENT_OBJECTS_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** Error codes of the functions for editable content. */
enum { QUErrBadColorSpaceValue = 0x40100001, QUErrWrongContentObject = 0x40100002 };

/** Any object of editable content. */
typedef struct QDEObjectRec* QDEObject;

typedef QDEObject QDEContent;   /**< The elements of a page or a form; see <nimbrel/content_elements.h>. */
typedef QDEObject QDEElement;   /**< One of the next eight. */
typedef QDEObject QDEText;      /**< The text of one text object; see <nimbrel/content_text.h>. */
typedef QDEObject QDEPath;      /**< See <nimbrel/content_paths.h>. */
typedef QDEObject QDEImage;     /**< See <nimbrel/content_images.h>. */
typedef QDEObject QDEForm;      /**< A form XObject that is drawn, with a content of its own. */
typedef QDEObject QDEShading;   /**< The painting of a shading. */
typedef QDEObject QDEPlace;     /**< A marked-content point. */
typedef QDEObject QDEContainer; /**< A marked-content sequence, with a content of its own. */
typedef QDEObject QDEGroup;     /**< A content inside a content. */

typedef QDEObject QDETextItem;      /**< One string of a text, as it is shown. */
typedef QDEObject QDEClip;          /**< The paths and texts that an element is clipped to. */
typedef QDEObject QDEFont;          /**< See <nimbrel/content_fonts.h>. */
typedef QDEObject QDSysEncoding;    /**< How the codes of a font stand for characters. */
typedef QDEObject QDSysFont;        /**< An installed font. It lives until the library stops. */
typedef QDEObject QDEColorSpace;    /**< See <nimbrel/content_colour.h>. */
typedef QDEObject QDEPattern;       /**< A tiling or shading pattern. */
typedef QDEObject QDEDeviceNColors; /**< The components of a colour that has many. */
typedef QDEObject QDEXObject;       /**< The stream of an image or a form, or the dictionary of a shading. */
typedef QDEObject QDEExtGState;     /**< See <nimbrel/content_state.h>. */
typedef QDEObject QDESoftMask;      /**< The soft mask of a QDEExtGState. */
typedef QDEObject QDEXGroup;        /**< The transparency group of a form. */

/** The kinds of objects, as QDEObjectGetType tells them. */
typedef uint32_t QDEType;
enum {
    QDETypeContent = 0,
    QDETypeText = 1,
    QDETypePath = 2,
    QDETypeImage = 3,
    QDETypeForm = 4,
    QDETypeXObject = 6,
    QDETypeClip = 7,
    QDETypeFont = 8,
    QDETypeColorSpace = 9,
    QDETypeExtGState = 10,
    QDETypePlace = 11,
    QDETypeContainer = 12,
    QDETypeSysFont = 13,
    QDETypePattern = 14,
    QDETypeDeviceNColors = 15,
    QDETypeShading = 16,
    QDETypeGroup = 17,
    QDETypeUnknown = 18,        /**< An operator that no other element stands for. */
    QDETypeBeginContainer = 19, /**< The next four stand for marks that have no counterpart. */
    QDETypeEndContainer = 20,
    QDETypeBeginGroup = 21,
    QDETypeEndGroup = 22,
    QDETypeXGroup = 23,
    QDETypeSoftMask = 24,
    QDETypeSysEncoding = 25,
    QDETypePage = 27, /**< The content of a page that the library keeps. */
    QDETypeTextItem = 30
};

/** Adds a reference. Returns false, and does nothing, for null and for an object that is gone. */
NIMBREL_API QUBool QDEAcquire(QDEObject object);

/** Gives a reference back; the object goes with the last one. Null, an object that is gone and the last reference to a
 *  QDSysFont are left alone. */
NIMBREL_API void QDERelease(QDEObject object);

/** Returns the kind of an object; raises QUErrBadParameter for null and for an object that is gone. */
NIMBREL_API QDEType QDEObjectGetType(QDEObject object);

/* Values that a host attaches to an object, each under a number for the host and a number for the value. All three
 * raise QUErrBadParameter for null and for an object that is gone. */

/** Attaches a value. An earlier one under the same numbers stays, and hides this one until it is removed. */
NIMBREL_API void QDEAddTag(QDEObject object, uint32_t clientID, uint32_t tag, void* value);

/** Returns the first value attached under these numbers, or null. */
NIMBREL_API void* QDEGetTag(QDEObject object, uint32_t clientID, uint32_t tag);

/** Removes the first value attached under these numbers, if there is one. */
NIMBREL_API void QDERemoveTag(QDEObject object, uint32_t clientID, uint32_t tag);

/** Is given one object that is in use, and a line that tells its kind, its references and its address. */
typedef NIMBREL_PROC(int32_t, QDELogDumpProc, QDEObject object, const char* line, void* clientData);

/** Calls `proc` with each object that is in use, to find those that were never given back. Returns what the last call
 *  returned; 0 when there are none. */
NIMBREL_API int32_t QDELogDump(QDELogDumpProc proc, void* clientData);

NIMBREL_END_C

#endif
