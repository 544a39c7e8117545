/* Documents: opening, creating and closing them, their flags, and what their catalog and trailer say. */
#ifndef NIMBREL_DOCUMENT_H
#define NIMBREL_DOCUMENT_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** Reports the progress of long work. Any procedure may be null. */
typedef struct QDProgressMonitor {
    size_t size; /**< sizeof(QDProgressMonitor). */
    NIMBREL_PROC(void, begin, void* clientData);
    NIMBREL_PROC(void, end, void* clientData);
    NIMBREL_PROC(void, setDuration, int32_t duration, void* clientData);
    NIMBREL_PROC(void, setCurrentValue, int32_t value, void* clientData);
} QDProgressMonitor;
static_assert(sizeof(QDProgressMonitor) == 40, "hosts fill this record");

/** Answers true to stop the work in progress. */
typedef NIMBREL_PROC(QUBool, QDCancelProc, void* clientData);

/** Called when a document does not open without a password. Answers true once it has authorised the document. */
typedef NIMBREL_PROC(QUBool, QDAuthProc, QDDoc doc);
typedef NIMBREL_PROC(QUBool, QDAuthProcEx, QDDoc doc, void* clientData);

/* Opening and closing. Every document that is returned goes back through QDDocClose.
 *
 * An open raises QUErrFileNotFound or another error of the file system, QUErrNeedsRepair for a damaged file that may
 * not be repaired, QUErrNeedsPassword for a missing password, QUErrNoPages for a file without pages, QUErrDocTableFull
 * when 128 documents are open, and QUErrFileDamaged for other damage. */

/** Open flags. */
enum {
    QDOpenRepair = 0x0001,  /**< Any of the low 8 bits allows a damaged file to be repaired. */
    QDOpenSilently = 0x8000 /**< Sends no did-open notification. */
};

/** Opens a file. When it is open already, returns that document with a new reference. */
NIMBREL_API QDDoc QDDocOpen(QUPathName path, QUFileSys fileSys, QDAuthProc authorize, QUBool repair);

/** As QDDocOpenEx2 with `reuse` set. */
NIMBREL_API QDDoc QDDocOpenEx(QUPathName path, QUFileSys fileSys, QDAuthProcEx authorize, void* clientData,
                              uint16_t flags);

/** Opens a file. Without `reuse` the document is a new one, and no later open shares it. */
NIMBREL_API QDDoc QDDocOpenEx2(QUPathName path, QUFileSys fileSys, QDAuthProcEx authorize, void* clientData,
                               uint16_t flags, QUBool reuse);

/** As QDDocOpen, over a file that stays the caller's and must outlive the document. */
NIMBREL_API QDDoc QDDocOpenFromQUFile(QUFile file, QDAuthProc authorize, QUBool repair);

/** As QDDocOpenEx, over a file that stays the caller's and must outlive the document. */
NIMBREL_API QDDoc QDDocOpenFromQUFileEx(QUFile file, QDAuthProcEx authorize, void* clientData, uint16_t flags);

/** Opens a temporary copy of the first `length` bytes of a document's file, such as an earlier revision. Raises
 *  QUErrTempFileOpen when the copy cannot be made. */
NIMBREL_API QDDoc QDDocOpenByDoc(QDDoc doc, uint32_t length);

/** Opens an http or https URL. Unless `readWhole` is set, a linearized file is fetched only as far as it is used.
 *  Raises QUErrFileOpenFailed when the URL cannot be opened, and QUErrUserStop when `cancel` ends a transfer. */
NIMBREL_API QDDoc QDDocOpenFromURL(const char* url, QDAuthProc authorize, QUBool readWhole, QDCancelProc cancel,
                                   void* clientData);

/** Opens a linearized file by its hint tables, or any other file by reading it whole. The file stays the caller's. */
NIMBREL_API QDDoc QDDocOpenFromRemoteQUFile(QUFile file, QDAuthProc authorize);

/** Makes a document without pages in a temporary file, which is removed when the document closes. */
NIMBREL_API QDDoc QDDocCreate(void);

/** Adds a reference. */
NIMBREL_API void QDDocAcquire(QDDoc doc);

/** Drops a reference; the last one closes the document and frees its pages. Ignores what is not an open document. */
NIMBREL_API void QDDocClose(QDDoc doc);

/** The same as QDDocClose. */
NIMBREL_API void QDDocRelease(QDDoc doc);

/** Calls `proc` for each open document until it answers false. */
NIMBREL_API void QDEnumDocs(NIMBREL_PROC(QUBool, proc, QDDoc doc, void* clientData), void* clientData);

/** Does nothing. */
NIMBREL_API void QDDocReadAhead(QDDoc doc, uint32_t flags, void* clientData);

