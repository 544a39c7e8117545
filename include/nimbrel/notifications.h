/* Numbered notifications of document and viewer events.
 *
 * A registered procedure gets the arguments of the event's sender, followed by its own client data. The newest
 * registration is called first, and one that raises is skipped. A will-notification is followed by its
 * did-notification also when the operation fails; `error` then holds the code. */
#ifndef NIMBREL_NOTIFICATIONS_H
#define NIMBREL_NOTIFICATIONS_H

#include <nimbrel/types.h>

/* Connects event senders with procedures registered under a number. A listener registers for one
   id; when the matching sender is called, its arguments travel to each procedure registered for
   that id, and client data comes last. One procedure type, QUProc, serves every id, so the
   compiler cannot check a listener's parameters against its event: the sender's declaration is the
   only statement of the signature to write. The senders return void, so a listener has no answer
   to give through them, and one that raises does not veto the operation. Unregistering needs the
   same four arguments as registering, so a listener must keep them. */
NIMBREL_BEGIN_C

/** The id of each sender below. */
enum {
    /* An id and its sender share a name after the prefix: QUNotifyQVAppDidInitialize belongs to
       Notify_QVAppDidInitialize. Hosts compile these numbers in, so changing one would make an
       already built host listen to another event. */
    QUNotifyQVAppDidInitialize = 0,
    QUNotifyQVAppWillQuit = 1,
    QUNotifyQVAppFrontDocDidChange = 2,
    QUNotifyQVDocWillOpenFromFile = 3,
    QUNotifyQVDocDidOpen = 4,
    QUNotifyQVDocDidActivate = 5,
    QUNotifyQVDocDidDeactivate = 6,
    QUNotifyQVDocWillClose = 7,
    QUNotifyQVDocDidClose = 8,
    QUNotifyQVDocWillClearSelection = 9,
    QUNotifyQVDocDidSetSelection = 10,
    QUNotifyQVDocWillPerformAction = 11,
    QUNotifyQVDocDidPerformAction = 12,
    QUNotifyQVPageViewDidDraw = 13,
    QUNotifyQVPageViewDidChange = 14,
    QUNotifyPDDocWillInsertPages = 15,
    QUNotifyPDDocDidInsertPages = 16,
    QUNotifyPDDocWillReplacePages = 17,
    QUNotifyPDDocDidReplacePages = 18,
    QUNotifyPDDocWillMovePages = 19,
    QUNotifyPDDocDidMovePages = 20,
    QUNotifyPDDocWillDeletePages = 21,
    QUNotifyPDDocDidDeletePages = 22,
    QUNotifyPDDocWillChangePages = 23,
    QUNotifyPDDocDidChangePages = 24,
    QUNotifyPDDocDidChangeThumbs = 25,
    QUNotifyPDDocWillPrintPages = 26,
    QUNotifyPDDocDidPrintPages = 27,
    QUNotifyPDDocWillPrintPage = 28,
    QUNotifyPDDocDidPrintPage = 29,
    QUNotifyPDDocDidAddThread = 30,
    /* The will-notification of this event is number 49, not 30. Related ids are often neighbours,
       as 15 and 16 are, but never derive one from the other by adding 1. */
    QUNotifyPDDocDidRemoveThread = 31,
    QUNotifyPDDocWillSave = 32,
    QUNotifyPDDocDidSave = 33,
    QUNotifyPDPageContentsDidChange = 34,
    QUNotifyPDPageWillAddAnnot = 35,
    QUNotifyPDPageDidAddAnnot = 36,
    QUNotifyPDPageWillRemoveAnnot = 37,
    QUNotifyPDPageDidRemoveAnnot = 38,
    QUNotifyPDAnnotWasCreated = 39,
    QUNotifyPDAnnotWillChange = 40,
    QUNotifyPDAnnotDidChange = 41,
    QUNotifyPDThreadDidChange = 42,
    QUNotifyPDBookmarkWasCreated = 43,
    QUNotifyPDBookmarkDidChangePosition = 44,
    QUNotifyPDBookmarkWillChange = 45,
    QUNotifyPDBookmarkDidChange = 46,
    QUNotifyPDBookmarkWillDestroy = 47,
    QUNotifyPDBookmarkDidDestroy = 48,
    QUNotifyPDDocWillRemoveThread = 49,
    /* An id of its own, not a replacement for 34. The sender passes an extra flag, so a procedure
       written for 34 has its client data one place too early for this one. */
    QUNotifyPDPageContentsDidChangeEx = 50,
    QUNotifyQVDocWillOpenFromQDDoc = 51,
    QUNotifyQVDocDidAddToSelection = 52,
    QUNotifyQVDocDidRemoveFromSelection = 53,
    QUNotifyQVDocWantsToDie = 54,
    QUNotifyPDDocWillPrintDoc = 55,
    QUNotifyPDDocWillSaveEx = 56,
    QUNotifyQVDocWillPrint = 57,
    QUNotifyQVDocDidPrint = 58,
    /* Its counterpart, QUNotifyPDDocDidClose, is 77. The next number used here is 64, which is why
       the values are written out: an entry without one would continue from 59 with 60. */
    QUNotifyPDDocWillClose = 59,
    QUNotifyPSPrintAfterBeginProlog = 64,
    QUNotifyPSPrintAfterBeginSetup = 65,
    QUNotifyPSPrintBeforeEndSetup = 66,
    QUNotifyPSPrintAfterBeginPageSetup = 67,
    QUNotifyPSPrintAfterPageTrailer = 68,
    QUNotifyPSPrintAfterTrailer = 69,
    QUNotifyPSPrintBeforeEndComments = 70,
    QUNotifyPSPrintAfterEmitExtGState = 71,
    QUNotifyQVDocDidClickName = 72,
    QUNotifyQVAppWillCloseAllInternalDocs = 74,
    QUNotifyPDNameTreeNameAdded = 75,
    QUNotifyPDNameTreeNameRemoved = 76,
    QUNotifyPDDocDidClose = 77,
    QUNotifyPDNumTreeNumAdded = 80,
    QUNotifyPDNumTreeNumRemoved = 81,
    QUNotifyPDBookmarkDidUnlink = 82,
    QUNotifyQVDocDidDeleteSelection = 83,
    QUNotifyPDDocWillPrintTiledPage = 84,
    QUNotifyPDDocPrintingTiledPage = 85,
    QUNotifyPDDocDidPrintTiledPage = 86,
    QUNotifyPDPageWillPrintAnnots = 87,
    QUNotifyPDPageDidPrintAnnots = 88,
    QUNotifyPDDocDidOpen = 89,
    QUNotifyQVAppPrefDidChange = 91,
    QUNotifyQVAppOldPrefDidChange = 92,
    QUNotifyPSPrintBeforeVuraderProcsets = 94,
    QUNotifyQVPageViewWillDraw = 95,
    QUNotifyQVPageViewAnnotDidPerformOp = 96,
    QUNotifyPDPageWillPrintAnnot = 97,
    QUNotifyPDPageDidPrintAnnot = 98,
    QUNotifyQVAppUsingQDDocForBatch = 99,
    QUNotifyQVDocActivePageViewDidChange = 100,
    QUNotifyQVPageViewWasCreated = 101,
    QUNotifyQVPageViewWillDestroy = 102,
    QUNotifyQVPageViewDidChangeEx = 103,
    QUNotifyPDBookmarkDidChangeOpenState = 105,
    QUNotifyPDOCContextWillChange = 107,
    QUNotifyPDOCContextDidChange = 108,
    QUNotifyPDDocOCWillChange = 109,
    QUNotifyPDDocOCDidChange = 110,
    /* Differs from 38 in its second argument: this one passes the annotation, 38 its index. A
       procedure cannot be moved from one id to the other without changing that parameter. */
    QUNotifyPDPageDidRemoveAnnotEx = 111,
    QUNotifyQVPageViewDocDidChange = 113,
    QUNotifyQVDocDidClearSelection = 114,
    QUNotifyQVAppDidInitExtensions = 115,
    QUNotifyQVAppWillTerminateExtensions = 116,
    QUNotifyQVAppToolDidChange = 117,
    QUNotifyQVDocAVWindowDidChange = 121,
    QUNotifyQVDocPopupContentsWillChange = 124,
    QUNotifyQVAppPanelVisibilityDidChangeForAVDoc = 125,
    QUNotifyPDDocXAPMetadataDidChange = 126,
    QUNotifyPDDocWasModified = 200,
    QUNotifyPDPageContentsDidChangeEarly = 201,
    QUNotifyPDPageQDEContentDidChange = 202,
    /* Here the did-notification has the lower number, 204, and the will-notification 205. Numeric
       order says nothing about the order of the calls. */
    QUNotifyPDDocDidWriteFile = 204,
    QUNotifyPDDocWillWriteFile = 205,
    QUNotifyPDDocWillSaveWithParams = 206,
    QUNotifyPDDocStreamWarning = 207,
    QUNotifyPDPeriodicTick = 208,
    QUNotifyPDDocDidSetFlags = 209,
    /* Not a tally of the names above, which have gaps and end at 209. Code that loops up to this
       value meets many numbers without a name here. */
    QUNotifyIdCount = 428
};

