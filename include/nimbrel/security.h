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
    QDPermAll = 0x7FFF,
    QDPermEverything = 0x8000 /**< For QDDocAuthorize alone. */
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
    NIMBREL_PROC(QUBool, authorizeFilter, QabDoc objects, QUAtom filter, QabObj encryptDict, QUBool encrypting,
                 QUBool mayPrompt);
} QDCryptFilterAuthRecord;

/** The procedures of a security handler. Any of them may be null. */
typedef struct QDCryptHandler {
    uint32_t size; /**< sizeof(QDCryptHandler). */
    /** Returns the permissions that `authData` gives, of those wanted. */
    NIMBREL_PROC(uint32_t, authorize, QDDoc doc, void* authData, uint32_t wanted);
    QUProc slot2;
    NIMBREL_PROC(QUBool, getAuthData, QDDoc doc, uint32_t wanted, void** authData);
    /** Reads an Encrypt dictionary; the null object asks for defaults. */
    NIMBREL_PROC(void*, newSecurityData, QDDoc doc, QabObj encryptDict);
    QUProc slot5;
    NIMBREL_PROC(QUBool, updateSecurityData, QDDoc doc, QUAtom* handler, void** securityData);
    NIMBREL_PROC(void, getCryptKey, QDDoc doc, char** key, int32_t* length, int32_t* lengthAgain);
    NIMBREL_PROC(void, fillEncryptDict, QDDoc doc, QabObj encryptDict);
    /** Gives the permissions that the next save will grant. */
    NIMBREL_PROC(void, getSecurityInfo, QDDoc doc, uint32_t* permissions);
    NIMBREL_PROC(void, freeSecurityData, QDDoc doc, void* securityData);
    NIMBREL_PROC(void, freeAuthData, QDDoc doc, void* authData);
    NIMBREL_PROC(void, freeCryptKey, QDDoc doc, char* key);
    NIMBREL_PROC(void, getCryptKeyEx, QDDoc doc, char** key, int32_t* length, int32_t* method);
    /** Answers a permission request. */
    NIMBREL_PROC(int16_t, authorizeEx, QDDoc doc, int32_t object, int32_t operation, void* authData);
    NIMBREL_PROC(QUBool, getAuthDataEx, QDDoc doc, int32_t object, int32_t operation, void** authData);
    NIMBREL_PROC(QUBool, displaySecurityData, QDDoc doc, QUAtom handler);
    QUProc slots17To19[3];
    QDCryptFilterAuthRecord* cryptFilterAuth;
    QUProc slot21;
    NIMBREL_PROC(QUBool, getEncryptMetadata, QDDoc doc);
    QUProc slot23;
} QDCryptHandler;
static_assert(sizeof(QDCryptHandler) == 192 && offsetof(QDCryptHandler, cryptFilterAuth) == 160,
              "hosts fill this record");

/** The cipher of the handler "MicrosoftIRMServices", for one object at a time. The catalog's metadata stay clear. */
typedef struct QDCryptFilterProcs {
    uint32_t size; /**< sizeof(QDCryptFilterProcs); a record of another size has no `passThrough`. */
    /** Starts a string or stream of `length` bytes, and gives the length that it will have. */
    NIMBREL_PROC(QUBool, beginEncrypt, void* clientData, QabDoc objects, uint32_t length, uint32_t* resultLength);
    /** Is called twice for each piece: without `output`, for the room that it needs, and then to fill it. */
    NIMBREL_PROC(QUBool, encrypt, void* clientData, QabDoc objects, QUBool lastPiece, const void* input,
                 uint32_t length, void* output, uint32_t room, uint32_t* resultLength);
    NIMBREL_PROC(QUBool, beginDecrypt, void* clientData, QabDoc objects, uint32_t length, uint32_t* resultLength);
    NIMBREL_PROC(QUBool, decrypt, void* clientData, QabDoc objects, QUBool lastPiece, const void* input,
                 uint32_t length, void* output, uint32_t room, uint32_t* resultLength);
    /** Makes the state for one object. An update asks for the cipher that reads, with false, and then encrypts. */
    NIMBREL_PROC(void*, newClientData, QUBool forSave);
    NIMBREL_PROC(void, freeClientData, void* clientData);
    /** Is asked before a wrapped file is read. False opens the wrapper in place of what it protects. */
    NIMBREL_PROC(QUBool, checkDocument, QDDoc doc);
    /** False lets a piece pass unchanged. `output` and `context` only tell pieces and objects apart. */
    NIMBREL_PROC(QUBool, passThrough, QabDoc objects, uint32_t length, void* output, void* context);
} QDCryptFilterProcs;
static_assert(sizeof(QDCryptFilterProcs) == 72, "hosts fill this record");

/* The registry of handlers. "Standard" is always the first. */

