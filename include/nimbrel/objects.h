/** PDF objects and the object-level documents that hold them.
 *
 *  A direct number, boolean or name lives in its handle; any other object belongs to a document and dies
 *  with it. Compare handles with QabObjEqual: one object can have more than one bit pattern.
 *
 *  A function that is given an object of the wrong kind raises that kind's "Expected ..." error; a stale handle counts
 *  as the null object. Faults of syntax in a file are passed over. A stream is accepted wherever a dictionary is and
 *  stands for its attribute dictionary. Calls on one document are serialised; different documents run in parallel. */
#ifndef NIMBREL_OBJECTS_H
#define NIMBREL_OBJECTS_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** The kind of an object: one of the constants below. */
typedef uint32_t QabKind;
enum { QabNull, QabInteger, QabReal, QabBoolean, QabName, QabString, QabDict, QabArray, QabStream };

/** What an opened stream object delivers. Any other value counts as QabOpenDecoded. */
typedef uint16_t QabOpenMode;
enum {
    QabOpenRaw = 0,         /**< the stored bytes */
    QabOpenDecrypted = 1,   /**< decrypted, but still encoded */
    QabOpenDecoded = 2,     /**< decrypted and decoded through all filters */
    QabOpenInternalRaw = 3, /**< the next three ignore an external file named by F */
    QabOpenInternalDecrypted = 4,
    QabOpenInternalDecoded = 5,
    QabOpenCryptFilterOnly = 100 /**< decrypted, also through a leading Crypt filter; F is ignored */
};

/** Visits a member of an object, or an object of a document. Returning false ends the walk. */
typedef NIMBREL_PROC(QUBool, QabObjEnumProc, QabObj object, QabObj value, void* clientData);

/* Handles */

/** Returns the kind of `object`, loading it if need be; QabNull if it is stale or cannot be read. */
NIMBREL_API QabKind QabObjGetType(QabObj object);
/** Tells whether `object` has an object number of its own. */
NIMBREL_API QUBool QabObjIsIndirect(QabObj object);
/** Returns the object number of an indirect object. */
NIMBREL_API uint32_t QabObjGetID(QabObj object);
/** Returns the generation of a live indirect object; raises for any other. */
NIMBREL_API uint16_t QabObjGetGeneration(QabObj object);
/** Returns the document of `object`; raises for a direct scalar and after the document has closed. */
NIMBREL_API QabDoc QabObjGetDoc(QabObj object);
/** Tells whether two handles name the same object or the same direct scalar. Contents are not compared. */
NIMBREL_API QUBool QabObjEqual(QabObj a, QabObj b);
/** Orders two handles: -1, 0 or 1, and 0 exactly when QabObjEqual holds. */
NIMBREL_API int32_t QabObjCmp(QabObj a, QabObj b);
/** Hashes the bits of a handle. Two handles of one indirect object may hash differently. */
NIMBREL_API uint32_t QabObjHash(QabObj object);
/** Makes an indirect object count as unchanged, so that an incremental save leaves it out. */
NIMBREL_API void QabObjClearUpdateFlag(QabObj object);
/** Calls `proc` with each key and non-null value of a dictionary, each element of an array, or the
 *  dictionary of a stream. Returns false if `proc` did. */
NIMBREL_API QUBool QabObjEnum(QabObj object, QabObjEnumProc proc, void* clientData);
/** Destroys an object, which makes its handles stale. Its direct members live on without a container. */
NIMBREL_API void QabObjDestroy(QabObj object);

/* Making objects. An indirect object takes the next object number of `doc` and makes it dirty; direct
   numbers, booleans and names need no document. */