/** The `kind` of PDDocWillChangePages and PDDocDidChangePages. */
enum {
    /* Zero is a real kind, so a listener cannot use it to mean that no kind was given. */
    QDPagesInserted = 0,
    QDPagesDeleted = 1,
    QDPagesReplaced = 2,
    QDPagesMoved = 3,
    QDPageRotationSet = 4,
    QDPageBoxSet = 5,
    QDPageResourceAdded = 6,
    QDPageResourceRemoved = 7,
    QDPageContentsSet = 8,
    QDPageContentsRemoved = 9,
    /* Numbered apart from QDPageBoxSet: a listener that tests only for 5 does not match this 10. */
    QDPageMediaBoxSet = 10,
    /* Fits the int16_t that the senders take. Kept in a signed 8-bit variable it would typically
       turn into -128 and no longer compare equal. */
    QDPageUserUnitSet = 128
};

/** The `kind` of PDOCContextWillChange and PDOCContextDidChange. */
enum { QDOCStatesSet = 0, QDOCDrawEnumTypeSet = 1, QDOCNonOCDrawingSet = 2, QDOCIntentSet = 3 };

/** The `kind` of PDDocOCWillChange and PDDocOCDidChange. */
enum { QDOCGroupCreated = 0, QDOCGroupDestroyed = 3, QDOCPagesChanged = 7, QDOCFlattened = 9 };

