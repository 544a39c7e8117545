/* Files, path names and file systems. A null file system stands for the default one everywhere.
 * A path is understood only by the file system that made it; a file is used by one thread at a time. */
#ifndef NIMBREL_FILES_H
#define NIMBREL_FILES_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** A file system's own handle of an open file. */
typedef void* QUMDFile;
/** A folder listing in progress. */
typedef struct QUFolderIteratorRec* QUFolderIterator;

/** Bits of an open mode. */
enum {
    QUFileModeRead = 1,
    QUFileModeWrite = 2,
    QUFileModeCreate = 4 /**< Creates the file, or empties it when it exists. */
};

/** A moment in universal time. */
typedef struct QUFileDate {
    int16_t year;
    int16_t month; /**< 1 to 12. */
    int16_t day;
    int16_t hour;
    int16_t minute;
    int16_t second;
    int16_t millisecond;
    int16_t dayOfWeek; /**< 0 is Sunday. */
    int16_t utcOffset; /**< Always 0. */
} QUFileDate;

/** What a file system knows of a file or folder. The caller sets `size`. */
typedef struct QUFileSysItemProps {
    uint32_t size;
    QUBool present;
    QUBool folder;
    QUBool hidden;
    QUBool readOnly;
    QUBool creationDateValid;
    QUFileDate creationDate;
    QUBool modificationDateValid;
    QUFileDate modificationDate;
    uint32_t sizeLow; /**< The two halves of a file's length; unchanged for a folder. */
    uint32_t sizeHigh;
    int32_t folderMarker; /**< -1 for a folder; unchanged for a file. */
    uint32_t reserved[2];
} QUFileSysItemProps;
static_assert(sizeof(QUFileSysItemProps) == 72, "hosts fill this record");

/** A path in the form that the operating system takes. */
typedef struct QUPlatformPathRec {
    QUAtom kind;
    QUPathName path;
} QUPlatformPathRec, *QUPlatformPath;

/** The procedures of a file system. Any of them may be null, and the numbered slots are never called.
 *  Strings that they return are freed with QUfree. A handle stays in use when `close` fails. */