/** Returns the null object. */
NIMBREL_API QabObj QabNewNull(void);
/** Makes an integer. */
NIMBREL_API QabObj QabNewInteger(QabDoc doc, QUBool indirect, int32_t value);
/** Makes a real. */
NIMBREL_API QabObj QabNewFloat(QabDoc doc, QUBool indirect, float value);
/** Makes a real from a 16.16 value. */
NIMBREL_API QabObj QabNewFixed(QabDoc doc, QUBool indirect, QUFixed value);
/** Makes a boolean. */
NIMBREL_API QabObj QabNewBoolean(QabDoc doc, QUBool indirect, QUBool value);
/** Makes a name. */
NIMBREL_API QabObj QabNewName(QabDoc doc, QUBool indirect, QUAtom name);
/** Makes a name from its text. */
NIMBREL_API QabObj QabNewNameFromString(QabDoc doc, QUBool indirect, const char* name);
/** Makes a string from a copy of `bytes`; raises for a negative length or a closed document. */
NIMBREL_API QabObj QabNewString(QabDoc doc, QUBool indirect, const char* bytes, int32_t length);
/** Makes an empty array; null if `doc` is not open. */
NIMBREL_API QabObj QabNewArray(QabDoc doc, QUBool indirect, int32_t sizeHint);
/** Makes an empty dictionary; null if `doc` is not open. */
NIMBREL_API QabObj QabNewDict(QabDoc doc, QUBool indirect, int32_t sizeHint);
/** Makes a stream, which must be indirect, from what is left of `source`; the caller still owns that.
 *  `dict` (direct, or null) becomes the stream's dictionary and gets its Length. With `encode`, the bytes pass through
 *  the encoders of the dictionary's Filter with `parms`; only Flate stops after `length` bytes (-1: all). `start` is
 *  ignored. */
NIMBREL_API QabObj QabNewStream(QabDoc doc, QUBool indirect, QUStm source, int32_t start, QUBool encode, QabObj dict,
                                QabObj parms, int32_t length);
/** Makes an image XObject of JBIG2 data. Null unless `filter` is JBIG2Decode and `encoded` is set. */
NIMBREL_API QabObj QabNewImageStream(QabDoc doc, QUBool reserved, const char* data, int32_t length, QUAtom filter,
                                     QUBool encoded);

/* Scalars */

/** Returns a number as an integer; a real that is not whole has 0.5 added and is cut toward zero. */
NIMBREL_API int32_t QabIntegerValue(QabObj number);
/** As QabIntegerValue, but 0 for any other kind. */
NIMBREL_API int32_t QabNumberToInt(QabObj object);
/** Returns a number as a float; 0 for any other kind. */
NIMBREL_API float QabFloatValue(QabObj object);
/** Returns a number as 16.16. Integers are clamped; a real beyond the range raises. */
NIMBREL_API QUFixed QabFixedValue(QabObj number);
/** Returns a number as 16.16, clamped; 0 for any other kind. */
NIMBREL_API QUFixed QabNumberToFixed(QabObj object);
/** Returns the value of a boolean. */
NIMBREL_API QUBool QabBooleanValue(QabObj boolean);
/** Tells whether `object` is the boolean true or an integer other than 0. */
NIMBREL_API QUBool QabObjIsTrueValue(QabObj object);
/** Returns the atom of a name. */
NIMBREL_API QUAtom QabNameValue(QabObj name);
/** Returns the atom of a name; 0 for any other kind. */
NIMBREL_API QUAtom QabNameValueOrZero(QabObj object);
/** Returns the text of a name in a block that the caller frees with QUfree. */
NIMBREL_API char* QabCopyNameStringValue(QabObj name, int32_t* length);

/* Strings */

/** Returns the bytes of a string, followed by a zero. They stay the document's and live as long as the string. */
NIMBREL_API const char* QabStringValue(QabObj string, int32_t* length);
/** Copies up to `size` bytes and returns `buffer` (null if there is no room). `length`, which is required,
 *  gets the string's full length. */
NIMBREL_API char* QabStringValueSafe(QabObj string, char* buffer, int32_t size, int32_t* length);
/** Returns the bytes and two zeros in a block that the caller frees with QUfree. */
NIMBREL_API char* QabCopyStringValue(QabObj string, int32_t* length);
/** Tells whether the string is written in hexadecimal form. */
NIMBREL_API QUBool QabStringGetHexFlag(QabObj string);
/** Chooses hexadecimal or literal form for writing, and returns `hex`. */
NIMBREL_API QUBool QabStringSetHexFlag(QabObj string, QUBool hex);