/** Returns the document's objects. Raises QUErrNoHostEncoding for a null document. */
NIMBREL_API QabDoc QDDocGetQabDoc(QDDoc doc);

/** Returns the document that owns `objects`, without a new reference; null when there is none. */
NIMBREL_API QDDoc QDDocFromQabDoc(QabDoc objects);

/** Returns the file that the document reads. It is not the caller's to close. */
NIMBREL_API QUFile QDDocGetFile(QDDoc doc);

/** Whether the file is linearized and has not been appended to since. */
NIMBREL_API QUBool QDDocIsOptimizedDoc(QDDoc doc);

/** Whether the document still fetches the parts of its file as they are used. */
NIMBREL_API QUBool QDDocRemoteBrowse(QDDoc doc);

/* Flags */

/** Bits of QDDocGetFlags. Other headers add those that concern them. */
enum {
    QDDocFlagChanged = 0x1,
    QDDocFlagModified = 0x4,     /**< Set together with QDDocFlagChanged when an object changes. */
    QDDocFlagDeleteOnClose = 0x8 /**< The file is removed when the document closes. */
};

/** The flags that hosts may set, and those that they may clear. The others belong to the object layer. */
enum { QDDocSettableFlags = 0x7FFF0B0F, QDDocClearableFlags = 0x7FFF010B };

/** Returns the flags; 0 for what is not an open document. */
NIMBREL_API uint32_t QDDocGetFlags(QDDoc doc);

/** Sets those of `flags` that lie in QDDocSettableFlags, and announces them. */
NIMBREL_API void QDDocSetFlags(QDDoc doc, uint32_t flags);

/** Clears those of `flags` that lie in QDDocClearableFlags. Without QDDocFlagChanged the document counts as saved. */
NIMBREL_API void QDDocClearFlags(QDDoc doc, uint32_t flags);

/** Holds back the notification that a document sends on its first change, until QDDocUnlockTWFlag. */
NIMBREL_API void QDDocLockTWFlag(QDDoc doc);

/** Undoes one QDDocLockTWFlag. */
NIMBREL_API void QDDocUnlockTWFlag(QDDoc doc);

/** Counts the document as touched, which sends the was-modified notification once. */
NIMBREL_API void QDDocSetTWFlag(QDDoc doc);

/* Settings for the next save */

/** The bits of QDDocParams.flags. */
enum { QDDocParamQuality = 0x1 };

/** What the next optimising save is asked for. */
typedef struct QDDocParams {
    uint32_t flags;  /**< QDDocParamQuality when `quality` is meant. */
    int32_t quality; /**< Of the images that an optimising save recompresses, in percent. */
} QDDocParams;
static_assert(sizeof(QDDocParams) == 8, "hosts fill this record");

/** Keeps the given settings for the next optimising save. Later ones still go by the quality for JPEG images. */
NIMBREL_API void QDDocSetDocParams(QDDoc doc, const QDDocParams* params);

/** Keeps up to 2,048 bytes as the label of the revision that the next save writes. Raises QUErrNeedsRepair as
 *  QDDocSetInfo does. */
NIMBREL_API void QDDocSetNewRevisionLabel(QDDoc doc, const char* label, int32_t length);

/* Autosave */

/** Names the file that QDDocDoAutoSave appends to. */
NIMBREL_API void QDDocCreateAutoSave(QDDoc doc, QUPathName path);

/** Appends the objects that changed since the previous call to the autosave file. */
NIMBREL_API void QDDocDoAutoSave(QDDoc doc);

/** Replays what is whole of an autosave file into a freshly opened document. With `keep`, later ones append to it. */
NIMBREL_API void QDDocDoAutoSaveRecovery(QDDoc doc, QUPathName path, QUBool keep);

/* Information */

/** Copies the Info string under `key`, terminated when there is room, and returns the bytes copied. Without a buffer
 *  returns its length. A missing entry is an empty one. */
NIMBREL_API int32_t QDDocGetInfo(QDDoc doc, const char* key, char* buffer, int32_t size);

/** Stores a text string under `key` in the Info dictionary. A null value is the empty text. Raises QUErrNeedsRepair
 *  when only a repair finds that dictionary. */
NIMBREL_API void QDDocSetInfo(QDDoc doc, const char* key, const char* value, int32_t length);

/** Copies element 0 or 1 of the file identifier and returns the bytes copied, or without a buffer its length. Returns 0
 *  when there is none. */
NIMBREL_API int32_t QDDocGetID(QDDoc doc, int32_t index, uint8_t* buffer, int32_t size);

/** Gives the version of PDF that the file declares. */
NIMBREL_API void QDDocGetVersion(QDDoc doc, int16_t* major, int16_t* minor);

