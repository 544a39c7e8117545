/* Saving documents, copying their files, and telling how the bytes of a file are spent. */
#ifndef NIMBREL_SAVE_H
#define NIMBREL_SAVE_H

#include <nimbrel/document.h>

NIMBREL_BEGIN_C

/* A copy, and a save that fails, leave the open document as it is. When a host's procedure changes the document during
 * a save, the file is written once more, without calling the monitor and the cancel procedure.
 *
 * A save fails when another program has written to the document's own file since it was opened or last saved. What a
 * host writes through the file of QDDocGetFile does not count; one that writes by other means has to reopen it.
 *
 * QabDocSaveToFile writes the objects of a document elsewhere and leaves the document on its own file; only when it
 * writes over that, without a new key, does it keep the encryption. */

/** Save flags. Without any, the changes are appended to the document's own file, which must be on the default file
 *  system. A save that changes the security, and any save of a repaired document, is a full one whatever the flags
 *  say. */
enum {
    QDSaveFull = 0x0001,              /**< Writes the whole file anew, without what nothing refers to or draws. */
    QDSaveCopy = 0x0002,              /**< The document stays on its old file, which cannot be the target. */
    QDSaveLinearized = 0x0004,        /**< With QDSaveFull. Unless it is a copy, all objects get new numbers. */
    QDSaveNewSecurity = 0x0020,       /**< Accompanies QDSaveFull when the library chose that itself. */
    QDSaveIncrementalToPath = 0x0040, /**< Writes the source's bytes and an update to the given path. */
    QDSaveKeepUnreachable = 0x0800,   /**< With QDSaveFull, in the midst of work: see below. Cannot be cancelled. */
    QDSaveOptimize = 0x1000,          /**< Makes the file smaller, with loss; see below. */
    QDSavePreferJpeg = 0x2000         /**< With QDSaveOptimize: JPEG where it would choose JPEG 2000. */
};

/* QDSaveKeepUnreachable keeps what the host may need again. Objects that are left out of the file stay usable, and
 * pages keep what they do not draw, such as pictures that have been taken off them. So it is no save to give away. */

/* What QDSaveOptimize does to the file, and so to a document that goes on from it:
 * - Pages lose the XObjects that they do not draw, and their long paths are written anew with smaller coordinates.
 * - Form fonts that name a standard font lose their embedded programs.
 * - A linearized save makes one object of equal images, forms, patterns, graphics states and annotation appearances. A
 *   later change of one then shows wherever it is drawn. It recodes images where that makes them shorter, at the
 *   quality that QDDocSetDocParams sets, and reduces those that are drawn far below their size. Images stay as they are
 *   once they hold, all together, 64 MB and a hundred times as much as the file. */

/** Save options. Without any, a full save compresses streams and keeps the source's form of cross-references. */
enum {
    QDSaveOptionClassicTables = 0x01,  /**< A linearized save uses tables whatever the source has. */
    QDSaveOptionObjectStreams = 0x02,  /**< Object streams and a cross-reference stream. */
    QDSaveOptionHybrid = 0x04,         /**< Tables, with only the logical structure in object streams. */
    QDSaveOptionCompressStreams = 0x20 /**< Compresses streams although other options are given. */
};

/** Document flags, for QDDocSetFlags, that bear on saving. */
enum {
    QDDocFlagKeepResources = 0x80000, /**< Pages keep the images that they do not draw. */
    QDDocFlagNoNewInfo = 0x800000,    /**< A missing or empty Info dictionary is not filled, and no XMP is made. */
    QDDocFlagCreatedNew = 0x1000000   /**< Info gets a CreationDate if it has none. */
};

/** What a pre-save procedure is given. */
typedef struct QDDocPreSaveRecord {
    uint32_t size; /**< sizeof(QDDocPreSaveRecord). */
    /** Sets or clears the mark that has an object reported to objectWrittenProc, and returns `mark`. */
    QUBool (*markProc)(QabObj object, QUBool mark);
} QDDocPreSaveRecord;
static_assert(sizeof(QDDocPreSaveRecord) == 16, "hosts read this record");

/** Is called before anything is written; it may still change and mark objects. */
typedef NIMBREL_PROC(void, QDDocPreSaveProc, QDDoc doc, QDDocPreSaveRecord* record, void* clientData);

/** Is told where a marked object stands in the saved file, once that is complete. What it changes is still saved, in a
 *  file that is written once more and may have the object elsewhere. Then it is told again, and its changes wait for
 *  the next save. */