/* Arrays and dictionaries. A direct string, array or dictionary can be in one container only: storing it
   a second time raises, as does storing an object of another document. Store a copy instead. */

/** Returns the number of elements. */
NIMBREL_API int32_t QabArrayLength(QabObj array);
/** Returns an element; null for an index out of range. */
NIMBREL_API QabObj QabArrayGet(QabObj array, int32_t index);
/** Sets an element, filling any gap with nulls; raises for a negative index. */
NIMBREL_API void QabArrayPut(QabObj array, int32_t index, QabObj item);
/** Inserts before `index`; an index beyond either end means that end. */
NIMBREL_API void QabArrayInsert(QabObj array, int32_t index, QabObj item);
/** Removes an element; an index out of range is ignored. */
NIMBREL_API void QabArrayRemoveNth(QabObj array, int32_t index);
/** Removes the first element that is equal to `item`. */
NIMBREL_API void QabArrayRemove(QabObj array, QabObj item);
/** Tells whether an element is equal to `item`. */
NIMBREL_API QUBool QabArrayContains(QabObj array, QabObj item);

/** Returns the value of `key`; null if it is absent. */
NIMBREL_API QabObj QabDictGet(QabObj dict, QUAtom key);
/** Returns the value of `key` if it is known, else that of `otherKey`. */
NIMBREL_API QabObj QabDictGetEither(QabObj dict, QUAtom key, QUAtom otherKey);
/** Tells whether `key` has a value other than null. */
NIMBREL_API QUBool QabDictKnown(QabObj dict, QUAtom key);
/** Sets the value of `key`; a null value removes the key. */
NIMBREL_API void QabDictPut(QabObj dict, QUAtom key, QabObj value);
/** Removes `key` if it is there. */
NIMBREL_API void QabDictRemove(QabObj dict, QUAtom key);
/** Removes every key. */
NIMBREL_API void QabDictClear(QabObj dict);
/** Returns the number of pairs. */
NIMBREL_API int32_t QabDictLength(QabObj dict);
/** Returns the key, a name, of a pair in the order of insertion; null for an index out of range. */
NIMBREL_API QabObj QabDictGetKeyObj(QabObj dict, int32_t index);
/** Returns the value of a pair; null for an index out of range. */
NIMBREL_API QabObj QabDictGetValueObj(QabObj dict, int32_t index);

/** QabDictGet with the key as a name object. */
NIMBREL_API QabObj QabDictGetKey(QabObj dict, QabObj key);
/** QabDictKnown with the key as a name object. */
NIMBREL_API QUBool QabDictKnownKey(QabObj dict, QabObj key);
/** QabDictPut with the key as a name object. */
NIMBREL_API void QabDictPutKey(QabObj dict, QabObj key, QabObj value);
/** QabDictRemove with the key as a name object. */
NIMBREL_API void QabDictRemoveKey(QabObj dict, QabObj key);
/** QabDictGet with the key as text. */
NIMBREL_API QabObj QabDictGetKeyString(QabObj dict, const char* key);
/** QabDictKnown with the key as text. */
NIMBREL_API QUBool QabDictKnownKeyString(QabObj dict, const char* key);
/** QabDictPut with the key as text. */
NIMBREL_API void QabDictPutKeyString(QabObj dict, const char* key, QabObj value);
/** QabDictRemove with the key as text. */
NIMBREL_API void QabDictRemoveKeyString(QabObj dict, const char* key);

/** Reads the dictionary's Metadata stream into a new text, which the caller destroys. Returns false if
 *  there is none or it cannot be read. */
NIMBREL_API QUBool QabDictGetXAPMetadata(QabObj dict, QUText* metadata);

/* Streams */

/** Returns the attribute dictionary. */
NIMBREL_API QabObj QabStreamDict(QabObj stream);
/** Returns the Length entry; raises if that is not an integer. */
NIMBREL_API int32_t QabStreamLength(QabObj stream);
/** Returns the position of the stored data in the file that holds them. */
NIMBREL_API uint32_t QabStreamPos(QabObj stream);
/** Opens the data for reading; close the result with QUStmClose before the document closes. */
NIMBREL_API QUStm QabStreamOpenStm(QabObj stream, QabOpenMode mode);
/** As QabStreamOpenStm. `scale` (may be null) asks for a JPEG image reduced by 1, 2, 4 or 8, and gets
 *  the factor that is applied. */
