/* The error codes that the other headers name. A call may raise others too; QUGetErrorString has a message for each. */
#ifndef NIMBREL_ERROR_CODES_H
#define NIMBREL_ERROR_CODES_H

/** Values of QUErrorCode. */
enum {
    /* General */
    QUErrInternal = 0x40000001,
    QUErrOutOfMemory = 0x40000002, /**< Memory ran out, or a file asks for more than QDPrefBoundFactor allows. */
    QUErrBadParameter = 0x40000003,
    QUErrTooComplex = 0x40000004, /**< A file asks for more work than QDPrefBoundFactor allows. */
    QUErrReleaseUnlocked = 0x40000005,
    QUErrNotImplemented = 0x40000009,

    /* Object layer */
    QUErrSyntaxError = 0x40010003,
    QUErrNeedsRepair = 0x40010004,
    QUErrTempFileOpen = 0x40010006,
    QUErrDocTableFull = 0x4001000B,
    QUErrExpectedArray = 0x4001000F,
    QUErrExpectedName = 0x40010012,
    QUErrInvalidObject = 0x40010017,
    QUErrEncryptionUnsupported = 0x20010023,

    /* Document */
    QUErrBadRoot = 0x40030003,
    QUErrBadAnnotation = 0x40030009,
    QUErrCannotOpenForWriting = 0x4003000D,
    QUErrCannotWrite = 0x4003000E,
    QUErrAlreadyOpen = 0x40030013,
    QUErrFileDamaged = 0x4003001D,
    QUErrPagesInUse = 0x40030024,
    QUErrNeedsPassword = 0x40030027,
    QUErrNotPermitted = 0x40030028,
    QUErrNoCryptHandler = 0x40030029,
    QUErrBadThread = 0x4003002A,
    QUErrBadBead = 0x4003002B,
    QUErrBadAction = 0x4003002E,
    QUErrFontNotFound = 0x40030032,
    QUErrBadBookmark = 0x40030037,
    QUErrBadFileSpec = 0x40030038,
    QUErrAfterSave = 0x40030039,
    QUErrNoPages = 0x4003003E,
    QUErrSaveCancelled = 0x40030041,
    QUErrNoHostEncoding = 0x40030044,

    /* Document model */
    QUErrCryptHandlerExists = 0x40050002,

    /* Files */
    QUErrFileGeneral = 0x400A0001,
    QUErrFileIO = 0x400A0006,
    QUErrFileInUse = 0x400A000E,
    QUErrFileNotFound = 0x400A0011,
    QUErrFileOpenFailed = 0x400A0012,
    QUErrUserStop = 0x400A0014,
    QUErrFileTimeout = 0x400A0015,

    /* Plug-ins */
    QUErrUnreplaceableSelector = 0x400B0006,

    /* Logical structure */
    QUErrStructFieldMissing = 0x40110000,
    QUErrBadStructure = 0x40110001,
    QUErrStructWrongEntryType = 0x40110002,
    QUErrStructWrongParameter = 0x40110003,
    QUErrStructDuplicateName = 0x40110004,

    /* Metadata */
    QUErrNotXmp = 0x40120000,

    /* Object streams and decryption */
    QUErrUndecryptable = 0x40140002
};

#endif