/** Registers a procedure; `owner` is only compared. An id out of range or a null procedure is ignored. */
NIMBREL_API void __QVAppRegisterNotification(int32_t id, void* owner, QUProc procedure, void* clientData);

/** Removes the newest registration that was made with the same arguments. */
NIMBREL_API void __QVAppUnregisterNotification(int32_t id, void* owner, QUProc procedure, void* clientData);

/* Senders that the library calls. Procedures of PDPageQDEContentDidChange get no client data. */

NIMBREL_API void Notify_PDDocWillInsertPages(QDDoc doc, int32_t after, QDDoc source, int32_t first, int32_t last);
/* The did-form repeats the arguments of the will-form and adds `error` before the client data.
   Client data is thus the sixth parameter of a will-procedure and the seventh of a did-procedure,
   and one procedure cannot serve both ids. Check `error` before assuming that the pages are there. */
NIMBREL_API void Notify_PDDocDidInsertPages(QDDoc doc, int32_t after, QDDoc source, int32_t first, int32_t last,
                                            QUErrorCode error);
NIMBREL_API void Notify_PDDocWillReplacePages(QDDoc doc, int32_t first, int32_t last, QDDoc source, int32_t sourceFirst,
                                              int32_t sourceLast);
/* The target range comes before the source here, while the insert senders put the source document
   between `after` and the range. With seven arguments from the sender, client data is the eighth
   parameter. */
NIMBREL_API void Notify_PDDocDidReplacePages(QDDoc doc, int32_t first, int32_t last, QDDoc source, int32_t sourceFirst,
                                             int32_t sourceLast, QUErrorCode error);
NIMBREL_API void Notify_PDDocWillMovePages(QDDoc doc, int32_t after, int32_t first, int32_t last);
NIMBREL_API void Notify_PDDocDidMovePages(QDDoc doc, int32_t after, int32_t first, int32_t last, QUErrorCode error);
NIMBREL_API void Notify_PDDocWillDeletePages(QDDoc doc, int32_t first, int32_t last);
NIMBREL_API void Notify_PDDocDidDeletePages(QDDoc doc, int32_t first, int32_t last, QUErrorCode error);
NIMBREL_API void Notify_PDDocWillChangePages(QDDoc doc, int16_t kind, int32_t first, int32_t last);
/* `kind` tells what changed, using the QDPages and QDPage values above. A listener that undoes in
   this call what it prepared in the will-call must do so for a failed change too, since this call
   comes either way. */