NIMBREL_API QUStm QabStreamOpenEx(QabObj stream, QabOpenMode mode, int32_t* scale);
/** Replaces the data by what is left of `source`. With `encode`, up to `length` bytes (-1: all) are
 *  encoded with `filter`, which becomes the stream's Filter (null keeps it; LZW becomes Flate).
 *  DecodeParms is never touched. A failure leaves the stream as it was. */
NIMBREL_API void QabStreamReplaceData(QabObj stream, QUStm source, int32_t reserved, QabObj filter, QabObj parms,
                                      QUBool encode, int32_t length);

/* Copying and comparing */

/** Copies an object into `destination`. With `deep`, the indirect objects that it refers to are copied
 *  too, each once; without, references are kept within a document and become null across documents. */
NIMBREL_API QabObj QabObjCopy(QabObj source, QabDoc destination, QUBool deep);
/** A deep copy into another document that reuses the copies which earlier calls made there. */
NIMBREL_API QabObj QabObjCopyEx1(QabObj source, QabDoc destination);
/** Forgets the copies that QabObjCopyEx1 has made of the document's objects. */
NIMBREL_API void QabObjClearCopyTbl(QabDoc doc);
/** Returns 1 if two strings differ, else 0. */
NIMBREL_API uint32_t QabStringHasChanged(QabObj a, QabObj b);
/** Tells whether the decoded data of a stream differ between two revisions of a file. */
NIMBREL_API QUBool QabStreamDataHasChanged(QabObj a, QabObj b);
/** Lists the numbers of the objects of `base`, an earlier revision, that `doc` has replaced or dropped.
 *  The caller frees the list with QUfree; it is null when there are none. */
NIMBREL_API uint32_t* QabDocGetModifiedObj(QabDoc doc, QabDoc base, int32_t* count);
/** Tells whether a cross-reference table behind a signature's `byteRange` swaps in an object that was
 *  hidden inside the signed bytes. `signedDoc` is the signed revision of `doc`. */
NIMBREL_API QUBool QabDocCheckHideAndReplace(QabObj byteRange, QabDoc signedDoc, QabDoc doc);

/* Documents */

/** How to open a file. */
typedef struct QabDocOpenParams {
    uint32_t size;          /**< sizeof(QabDocOpenParams) */
    uint32_t repairAllowed; /**< 1 lets a damaged file be rebuilt by scanning it */
    QUFileSys fileSys;      /**< null for the default file system */
    QUPathName path;
    const char* header; /**< the text that opens the file; null for "%PDF-" */
} QabDocOpenParams;

/** How QabDocSaveToFile writes. */
typedef struct QabDocSaveParams {
    uint32_t size;        /**< sizeof(QabDocSaveParams) */
    const char* header;   /**< the first line, completed by the version if it ends in "-"; null for "%PDF-1.7" */
    const char* cryptKey; /**< the file key that goes with the document's Encrypt dictionary, or null */
    int32_t cryptKeyLength;
} QabDocSaveParams;

/** One revision of a file. The pointers are valid during the call that receives them. */
typedef struct QabRevision {
    uint32_t size;      /**< sizeof(QabRevision) */
    uint32_t endOffset; /**< just behind the revision's end-of-file marker */
    const char* label;  /**< null if the revision has none */
    int32_t labelLength;
    const char* modDate; /**< the Info dictionary's ModDate in that revision; null if it set none */
    void* clientData;
} QabRevision;

/** These end the walk by returning false. */
typedef NIMBREL_PROC(QUBool, QabDocEnumEOFsProc, QabDoc doc, uint32_t offset, void* clientData);
typedef NIMBREL_PROC(QUBool, QabDocEnumRevisionProc, QabDoc doc, const QabRevision* revision);

/** Makes QabDocCreate add an Info dictionary. */
enum { QabDocCreateInfo = 1 };