/** Registers a handler under the Filter name of its Encrypt dictionaries and a name to show to users; raises
 *  QUErrCryptHandlerExists when either is taken. The record must live until shut-down. One that is registered under the
 *  PPKLite name of ISO 32000-1, 7.6.4 must come from QUmalloc, as must its `cryptFilterAuth`: shut-down frees them. */
NIMBREL_API void QDRegisterCryptHandler(QDCryptHandler* handler, const char* filterName, const char* userName);

/** As QDRegisterCryptHandler for a handler that brings its own cipher. */
NIMBREL_API void QDRegisterCryptHandlerEx(QDCryptHandler* handler, const char* filterName, const char* userName,
                                          const QDCryptFilterProcs* filterProcs);

/** Returns the number of registered handlers. */
NIMBREL_API int32_t QDCryptMgrGetHandlerCount(void);

/** Returns the index of the handler for a Filter name, or -1. The two public-key names stand in for each other. */
NIMBREL_API int32_t QDCryptMgrGetIndexByPDFName(QUAtom filterName);

/** Returns a handler's Filter name; 0 for an index out of range. */
NIMBREL_API QUAtom QDCryptGetPDFNameByIndex(int32_t index);

/** Returns the name to show for a handler; 0 for an index out of range. */
NIMBREL_API QUAtom QDCryptGetUserNameByIndex(int32_t index);

/* Gaining access */

/** Presents `authData` (for the Standard handler, a password) and returns `wanted` if it gives all those permissions,
 *  or else the low 7 bits of those that it does give. Ask for QDPermOpen in the authorisation procedure of an open, and
 *  for QDPermOwner at any time; QDPermEverything asks for that too. Raises QUErrUndecryptable when the permissions were
 *  tampered with. Some bits are set even for a wrong password, so test `& QDPermOpen`. */
NIMBREL_API uint32_t QDDocAuthorize(QDDoc doc, uint32_t wanted, void* authData);

/** Has the handler ask the user for what gives QDPermOpen or QDPermOwner. False when there was no answer. */
NIMBREL_API QUBool QDDocGetAuthData(QDDoc doc, uint32_t wanted, void** authData);

/** Frees what QDDocGetAuthData gave. */
NIMBREL_API void QDDocAuthDataRelease(QDDoc doc, void* authData);

/** Unlocks the crypt filters of a document that opened without its key, such as one whose attachments alone are
 *  encrypted. The handler may ask the user. Never raises. */
NIMBREL_API QUBool QDDocFilterAuthorize(QDDoc doc);

/* A document's security as it is, and as the next save will write it */

/** Returns the name of the handler in force; 0 for a document that is not encrypted. */
NIMBREL_API QUAtom QDDocGetCryptHandler(QDDoc doc);

/** Returns the name of the handler that the next save uses. */
NIMBREL_API QUAtom QDDocGetNewCryptHandler(QDDoc doc);

/** Chooses the handler for the next save: QUAtomNull for none, 0 for the one in force. Another handler than that one
 *  needs new security data too. Raises QUErrNotPermitted without owner access. */
NIMBREL_API void QDDocSetNewCryptHandler(QDDoc doc, QUAtom handler);

/** Returns the data of the handler in force. It stays the document's. */
NIMBREL_API void* QDDocGetSecurityData(QDDoc doc);

/** Returns the handler's data for the next save. It stays the document's. */
NIMBREL_API void* QDDocGetNewSecurityData(QDDoc doc);

/** Returns new data for the caller to fill in: the defaults of the handler chosen for the next save, or else what the
 *  handler in force reads from the file; null without either. Raises QUErrNoCryptHandler for a handler that is not
 *  registered. */
NIMBREL_API void* QDDocNewSecurityData(QDDoc doc);

/** Hands the document the handler's data for the next save, and frees what it held for that. Raises QUErrBadParameter,
 *  and leaves the data with the caller, when they ask for AES-256 with a password that is needed but not given. */
NIMBREL_API void QDDocSetNewSecurityData(QDDoc doc, void* securityData);

/** Drops the handler and the data that were chosen for the next save. */
NIMBREL_API void QDDocSecurityHandlerRecover(QDDoc doc);

/** Lets the user choose the next save's settings of `handler`, after asking for owner access if that is missing. False
 *  when the user or the handler refused. */
NIMBREL_API QUBool QDDocSaveAsProc(QDDoc doc, QUAtom handler);

/** Has the handler of the next save show its settings to the user. False when it cannot. */
NIMBREL_API QUBool QDDocDisplaySecurityData(QDDoc doc);

/** Gives the permissions that the next save will grant, as the handler in force reports them; 0xFFFC when it reports
 *  none. A handler that was only chosen for the next save is not asked. */
NIMBREL_API void QDDocGetNewSecurityInfo(QDDoc doc, uint32_t* permissions);

/** Returns the value that the document keeps for its handler. Raises QUErrBadParameter for what is not an open
 *  document. */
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