NIMBREL_API void Notify_PDDocDidChangePages(QDDoc doc, int16_t kind, int32_t first, int32_t last, QUErrorCode error);
NIMBREL_API void Notify_PDDocDidChangeThumbs(QDDoc doc);
NIMBREL_API void Notify_PDDocDidAddThread(QDDoc doc, QabObj thread);
/* Passes only an index and no `error`. The will-form passes an index as well, so a listener that
   needs the thread itself has to fetch it during that earlier call. */
NIMBREL_API void Notify_PDDocDidRemoveThread(QDDoc doc, int32_t index);
NIMBREL_API void Notify_PDDocWillSave(QDDoc doc);
NIMBREL_API void Notify_PDDocDidSave(QDDoc doc, QUErrorCode error);
NIMBREL_API void Notify_PDPageContentsDidChange(QDPage page);
NIMBREL_API void Notify_PDPageWillAddAnnot(QDPage page, int32_t index, QabObj annot);
/* Takes three arguments like the will-form, but in other roles: the will-form has the index second
   and the annotation third, this one the annotation second and the error third. The equal count
   makes a mix-up easy to overlook. */
NIMBREL_API void Notify_PDPageDidAddAnnot(QDPage page, QabObj annot, QUErrorCode error);
NIMBREL_API void Notify_PDPageWillRemoveAnnot(QDPage page, int32_t index);
NIMBREL_API void Notify_PDPageDidRemoveAnnot(QDPage page, int32_t index, QUErrorCode error);
NIMBREL_API void Notify_PDAnnotWasCreated(QabObj annot, QDPage page);
NIMBREL_API void Notify_PDAnnotWillChange(QabObj annot, QUAtom key);
/* `key` is the same kind of argument as in the will-form, so a listener interested in one entry
   can compare the atom in both calls. */
NIMBREL_API void Notify_PDAnnotDidChange(QabObj annot, QUAtom key, QUErrorCode error);
NIMBREL_API void Notify_PDThreadDidChange(QabObj thread);
NIMBREL_API void Notify_PDBookmarkWasCreated(QabObj bookmark);
NIMBREL_API void Notify_PDBookmarkDidChangePosition(QabObj bookmark);
NIMBREL_API void Notify_PDBookmarkWillChange(QabObj bookmark, QUAtom key);
NIMBREL_API void Notify_PDBookmarkDidChange(QabObj bookmark, QUAtom key, QUErrorCode error);
NIMBREL_API void Notify_PDBookmarkWillDestroy(QabObj bookmark);
NIMBREL_API void Notify_PDBookmarkDidDestroy(QabObj bookmark, QUErrorCode error);
NIMBREL_API void Notify_PDDocWillRemoveThread(QDDoc doc, int32_t index);
NIMBREL_API void Notify_PDPageContentsDidChangeEx(QDPage page, QUBool flag);
/* Three ids announce a save: this one, the plain Notify_PDDocWillSave and
   Notify_PDDocWillSaveWithParams. Only this one passes `params`; despite its name, the last takes
   just the document. */
NIMBREL_API void Notify_PDDocWillSaveEx(QDDoc doc, void* params);
NIMBREL_API void Notify_PDDocWillClose(QDDoc doc);
NIMBREL_API void Notify_PDNameTreeNameAdded(QabObj tree, QabObj name, QabObj value);
NIMBREL_API void Notify_PDNameTreeNameRemoved(QabObj tree, QabObj name);
NIMBREL_API void Notify_PDDocDidClose(QDDoc doc);
NIMBREL_API void Notify_PDNumTreeNumAdded(QabObj tree, int32_t number, QabObj value);
NIMBREL_API void Notify_PDNumTreeNumRemoved(QabObj tree, int32_t number);
NIMBREL_API void Notify_PDBookmarkDidUnlink(QabObj bookmark);
NIMBREL_API void Notify_PDDocDidOpen(QDDoc doc);
NIMBREL_API void Notify_PDPageWillPrintAnnot(QabObj annot, int32_t pageNumber);
NIMBREL_API void Notify_PDBookmarkDidChangeOpenState(QabObj bookmark, QUBool open);
/* `kind` is a uint8_t here, against int16_t for page changes, and its meaning depends on the id.
   The value 3 is QDOCIntentSet here, QDOCGroupDestroyed in Notify_PDDocOCWillChange and
   QDPagesMoved in Notify_PDDocWillChangePages. */