/** Opens a file, reading only its cross-reference data. Raises if it is not PDF or is beyond repair. */
NIMBREL_API QabDoc QabDocOpenWithParams(const QabDocOpenParams* params);
/** Makes a document whose only object is an empty catalog, and an empty Info dictionary if asked. */
NIMBREL_API QabDoc QabDocCreate(uint32_t flags);
/** Closes a document without saving it. Null is ignored. */
NIMBREL_API void QabDocClose(QabDoc doc);
/** Writes every object to `file`, or over the document's own file if that is null, and goes on reading
 *  from what it wrote: the caller keeps `file` open. Only the objects of a QDDoc stay on its own file.
 *  Unless the parameters give a key, a document that was opened with its password is written in the
 *  clear. */
NIMBREL_API void QabDocSaveToFile(QabDoc doc, QUFile file, uint32_t reserved, const QabDocSaveParams* params);
/** Does nothing; it is kept for hosts that link against it. */
NIMBREL_API void QabDocSaveWithParams(QabDoc doc, QUFile file, uint32_t flags, const QabDocSaveParams* params);

/** Returns the catalog. */
NIMBREL_API QabObj QabDocGetRoot(QabDoc doc);
/** Returns the Info dictionary. A document opened through QDDocOpen gets one if it has none. */
NIMBREL_API QabObj QabDocGetInfoDict(QabDoc doc);
/** Returns the trailer's Encrypt dictionary, or null. */
NIMBREL_API QabObj QabDocGetEncryptDict(QabDoc doc);
/** Copies the second and the first part of the file identifier into blocks that the caller frees with
 *  QUfree. Returns false, with all outputs zero, if there is none. */
NIMBREL_API QUBool QabDocGetID(QabDoc doc, char** instanceId, char** permanentId, int32_t* instanceLength,
                               int32_t* permanentLength);
/** Returns the object with that number; null if the number is not in use. */
NIMBREL_API QabObj QabDocGetObjByID(QabDoc doc, uint32_t number);
/** Tells whether the document has unsaved changes. */
NIMBREL_API QUBool QabDocGetDirty(QabDoc doc);
/** Marks the document as changed or unchanged. */
NIMBREL_API void QabDocSetDirty(QabDoc doc, QUBool dirty);
/** Calls `proc` with every indirect object in number order. Returns false if `proc` did. */
NIMBREL_API QUBool QabDocEnumIndirect(QabDoc doc, QabObjEnumProc proc, void* clientData);
/** Calls `proc` with the end offset of each revision, newest first. Returns false if `proc` did. */
NIMBREL_API QUBool QabDocEnumEOFs(QabDoc doc, QabDocEnumEOFsProc proc, void* clientData);
/** Calls `proc` with each revision, newest first. Returns false if `proc` did or there is no Info. */
NIMBREL_API QUBool QabDocEnumRevision(QabDoc doc, QabDocEnumRevisionProc proc, void* clientData);
/** Tells whether an unchanged indirect object starts between one of the pairs of file offsets in
 *  `bounds`. `count` is the number of values; an odd one raises. */
NIMBREL_API QUBool QabDocObjIsWithinRange(QabObj object, const int32_t* bounds, int32_t count);

/* RC4 for hosts */

/** Deciphers `length` bytes with RC4. `destination` may be `source`. */
NIMBREL_API void QabDecryptData(const void* source, int32_t length, void* destination, const char* key,
                                int32_t keyLength);
/** Enciphers `length` bytes with RC4. `destination` may be `source`. */
NIMBREL_API void QabEncryptData(const void* source, int32_t length, void* destination, const char* key,
                                int32_t keyLength);
/** Returns the version of the cipher interface. */
NIMBREL_API int32_t QabCryptGetVersion(void);
/** Returns the longest key, in bytes, that a version of the cipher interface deciphers with. */
NIMBREL_API int32_t QabDecryptGetMaxKeyBytes(int32_t version);
/** Returns the longest key, in bytes, that a version of the cipher interface enciphers with. */
NIMBREL_API int32_t QabEncryptGetMaxKeyBytes(int32_t version);

NIMBREL_END_C

#endif