/** Returns the Info dictionary's /Trapped name, or the atom of "Unknown". */
NIMBREL_API QUAtom QDDocGetTrapped(QDDoc doc);

/** Sets the Info dictionary's /Trapped name. */
NIMBREL_API void QDDocSetTrapped(QDDoc doc, QUAtom trapped);

/** Raises QUErrNotImplemented. */
NIMBREL_API void QDDocCalculateImplicitMetadata(QDDoc doc);

/* The catalog */

/** Returns the action or destination to take when the document opens, or the null object. */
NIMBREL_API QabObj QDDocGetOpenAction(QDDoc doc);

/** Sets the action or destination to take when the document opens. */
NIMBREL_API void QDDocSetOpenAction(QDDoc doc, QabObj action);

/** Removes the open action, if there is one. */
NIMBREL_API void QDDocRemoveOpenAction(QDDoc doc);

/** What a viewer shows beside the pages when it opens the document. */
enum {
    QDPageModeUseNone = 1,
    QDPageModeUseThumbs = 2,
    QDPageModeUseOutlines = 3,
    QDPageModeFullScreen = 4,
    QDPageModeUseOC = 6,
    QDPageModeUseAttachments = 7
};

/** Returns what a viewer shows beside the pages; QDPageModeUseNone when the document does not say. */
NIMBREL_API int32_t QDDocGetPageMode(QDDoc doc);

/** Sets the page mode. A number that names none changes nothing. */
NIMBREL_API void QDDocSetPageMode(QDDoc doc, int32_t mode);

/** Whether the page mode is QDPageModeFullScreen. */
NIMBREL_API QUBool QDDocGetFullScreen(QDDoc doc);

/** Sets the page mode to QDPageModeFullScreen or QDPageModeUseNone. */
NIMBREL_API void QDDocSetFullScreen(QDDoc doc, QUBool fullScreen);

/** How a viewer arranges the pages. */
enum {
    QDLayoutNone = 0,
    QDLayoutSinglePage = 1,
    QDLayoutOneColumn = 2,
    QDLayoutTwoColumnLeft = 3,
    QDLayoutTwoColumnRight = 4,
    QDLayoutTwoPageLeft = 5,
    QDLayoutTwoPageRight = 6
};

/** Returns how a viewer arranges the pages; QDLayoutNone when the document does not say. */
NIMBREL_API int32_t QDDocGetLayoutMode(QDDoc doc);

/** Sets the layout. A number that names none removes the entry. */
NIMBREL_API void QDDocSetLayoutMode(QDDoc doc, int32_t layout);

/** Returns the root of the outline. A missing one is made, which does not count as a change. Raises QUErrFileTimeout
 *  when a remote outline cannot be fetched. */
NIMBREL_API QabObj QDDocGetBookmarkRoot(QDDoc doc);

/** Whether the document's form is an XFA form. */
NIMBREL_API QUBool QDDocIsXFA(QDDoc doc);

/** Counts what may change the look of a signed document (ISO 32000-1, 12.8.5). Returns a new direct dictionary of the
 *  counts that are not 0, or the null object when all are. */
NIMBREL_API QabObj QDDocGetLegalContentAttestation(QDDoc doc);

/* Article threads */

/** Returns the number of article threads. */
NIMBREL_API int32_t QDDocGetNumThreads(QDDoc doc);

/** Returns thread `index` (from 0), or the null object. */
NIMBREL_API QabObj QDDocGetThread(QDDoc doc, int32_t index);

/** Returns the index of `thread`, or -1. */
NIMBREL_API int32_t QDDocGetThreadIndex(QDDoc doc, QabObj thread);

/** Inserts `thread` at `index`. Raises QUErrBadParameter for what is not an open document. */
NIMBREL_API void QDDocAddThread(QDDoc doc, int32_t index, QabObj thread);

/** Takes thread `index` out of the document and destroys its beads. */
NIMBREL_API void QDDocRemoveThread(QDDoc doc, int32_t index);

/* Covers */

/** Names the document that QDDocAppendCover appends. */
typedef struct QDCoverParams {
    size_t size; /**< sizeof(QDCoverParams). */
    void* reserved;
    QUPathName path;
    QUFileSys fileSys;
    QDAuthProcEx authorize;
    void* clientData;
} QDCoverParams;
static_assert(sizeof(QDCoverParams) == 48, "hosts fill this record");

/** Appends another document to this one's file, so that readers without the file's security handler see that cover
 *  instead. Returns 0 or an error code. */
NIMBREL_API QUErrorCode QDDocAppendCover(QDDoc doc, const QDCoverParams* cover, QUAtom wrapperType);

NIMBREL_END_C

#endif
