/* Security handlers, and what they allow the user of a document. */
#ifndef NIMBREL_SECURITY_H
#define NIMBREL_SECURITY_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** Bits of a permission word. Those from QDPermPrint on are the bits of ISO 32000-1, table 22. */
enum {
    QDPermOpen = 0x1,
    QDPermOwner = 0x2,
    QDPermPrint = 0x4,
    QDPermEdit = 0x8,
    QDPermCopy = 0x10,
    QDPermEditNotes = 0x20,
    QDPermSaveAs = 0x40,
    QDPermFillAndSign = 0x100,
    QDPermAccessible = 0x200,
    QDPermAssemble = 0x400,
    QDPermPrintHigh = 0x800,
    QDPermAll = 0x7FFF
};

/** What a permission request is about. */
enum {
    QDPermObjDoc = 1,
    QDPermObjPage,
    QDPermObjLink,
    QDPermObjBookmark,
    QDPermObjThumbnail,
    QDPermObjAnnot,
    QDPermObjForm,
    QDPermObjSignature,
    QDPermObjEmbeddedFile
};

/** What a permission request wants to do. */
enum {
    QDPermOpAll = 1,
    QDPermOpCreate,
    QDPermOpDelete,
    QDPermOpModify,
    QDPermOpCopy,
    QDPermOpAccessible,
    QDPermOpSelect,
    QDPermOpOpen,
    QDPermOpSecure,
    QDPermOpPrintHigh,
    QDPermOpPrintLow,
    QDPermOpFillIn,
    QDPermOpRotate,
    QDPermOpCrop,
    QDPermOpSummarize,
    QDPermOpInsert,
    QDPermOpReplace,
    QDPermOpReorder,
    QDPermOpFullSave,
    QDPermOpImport,
    QDPermOpExport,
    QDPermOpAny
};

/** The answers to a permission request. */
enum { QDPermDenied = -1, QDPermGranted = 0, QDPermBadObject = 1, QDPermBadOperation = 2, QDPermNotApplicable = 3 };

/** How a handler grants access to a named crypt filter. */
typedef struct QDCryptFilterAuthRecord {
    uint32_t size; /**< sizeof(QDCryptFilterAuthRecord). */
    QUBool (*authorizeFilter)(QabDoc objects, QUAtom filter, QabObj encryptDict, QUBool encrypting, QUBool mayPrompt);
} QDCryptFilterAuthRecord;

/** The procedures of a security handler. Any of them may be null. */
typedef struct QDCryptHandler {
    uint32_t size; /**< sizeof(QDCryptHandler). */
    /** Returns the permissions that `authData` gives, of those wanted. */
    uint32_t (*authorize)(QDDoc doc, void* authData, uint32_t wanted);
    QUProc slot2;
    QUBool (*getAuthData)(QDDoc doc, uint32_t wanted, void** authData);
    /** Reads an Encrypt dictionary; the null object asks for defaults. */
    void* (*newSecurityData)(QDDoc doc, QabObj encryptDict);
    QUProc slot5;
    QUBool (*updateSecurityData)(QDDoc doc, QUAtom* handler, void** securityData);
    void (*getCryptKey)(QDDoc doc, char** key, int32_t* length, int32_t* lengthAgain);
    void (*fillEncryptDict)(QDDoc doc, QabObj encryptDict);
    /** Gives the permissions that the next save will grant. */
    void (*getSecurityInfo)(QDDoc doc, uint32_t* permissions);
    void (*freeSecurityData)(QDDoc doc, void* securityData);
    void (*freeAuthData)(QDDoc doc, void* authData);
    void (*freeCryptKey)(QDDoc doc, char* key);
    void (*getCryptKeyEx)(QDDoc doc, char** key, int32_t* length, int32_t* method);
    /** Answers a permission request. */
    int16_t (*authorizeEx)(QDDoc doc, int32_t object, int32_t operation, void* authData);
    QUBool (*getAuthDataEx)(QDDoc doc, int32_t object, int32_t operation, void** authData);
    QUBool (*displaySecurityData)(QDDoc doc, QUAtom handler);
    QUProc slots17To19[3];
    QDCryptFilterAuthRecord* cryptFilterAuth;
    QUProc slot21;
    QUBool (*getEncryptMetadata)(QDDoc doc);
    QUProc slot23;
} QDCryptHandler;
static_assert(sizeof(QDCryptHandler) == 192 && offsetof(QDCryptHandler, cryptFilterAuth) == 160,
              "hosts fill this record");

/* A document's security as it is, and as the next save will write it */

/** Returns the name of the handler in force; 0 for a document that is not encrypted. */
NIMBREL_API QUAtom QDDocGetCryptHandler(QDDoc doc);

/** Returns the name of the handler that the next save uses. */
NIMBREL_API QUAtom QDDocGetNewCryptHandler(QDDoc doc);

/** Chooses the handler for the next save. Raises 0x40030028 without owner access. */
NIMBREL_API void QDDocSetNewCryptHandler(QDDoc doc, QUAtom handler);

/** Returns the data of the handler in force. It stays the document's. */
NIMBREL_API void* QDDocGetSecurityData(QDDoc doc);

/** Returns the handler's data for the next save. It stays the document's. */
NIMBREL_API void* QDDocGetNewSecurityData(QDDoc doc);

/** Hands the document the handler's data for the next save, and frees what it held for that. */
NIMBREL_API void QDDocSetNewSecurityData(QDDoc doc, void* securityData);

/** Gives the permissions that the handler reports for the next save; 0xFFFC when it reports none. */
NIMBREL_API void QDDocGetNewSecurityInfo(QDDoc doc, uint32_t* permissions);

/** Returns the value that the document keeps for its handler. Raises 0x40000003 for what is not an open document. */
NIMBREL_API void* QDDocGetCryptHandlerClientData(QDDoc doc);

/** Whether embedded files have a crypt filter of their own. If so, `unlocked` (which may be null) tells whether the key
 *  is known. */
NIMBREL_API QUBool QDDocContainEncryptFileAttachments(QDDoc doc, QUBool* unlocked);

/* Permissions */

/** Returns the low 7 bits of the permission word. */
NIMBREL_API uint32_t QDDocGetPermissions(QDDoc doc);

/** Returns the whole permission word. */
NIMBREL_API uint32_t QDDocGetPermissionsEx(QDDoc doc);

/** Asks whether the handler and the document's signatures allow an operation (QDPermOp) on a kind of object
 *  (QDPermObj). `authData` goes to the handler. */
NIMBREL_API int16_t QDDocPermRequest(QDDoc doc, int32_t object, int32_t operation, void* authData);

NIMBREL_END_C

#endif