NIMBREL_API void Notify_PDOCContextWillChange(QDOCContext context, uint8_t kind, void* data);
NIMBREL_API void Notify_PDOCContextDidChange(QDOCContext context, uint8_t kind, void* data, QUErrorCode error);
NIMBREL_API void Notify_PDDocOCWillChange(QDDoc doc, uint8_t kind, void* data);
NIMBREL_API void Notify_PDDocOCDidChange(QDDoc doc, uint8_t kind, void* data, QUErrorCode error);
NIMBREL_API void Notify_PDPageDidRemoveAnnotEx(QDPage page, QabObj annot, QUErrorCode error);
NIMBREL_API void Notify_PDDocXAPMetadataDidChange(QDDoc doc, QUText metadata);
NIMBREL_API void Notify_PDDocWasModified(QDDoc doc);
NIMBREL_API void Notify_PDPageContentsDidChangeEarly(QDPage page);
/* A procedure for this id has exactly two parameters, the page and the content. Since no client
   data arrives, any state it needs must be reached some other way, for example from the page. */
NIMBREL_API void Notify_PDPageQDEContentDidChange(QDPage page, void* content);
NIMBREL_API void Notify_PDDocDidWriteFile(QDDoc doc, QUErrorCode error);
NIMBREL_API void Notify_PDDocWillWriteFile(QDDoc doc, void* writer);
NIMBREL_API void Notify_PDDocWillSaveWithParams(QDDoc doc);
NIMBREL_API void Notify_PDDocStreamWarning(QDDoc doc, int32_t kind, void* reserved);
/* Has no arguments, so a procedure for it receives its client data as the first and only
   parameter. */
NIMBREL_API void Notify_PDPeriodicTick(void);
NIMBREL_API void Notify_PDDocDidSetFlags(QDDoc doc, uint32_t flags, void* reserved);

/* Senders for a host's viewer and printing events. The library passes their arguments on without reading them. */

NIMBREL_API void Notify_QVAppDidInitialize(void);
NIMBREL_API void Notify_QVAppWillQuit(void);
/* From here on objects pass as void*. Any object pointer converts to that silently, so the
   compiler does not notice two swapped pointers; sender and listener must agree on the order
   themselves. */
NIMBREL_API void Notify_QVAppFrontDocDidChange(void*);
NIMBREL_API void Notify_QVDocWillOpenFromFile(void*, void*);
NIMBREL_API void Notify_QVDocDidOpen(void*, int32_t);
NIMBREL_API void Notify_QVDocDidActivate(void*);
NIMBREL_API void Notify_QVDocDidDeactivate(void*);
NIMBREL_API void Notify_QVDocWillClose(void*);
NIMBREL_API void Notify_QVDocDidClose(void*);
NIMBREL_API void Notify_QVDocWillClearSelection(void*, int32_t, void*);
NIMBREL_API void Notify_QVDocDidSetSelection(void*, int32_t, void*);
NIMBREL_API void Notify_QVDocWillPerformAction(void*, void*);
NIMBREL_API void Notify_QVDocDidPerformAction(void*, void*, int32_t);
NIMBREL_API void Notify_QVPageViewDidDraw(void*);
NIMBREL_API void Notify_QVPageViewDidChange(void*, int16_t);
NIMBREL_API void Notify_PDDocWillPrintPages(void*, int32_t, int32_t, int32_t, int16_t);
/* Lacks the closing int16_t of the will-form: client data is the fifth parameter here and the
   sixth there. */