typedef struct QUFileSysRec {
    uint32_t size; /**< sizeof(QUFileSysRec). */
    NIMBREL_PROC(QUErrorCode, open, QUPathName path, uint16_t mode, QUMDFile* handle);
    NIMBREL_PROC(QUErrorCode, close, QUMDFile handle);
    NIMBREL_PROC(QUErrorCode, flush, QUMDFile handle);
    NIMBREL_PROC(QUErrorCode, setPos, QUMDFile handle, uint32_t position);
    NIMBREL_PROC(QUErrorCode, getPos, QUMDFile handle, uint32_t* position);
    NIMBREL_PROC(QUErrorCode, setEOF, QUMDFile handle, uint32_t length);
    NIMBREL_PROC(QUErrorCode, getEOF, QUMDFile handle, uint32_t* length);
    /** Returns the bytes read, of which 0 means the end of the file; a failure is a negative count or a code in
     *  `*error`. Reading and writing may do less than was asked for, and are then called again for the rest. */
    NIMBREL_PROC(int32_t, read, void* buffer, int32_t itemSize, int32_t itemCount, QUMDFile handle, QUErrorCode* error);
    NIMBREL_PROC(int32_t, write, const void* buffer, int32_t itemSize, int32_t itemCount, QUMDFile handle,
                 QUErrorCode* error);
    NIMBREL_PROC(QUErrorCode, remove, QUPathName path);
    /** With a handle, the file is closed, moved and reopened for reading at its old position. */
    NIMBREL_PROC(QUErrorCode, rename, QUMDFile* handle, QUPathName oldPath, QUPathName newPath);
    NIMBREL_PROC(QUBool, isSameFile, QUMDFile reserved, QUPathName first, QUPathName second);
    NIMBREL_PROC(QUErrorCode, getName, QUPathName path, char* buffer, int32_t size);
    NIMBREL_PROC(QUPathName, getTempPathName, QUPathName sibling);
    NIMBREL_PROC(QUPathName, copyPath, QUPathName path);                   /**< Saving a document needs these two. */
    NIMBREL_PROC(char*, diPathFromPath, QUPathName path, QUPathName base); /**< Differs for any two files. */
    NIMBREL_PROC(QUPathName, pathFromDIPath, const char* diPath, QUPathName base);
    NIMBREL_PROC(void, releasePath, QUPathName path);
    NIMBREL_PROC(QUAtom, getFileSysName, void);
    NIMBREL_PROC(uint32_t, getStorageFreeSpace, QUPathName path);
    QUProc slot21;
    NIMBREL_PROC(QUBool, isNotDiskFile, QUMDFile handle);
    QUProc slots23To28[6];
    NIMBREL_PROC(QUPathName, createPathName, QUAtom kind, const void* data, QUPathName base);
    QUProc slots30To31[2];
    NIMBREL_PROC(QUErrorCode, getItemProps, QUPathName path, QUFileSysItemProps* props);
    NIMBREL_PROC(QUFolderIterator, firstFolderItem, QUPathName folder, QUFileSysItemProps* props, QUPathName* item);
    NIMBREL_PROC(QUBool, nextFolderItem, QUFolderIterator iterator, QUFileSysItemProps* props, QUPathName* item);
    NIMBREL_PROC(void, destroyFolderIterator, QUFolderIterator iterator);
    QUProc slot36;
    NIMBREL_PROC(char*, urlFromPath, QUPathName path);
    NIMBREL_PROC(QUPathName, acquireParent, QUPathName path);
    QUProc slots39To40[2];
    NIMBREL_PROC(char*, displayStringFromPath, QUPathName path);
    QUProc slots42To49[8];
    NIMBREL_PROC(QUErrorCode, acquirePlatformPath, QUPathName path, QUAtom kind, QUPlatformPath* platformPath);
    NIMBREL_PROC(void, releasePlatformPath, QUPlatformPath platformPath);
    QUProc slot52;
    NIMBREL_PROC(QUErrorCode, displayQUTextFromPath, QUPathName path, QUText text);
    QUProc slots54To55[2];
    NIMBREL_PROC(QUErrorCode, diPathFromPathAsQUText, QUPathName path, QUPathName base, QUText text);
    NIMBREL_PROC(QUPathName, pathFromDIPathQUText, QUText diPath, QUPathName base);
    QUProc slots58To64[7];
} QUFileSysRec;
static_assert(sizeof(QUFileSysRec) == 520, "a size field and 64 slots");
static_assert(offsetof(QUFileSysRec, acquirePlatformPath) == 50 * sizeof(QUProc), "slots keep their numbers");

/* The registry of file systems */

/** Returns the file system of local files, whose name is "DOS" and whose paths are UTF-8. */
NIMBREL_API QUFileSys QUGetDefaultFileSys(void);

/** Registers a record that the caller keeps alive. False when 256 are registered already. */
NIMBREL_API QUBool QUFileRegisterFileSys(void* reserved, QUFileSys fileSys);

/** Withdraws one registration of `fileSys`. False when it has none. */
NIMBREL_API QUBool QUFileUnregisterFileSys(void* reserved, QUFileSys fileSys);

/** Returns the first registered file system of that name, or null. */
NIMBREL_API QUFileSys QUFileGetFileSysByName(QUAtom name);

/* Open files. Where a function raises, a null file or a missing procedure raises QUErrNotImplemented. */

/** Opens `path` and returns 0 or an error code. The default file system refuses to write to a file
 *  that is already open (QUErrFileInUse). */
NIMBREL_API QUErrorCode QUFileSysOpenFile(QUFileSys fileSys, QUPathName path, uint16_t mode, QUFile* file);

/** Closes and frees `file`, and returns the file system's answer. */
NIMBREL_API QUErrorCode QUFileClose(QUFile file);