typedef NIMBREL_PROC(void, QDObjectWrittenProc, QabObj object, uint32_t offset, uint32_t length, void* clientData);

/** Clear the record before filling it. A save may change `flags` and `fileSys` to what it really used. */
typedef struct QDDocSaveParams {
    uint32_t size; /**< sizeof(QDDocSaveParams); with any other size `options` is not read. */
    uint16_t flags;
    /** Null for the document's own file. Ignored without QDSaveFull or QDSaveIncrementalToPath. */
    QUPathName path;
    QUFileSys fileSys; /**< Null for the default file system. */
    const QDProgressMonitor* monitor;
    void* monitorClient;
    QDCancelProc cancelProc;
    void* cancelClient;
    QDDocPreSaveProc preSaveProc; /**< Called once before anything is written. */
    void* preSaveClient;
    QDObjectWrittenProc objectWrittenProc; /**< Used only together with `preSaveProc`. */
    void* objectWrittenClient;
    uint16_t majorVersion; /**< Of the new file's header; 0 keeps the document's version. */
    uint16_t minorVersion;
    uint32_t options;
    uint8_t reserved[32];
} QDDocSaveParams;
static_assert(sizeof(QDDocSaveParams) == 128, "hosts fill this record");

/** Saves a document. Unless the save is a copy, the document goes on from the saved file, with its dates, and has no
 *  unsaved changes; after a linearized one, pages and selections stay valid but objects, fonts and XObjects must be
 *  fetched again. After a failure the target is as it was and the document still holds its changes. A null record does
 *  nothing.
 *
 *  Raises QUErrBadParameter for flags that do not go together; QUErrCannotWrite for a write-protected target, a copy
 *  onto the document's own file, and, unless the save is a copy, for a device or pipe and when a procedure asks for it
 *  that is called amid another save or delivers the data of a stream; QUErrAlreadyOpen or
 *  QUErrCannotOpenForWriting when the own file is in use or cannot be written; QUErrSaveCancelled when cancelled; the
 *  file system's errors, also those of reading the document; QUErrEncryptionUnsupported, QUErrNeedsPassword or
 *  QUErrNoCryptHandler when the chosen security lacks a cipher, its key or its handler; QUErrOutOfMemory or, when
 *  linearizing, QUErrTooComplex for a file that asks for memory or work out of all proportion to its size;
 *  QUErrNoPages or, when linearizing, QUErrInternal when the file would lack every page; QUErrNeedsRepair when it
 *  would lack an object that only a repair finds; and QUErrAfterSave when the file was saved, but there was no memory
 *  to go on from it, so that the document must be reopened. */
NIMBREL_API void QDDocSaveWithParams(QDDoc doc, QDDocSaveParams* params);

/** Sends the will-save notification and calls QDDocSaveWithParams without options. To write to `path`, give QDSaveFull
 *  or QDSaveIncrementalToPath too: without either flag the path is ignored. */
NIMBREL_API void QDDocSave(QDDoc doc, uint16_t flags, QUPathName path, QUFileSys fileSys,
                           const QDProgressMonitor* monitor, void* monitorClient);

/** Copy flags. With any of them, unsaved changes and newly chosen security go into the copy. */
enum {
    QDCopyChanges = 0x1,
    QDCopyOnlyChanges = 0x2 /**< Raises QUErrCannotWrite rather than copy the bytes of one local file to another. */
};

/** Where a document's file is copied to, and who follows the progress. */
typedef struct QDDocCopyParams {
    uint32_t size; /**< sizeof(QDDocCopyParams). */
    QUPathName path;
    QUFileSys fileSys; /**< Null for the default file system. */
    const QDProgressMonitor* monitor;
    void* monitorClient;
    QDCancelProc cancelProc;
    void* cancelClient;
    uint16_t flags;
} QDDocCopyParams;
static_assert(sizeof(QDDocCopyParams) == 64, "hosts fill this record");

/** Copies the document's file to another path, or saves a copy there when changes are to go along. Whether the document
 *  needs saving does not change. Raises as QDDocSaveWithParams does. */
NIMBREL_API void QDDocCopyToFile(QDDoc doc, const QDDocCopyParams* params);

/** Tells what the bytes of the document's file are spent on, as `*count` pairs of a category's atom and its bytes,
 *  which the caller frees with QUfree. Categories without bytes are left out. Raises when the pages cannot be read. */
NIMBREL_API uint32_t* QDDocAuditSpaceUsage(QDDoc doc, int32_t* count);

NIMBREL_END_C

#endif