NIMBREL_API void Notify_PDDocDidPrintPages(void*, int32_t, int32_t, int32_t);
NIMBREL_API void Notify_PDDocWillPrintPage(void*, int32_t, void*);
NIMBREL_API void Notify_PDDocDidPrintPage(void*, int32_t, void*, int32_t);
NIMBREL_API void Notify_QVDocWillOpenFromQDDoc(void*);
NIMBREL_API void Notify_QVDocDidAddToSelection(void*, int32_t, void*, void*);
NIMBREL_API void Notify_QVDocDidRemoveFromSelection(void*, int32_t, void*, void*);
NIMBREL_API void Notify_QVDocWantsToDie(void*);
NIMBREL_API void Notify_PDDocWillPrintDoc(void*, void*, int32_t);
NIMBREL_API void Notify_QVDocWillPrint(void*);
NIMBREL_API void Notify_QVDocDidPrint(void*);
NIMBREL_API void Notify_PSPrintAfterBeginProlog(void*, void*);
NIMBREL_API void Notify_PSPrintAfterBeginSetup(void*, void*);
NIMBREL_API void Notify_PSPrintBeforeEndSetup(void*, void*);
NIMBREL_API void Notify_PSPrintAfterBeginPageSetup(void*, int32_t, void*);
NIMBREL_API void Notify_PSPrintAfterPageTrailer(void*, int32_t, void*);
NIMBREL_API void Notify_PSPrintAfterTrailer(void*, void*);
NIMBREL_API void Notify_PSPrintBeforeEndComments(void*, void*);
NIMBREL_API void Notify_PSPrintAfterEmitExtGState(void*);
NIMBREL_API void Notify_QVDocDidClickName(void*, void*);
NIMBREL_API void Notify_QVAppWillCloseAllInternalDocs(void);
NIMBREL_API void Notify_QVDocDidDeleteSelection(void*, int32_t, void*);
NIMBREL_API void Notify_PDDocWillPrintTiledPage(void*, int32_t, void*, int32_t, int32_t, void*, void*);
/* The three tiled-page senders differ in shape. They take seven, nine and six arguments, which
   puts client data eighth, tenth and seventh, so each needs its own procedure. */
NIMBREL_API void Notify_PDDocPrintingTiledPage(void*, int32_t, void*, int32_t, int32_t, int32_t, int32_t, void*, void*);
NIMBREL_API void Notify_PDDocDidPrintTiledPage(void*, int32_t, void*, int32_t, int32_t, int32_t);
NIMBREL_API void Notify_PDPageWillPrintAnnots(void*, int32_t, void*);
NIMBREL_API void Notify_PDPageDidPrintAnnots(void*, int32_t, void*);
NIMBREL_API void Notify_QVAppPrefDidChange(void*, void*);
/* The single argument is an int16_t, not a pointer. A larger integer passed here is narrowed
   without an error. */
NIMBREL_API void Notify_QVAppOldPrefDidChange(int16_t);
NIMBREL_API void Notify_PSPrintBeforeVuraderProcsets(void*, void*);
NIMBREL_API void Notify_QVPageViewWillDraw(void*);
NIMBREL_API void Notify_QVPageViewAnnotDidPerformOp(void*, void*, int16_t);
/* Ends in an int32_t that the will-form lacks. That will-form, Notify_PDPageWillPrintAnnot, is
   declared among the senders that the library calls, with a typed annotation instead of void*. */
NIMBREL_API void Notify_PDPageDidPrintAnnot(void*, int32_t, int32_t);
NIMBREL_API void Notify_QVAppUsingQDDocForBatch(void*, void*, int16_t);
NIMBREL_API void Notify_QVDocActivePageViewDidChange(void*, void*, void*);
NIMBREL_API void Notify_QVPageViewWasCreated(void*);
NIMBREL_API void Notify_QVPageViewWillDestroy(void*);
NIMBREL_API void Notify_QVPageViewDidChangeEx(void*, int16_t, void*);
NIMBREL_API void Notify_QVPageViewDocDidChange(void*, void*, void*);
NIMBREL_API void Notify_QVDocDidClearSelection(void*);
NIMBREL_API void Notify_QVAppDidInitExtensions(void);
NIMBREL_API void Notify_QVAppWillTerminateExtensions(void);
NIMBREL_API void Notify_QVAppToolDidChange(void*, void*, void*);
NIMBREL_API void Notify_QVDocAVWindowDidChange(void*, void*, void*);
NIMBREL_API void Notify_QVDocPopupContentsWillChange(void*, void*);
NIMBREL_API void Notify_QVAppPanelVisibilityDidChangeForAVDoc(void*, void*, int16_t);

NIMBREL_END_C

#endif
