/* Actions, destinations and file specifications. Each handle is the PDF object itself, and is valid when that is not
 * the null object. */
#ifndef NIMBREL_ACTIONS_H
#define NIMBREL_ACTIONS_H

#include <nimbrel/geometry.h>

NIMBREL_BEGIN_C

/** An action dictionary, or a destination (an array, a name or a string), which stands for going there. */
typedef QabObj QDAction;
typedef QabObj QDViewDest;
/** A string with a device-independent path, or a dictionary that holds one. */
typedef QabObj QDFileSpec;

/* Actions */

/** Makes an action of a subtype. Raises QUErrBadParameter for a null document. */
NIMBREL_API QDAction QDActionNew(QDDoc doc, QUAtom subtype);

/** Makes a GoTo action. Raises QUErrBadParameter unless `destDoc`, the destination's document, is `doc`. */
NIMBREL_API QDAction QDActionNewFromDest(QDDoc doc, QDViewDest dest, QDDoc destDoc);

/** Makes an action of a subtype that works on a file. Raises QUErrBadParameter for a null document. */
NIMBREL_API QDAction QDActionNewFromFileSpec(QDDoc doc, QUAtom subtype, QDFileSpec fileSpec);

/** Destroys the action's object. */
NIMBREL_API void QDActionDestroy(QDAction action);

/** Whether the handle is not the null object. */
NIMBREL_API QUBool QDActionIsValid(QDAction action);

/** Returns its argument; raises QUErrBadAction for the null object. */
NIMBREL_API QDAction QDActionFromQabObj(QabObj object);

/** Returns its argument. */
NIMBREL_API QabObj QDActionGetQabObj(QDAction action);

/** Whether both are the same object. */
NIMBREL_API QUBool QDActionEqual(QDAction first, QDAction second);

/** Returns the subtype, which is GoTo for a destination; QUAtomNull when there is none. Never raises. */
NIMBREL_API QUAtom QDActionGetSubtype(QDAction action);

/** Returns the destination of a GoTo, GoToR or GoToE action, and the null object for any other subtype. Raises
 *  QUErrBadAction when the action or its destination is missing. */
NIMBREL_API QDViewDest QDActionGetDest(QDAction action);

/** Returns the file that an action dictionary names, or the null object. */
NIMBREL_API QDFileSpec QDActionGetFileSpec(QDAction action);

/* Copying actions between documents */

/** Copies and pastes the actions of one subtype. A null procedure is an operation that is not offered. */
typedef struct QDActionHandler QDActionHandler;
struct QDActionHandler {
    void* slots0To1[2]; /**< the registrant's own */
    NIMBREL_PROC(QUAtom, GetType, QDActionHandler* handler);
    NIMBREL_PROC(QUBool, CanCopy, QDActionHandler* handler, QDAction action);
    /** Returns data that stand for the action, and that may outlive its document. */
    NIMBREL_PROC(void*, Copy, QDActionHandler* handler, QDAction action);
    NIMBREL_PROC(QUBool, CanPaste, QDActionHandler* handler, QDDoc doc, void* data);
    NIMBREL_PROC(QDAction, Paste, QDActionHandler* handler, QDDoc doc, void* data);
    NIMBREL_PROC(void, DestroyClipboardData, QDActionHandler* handler, void* data);
    /** Called when the library lets go of its action handlers. */
    NIMBREL_PROC(void, Destroy, QDActionHandler* handler);
};
static_assert(sizeof(QDActionHandler) == 9 * sizeof(void*), "hosts fill this record");

/** One copied action, in a list that belongs to the library. */
typedef struct QDActionClipboardData {
    QUAtom subtype;
    void* data; /**< the handler's; null when none copied the action */
    struct QDActionClipboardData* next;
} QDActionClipboardData;

/** Registers a record that the caller keeps alive. Of several handlers for a subtype, the first is used. */
NIMBREL_API void QDRegisterActionHandler(QDActionHandler* handler);

/** Whether handlers can copy the action and all that follow it, and none is reached twice. Never raises. */
NIMBREL_API QUBool QDActionCanCopy(QDAction action);

/** Copies the action and those that follow it, each once and depth first. Free the result with
 *  QDActionDestroyClipboardData. Null for the null object and on failure. */
NIMBREL_API QDActionClipboardData* QDActionCopy(QDAction action);

/** Whether handlers can paste every action of the list into the document. Never raises. */
NIMBREL_API QUBool QDActionCanPaste(QDDoc doc, const QDActionClipboardData* data);