/** Reopens `file` in another mode, at position 0. After a failure it keeps its old mode. If it could not be opened at
 *  all any more, every use tries that again, and raises QUErrFileIO where it fails. */
NIMBREL_API QUErrorCode QUFileReopen(QUFile file, uint16_t mode);

/** Returns the bytes read: fewer than `count` at the end of the file. Raises QUErrFileIO, or
 *  QUErrFileTimeout for a remote file. */
NIMBREL_API int32_t QUFileRead(QUFile file, void* buffer, int32_t count);

/** Returns the bytes written. Raises the file system's code when it reports a failure. */
NIMBREL_API int32_t QUFileWrite(QUFile file, const void* buffer, int32_t count);

/** Moves to `position`. Raises QUErrFileIO. */
NIMBREL_API void QUFileSetPos(QUFile file, uint32_t position);

/** Returns the position. Raises QUErrFileIO. */
NIMBREL_API uint32_t QUFileGetPos(QUFile file);

/** Sets the length of a file; does nothing to one opened only for reading. Raises QUErrFileIO. */
NIMBREL_API void QUFileSetEOF(QUFile file, uint32_t length);

/** Returns the length. Raises QUErrFileIO, also when the length does not fit 32 bits. */
NIMBREL_API uint32_t QUFileGetEOF(QUFile file);

/** Forces written data to storage. Raises the file system's code. */
NIMBREL_API void QUFileFlush(QUFile file);

/** Returns the file system that `file` is open on; null for a null file. */
NIMBREL_API QUFileSys QUFileGetFileSys(QUFile file);

/** Returns a copy of the file's path for QUFileSysReleasePath, or null. */
NIMBREL_API QUPathName QUFileAcquirePathName(QUFile file);

/** Returns the file's URL for QUfree, or null. */
NIMBREL_API char* QUFileGetURL(QUFile file);

/** Gives the handle and file system behind `file`. False when it is not among the 1024 listed files. */
NIMBREL_API QUBool QUFileGetMDFile(QUFile file, QUMDFile* handle, QUFileSys* fileSys);

/** Finds the listed file that has `handle` on `fileSys`. */
NIMBREL_API QUBool QUFileFromMDFile(QUMDFile handle, QUFileSys fileSys, QUFile* file);

/** Sets flag 1, the only one, as in `bits` when `mask` holds it, and returns the former flags. With
 *  both 0 it only returns them; with any other mask it returns 0. */
NIMBREL_API uint32_t QUFileSetMode(QUFile file, uint32_t bits, uint32_t mask);

/** Does nothing. */
NIMBREL_API void QUFilePushData(QUFile file, const void* data, int32_t offset, int32_t length);

/* Paths. A returned path goes back through QUFileSysReleasePath and a returned string through QUfree.
 * Where the file system lacks the procedure the result is null, false, 0 or the code QUErrNotImplemented. */

/** Makes a path from `data` of the given kind: "Cstring" (a platform path; a relative one is resolved
 *  against the current directory), "DIPath" (a device-independent string), or "DIPathWithASText" and
 *  "DIPathWithQUText" (a QUText). The default file system raises QUErrBadParameter for any other kind. */
NIMBREL_API QUPathName QUFileSysCreatePathName(QUFileSys fileSys, QUAtom kind, const void* data, QUPathName base);

/** Makes a path of the default file system from a platform path. Free it with QUFileSysReleasePath. */
NIMBREL_API QUPathName QUPathFromPlatformPath(const char* platformPath);

/** Returns a copy of `path`. */
NIMBREL_API QUPathName QUFileSysCopyPath(QUFileSys fileSys, QUPathName path);

/** Frees a path that `fileSys` made. */
NIMBREL_API void QUFileSysReleasePath(QUFileSys fileSys, QUPathName path);

/** Returns the device-independent form of `path`, relative to the folder of `base` when that is given. */
NIMBREL_API char* QUFileSysDIPathFromPath(QUFileSys fileSys, QUPathName path, QUPathName base);