/** Makes the actions of the list as a single chain, and returns the first. Raises what a handler raises. */
NIMBREL_API QDAction QDActionPaste(QDDoc doc, const QDActionClipboardData* data);

/** Frees the list and the handlers' data in it. Never raises. */
NIMBREL_API void QDActionDestroyClipboardData(QDActionClipboardData* data);

/* Destinations (ISO 32000-1, 12.3.2) */

/** A coordinate or a zoom that the destination leaves as it is. */
#define QDViewDestUnspecified ((QUFixed)INT32_MIN)

/** Makes a direct destination in `doc`. `rect` is what to show; the fit type and the page's rotation say which of its
 *  sides count. A page of another document is named by its number. Raises QUErrBadParameter for a null document or
 *  page. */
NIMBREL_API QDViewDest QDViewDestCreate(QDDoc doc, QDPage page, QUAtom fitType, const QUFixedRect* rect, QUFixed zoom);

/** Destroys the destination's object. */
NIMBREL_API void QDViewDestDestroy(QDViewDest dest);

/** Whether the handle is not the null object. */
NIMBREL_API QUBool QDViewDestIsValid(QDViewDest dest);

/** Returns its argument; raises QUErrBadAction for the null object. */
NIMBREL_API QDViewDest QDViewDestFromQabObj(QabObj object);

/** Returns its argument. */
NIMBREL_API QabObj QDViewDestGetQabObj(QDViewDest dest);

/** Reads an explicit destination as it stands, whatever the page's rotation. The page number is -1 when there is no
 *  such page. Any output may be null. Every failure raises QUErrBadAction. */
NIMBREL_API void QDViewDestGetAttr(QDViewDest dest, int32_t* pageNumber, QUAtom* fitType, QUFixedRect* rect,
                                   QUFixed* zoom);

/** Returns the explicit destination that a destination, named or not, stands for; the null object when there is
 *  none. */
NIMBREL_API QDViewDest QDViewDestResolve(QDViewDest dest, QDDoc doc);

/* File specifications (ISO 32000-1, 7.11). These only build paths: nothing is opened, and nothing need exist. */

/** Makes a specification of `path`, relative to the folder of `base` when that is given: a dictionary of the Type
 *  Filespec. Raises QUErrBadParameter for a null path, or one without a device-independent form. */
NIMBREL_API QDFileSpec QDFileSpecNewFromQUPath(QDDoc doc, QUFileSys fileSys, QUPathName path, QUPathName base);

/** Whether the handle is not the null object. */
NIMBREL_API QUBool QDFileSpecIsValid(QDFileSpec fileSpec);

/** Returns its argument; raises QUErrBadFileSpec for the null object. */
NIMBREL_API QDFileSpec QDFileSpecFromQabObj(QabObj object);

/** Returns its argument. */
NIMBREL_API QabObj QDFileSpecGetQabObj(QDFileSpec fileSpec);

/** Returns the document that holds `fileSpec`, without a new reference, or null. */
NIMBREL_API QDDoc QDFileSpecGetDoc(QDFileSpec fileSpec);

/** Returns the file's file system; null when the one it names is not registered. Raises QUErrBadFileSpec for anything
 *  but a string or a dictionary. */
NIMBREL_API QUFileSys QDFileSpecGetFileSys(QDFileSpec fileSpec);

/** Returns the name of the file's file system; QUAtomNull for the null object. */
NIMBREL_API QUAtom QDFileSpecGetFileSysName(QDFileSpec fileSpec);

/** Copies up to `size` bytes of the device-independent path, without a terminator, and returns their number. Without
 *  a buffer it returns the length. A Unicode path is preferred, and comes as UTF-8. */
NIMBREL_API int32_t QDFileSpecGetDIPath(QDFileSpec fileSpec, char* buffer, int32_t size);

/** Returns the file's path, seen from the folder of `base`, or null. Release it through the file system that
 *  QDFileSpecGetFileSys returns. */
NIMBREL_API QUPathName QDFileSpecAcquireQUPath(QDFileSpec fileSpec, QUPathName base);

/** The same as QDFileSpecAcquireQUPath. */
NIMBREL_API QUPathName QDFileSpecAcquireQUPathEx(QDFileSpec fileSpec, QUPathName base);

/** Does nothing; it is kept for hosts that link against it. */
NIMBREL_API void QDRegisterFileSpecHandler(QUFileSys fileSys, void* handler, void* clientData);

/** Does nothing; it is kept for hosts that link against it. */
NIMBREL_API void QDRegisterFileSpecHandlerByName(QUAtom name, QUFileSys fileSys, void* handler, void* clientData);

NIMBREL_END_C

#endif