/** As QUFileSysDIPathFromPath, into `text`. Returns 0 or QUErrFileGeneral. */
NIMBREL_API QUErrorCode QUFileSysDIPathFromPathEx(QUFileSys fileSys, QUPathName path, QUPathName base, QUText text);

/** Returns the path of the existing file that `diPath` names, seen from the folder of `base`, or null. */
NIMBREL_API QUPathName QUFileSysPathFromDIPath(QUFileSys fileSys, const char* diPath, QUPathName base);

/** Writes the last component of `path` into `buffer`, cut to fit. */
NIMBREL_API QUErrorCode QUFileSysGetNameFromPath(QUFileSys fileSys, QUPathName path, char* buffer, int32_t size);

/** Sets `text` to the last component of `path`. */
NIMBREL_API QUErrorCode QUFileSysGetNameFromPathAsQUText(QUFileSys fileSys, QUPathName path, QUText text);

/** Returns `path` as a user would write it; null for an empty path. */
NIMBREL_API char* QUFileSysDisplayStringFromPath(QUFileSys fileSys, QUPathName path);

/** Sets `text` to `path` as a user would write it. */
NIMBREL_API QUErrorCode QUFileSysDisplayQUTextFromPath(QUFileSys fileSys, QUPathName path, QUText text);

/** Creates an empty file beside `sibling`, or in the temporary folder, and returns its path. The caller
 *  removes the file. Raises QUErrFileGeneral. */
NIMBREL_API QUPathName QUFileSysGetTempPathName(QUFileSys fileSys, QUPathName sibling);

/** Deletes a file. Returns 0 when the file system cannot delete at all. */
NIMBREL_API QUErrorCode QUFileSysRemoveFile(QUFileSys fileSys, QUPathName path);

/** Fills `props`. A missing item gives `present` 0 and QUErrInternal. */
NIMBREL_API QUErrorCode QUFileSysGetItemProps(QUFileSys fileSys, QUPathName path, QUFileSysItemProps* props);

/** Starts listing `folder` and delivers its first item; `props` and `item` may be null. Returns null for
 *  an empty folder and raises when the folder cannot be read. */
NIMBREL_API QUFolderIterator QUFileSysFirstFolderItem(QUFileSys fileSys, QUPathName folder, QUFileSysItemProps* props,
                                                      QUPathName* item);

/** Delivers the next item of a listing; false at its end. */
NIMBREL_API QUBool QUFileSysNextFolderItem(QUFileSys fileSys, QUFolderIterator iterator, QUFileSysItemProps* props,
                                           QUPathName* item);

/** Ends a listing. */
NIMBREL_API void QUFileSysDestroyFolderIterator(QUFileSys fileSys, QUFolderIterator iterator);

/** Returns the free bytes of the volume that holds `path`, at most 0xFFFFFFFF; 0 on failure. */
NIMBREL_API uint32_t QUFileSysGetStorageFreeSpace(QUFileSys fileSys, QUPathName path);

/** Returns the folder that holds `path`. */
NIMBREL_API QUPathName QUFileSysAcquireParent(QUFileSys fileSys, QUPathName path);

/** Makes a platform path for QUFileSysReleasePlatformPath. */
NIMBREL_API QUErrorCode QUFileSysAcquirePlatformPath(QUFileSys fileSys, QUPathName path, QUAtom kind,
                                                     QUPlatformPath* platformPath);

/** Frees a platform path. */
NIMBREL_API void QUFileSysReleasePlatformPath(QUFileSys fileSys, QUPlatformPath platformPath);

/** Always returns null: paths are not carried between file systems. */
NIMBREL_API QUPathName QUFileSysAcquireFileSysPath(QUFileSys from, QUPathName path, QUFileSys to);

/** Always returns null; use QUFileSysDisplayStringFromPath. */
NIMBREL_API const char* QUPlatformPathGetCstringPtr(QUPlatformPath platformPath);

NIMBREL_END_C

#endif
