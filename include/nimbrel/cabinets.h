/* Cabinets: dictionaries of typed values keyed by strings. A cabinet is used by one thread at a time.
 *
 * Unless noted, a handle that is not a live cabinet raises QUErrBadParameter. A getter answers its default, or null,
 * when the key is absent or holds another kind. A putter answers true for a new key and false for a replaced value,
 * which it releases; a null key stands for the next of "0", "1", ... A detacher takes the key out and hands its value
 * to the caller. */
#ifndef NIMBREL_CABINETS_H
#define NIMBREL_CABINETS_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** The kinds of value. */
enum {
    QUCabNoKind = -1,
    QUCabBool,
    QUCabInt,
    QUCabAtom,
    QUCabDouble,
    QUCabString,
    QUCabText,
    QUCabBinary,
    QUCabPointer,
    QUCabCabinet,
    QUCabNull,
    QUCabUns
};

/** What QUCabMunge does with each entry of `keys`. */
enum {
    QUCabMungeRemove,          /**< Removes the key. */
    QUCabMungeRemoveUnknown,   /**< Has no effect: every entry has a known kind. */
    QUCabMungeRemoveEqual,     /**< Removes the key when kind and value are the same. */
    QUCabMungeRemoveDifferent, /**< Removes the key when the kind is the same and the value is not. */
    QUCabMungeCopy,            /**< Copies the entry. */
    QUCabMungeCopyPresent,     /**< Copies the entry when the key is present. */
    QUCabMungeCopyAbsent,      /**< Copies the entry when the key is absent. */
    QUCabMungeRemoveNulls      /**< Removes the key when the entry of `keys` is a null. */
};

/** One entry for QUCabFromEntryList. */
typedef struct QUCabEntry {
    const char* key; /**< Null ends the list. */
    int16_t kind;
    int32_t number; /**< A boolean, integer, atom or unsigned value; a binary's length; a text's script. */
    void* pointer;  /**< A string or text, which is copied; binary data or a cabinet, which is taken over. */
    double real;
} QUCabEntry;
static_assert(sizeof(QUCabEntry) == 32, "hosts fill this record");

/** Returns false to end the walk. */
typedef NIMBREL_PROC(QUBool, QUCabEnumProc, QUCab cab, const char* key, int16_t kind, void* clientData);
typedef NIMBREL_PROC(void, QUCabPointerDestroyProc, void* pointer, void* entry);

/** Returns an empty cabinet for QUCabDestroy. */
NIMBREL_API QUCab QUCabNew(void);
/** Returns a cabinet of the listed entries; pointers and unknown kinds are skipped. */
NIMBREL_API QUCab QUCabFromEntryList(const QUCabEntry* list);
/** Returns a deep copy. */
NIMBREL_API QUCab QUCabDup(QUCab cab);
/** Frees a cabinet and its values. Raises QUErrBadParameter for one that another cabinet holds. */
NIMBREL_API void QUCabDestroy(QUCab cab);
/** Releases every value. */
NIMBREL_API void QUCabMakeEmpty(QUCab cab);

/** These two raise only for null, and treat any other dead handle as empty. */
NIMBREL_API uint32_t QUCabNumEntries(QUCab cab);
NIMBREL_API QUBool QUCabKnown(QUCab cab, const char* key);
/** Returns the kind of a key's value, or QUCabNoKind. */
NIMBREL_API int32_t QUCabGetType(QUCab cab, const char* key);
/** Visits the keys of only digits and then the others, each in byte order. False when `procedure` ended the walk. */
NIMBREL_API QUBool QUCabEnum(QUCab cab, QUCabEnumProc procedure, void* clientData);
/** Takes a key out without releasing its value. Never raises. */
NIMBREL_API void QUCabRemove(QUCab cab, const char* key);

/* Scalars */
NIMBREL_API QUBool QUCabGetBool(QUCab cab, const char* key, QUBool fallback);
NIMBREL_API QUBool QUCabPutBool(QUCab cab, const char* key, QUBool value);
NIMBREL_API int32_t QUCabGetInt(QUCab cab, const char* key, int32_t fallback);
NIMBREL_API QUBool QUCabPutInt(QUCab cab, const char* key, int32_t value);
NIMBREL_API uint32_t QUCabGetUns(QUCab cab, const char* key, uint32_t fallback);
NIMBREL_API QUBool QUCabPutUns(QUCab cab, const char* key, uint32_t value);
NIMBREL_API QUAtom QUCabGetAtom(QUCab cab, const char* key, QUAtom fallback);
NIMBREL_API QUBool QUCabPutAtom(QUCab cab, const char* key, QUAtom value);
NIMBREL_API double QUCabGetDouble(QUCab cab, const char* key, double fallback);
NIMBREL_API QUBool QUCabPutDouble(QUCab cab, const char* key, double value);
NIMBREL_API QUBool QUCabPutNull(QUCab cab, const char* key);

/* Strings and binary data. The cabinet takes over the QUmalloc block that is put; a copy goes to QUfree. */
NIMBREL_API const char* QUCabGetString(QUCab cab, const char* key);
NIMBREL_API char* QUCabGetStringCopy(QUCab cab, const char* key);
NIMBREL_API char* QUCabDetachString(QUCab cab, const char* key);
NIMBREL_API QUBool QUCabPutString(QUCab cab, const char* key, char* string);
NIMBREL_API const void* QUCabGetBinary(QUCab cab, const char* key, uint32_t* length);
NIMBREL_API void* QUCabGetBinaryCopy(QUCab cab, const char* key, uint32_t* length);
NIMBREL_API void* QUCabDetachBinary(QUCab cab, const char* key, uint32_t* length);
NIMBREL_API QUBool QUCabPutBinary(QUCab cab, const char* key, void* data, uint32_t length);

/* Texts. A cabinet never destroys one. */
NIMBREL_API QUText QUCabGetText(QUCab cab, const char* key);
NIMBREL_API QUText QUCabDetachText(QUCab cab, const char* key);
NIMBREL_API QUBool QUCabPutText(QUCab cab, const char* key, QUText text);

/* Cabinets inside cabinets, destroyed with their holder. One that is held elsewhere, or that holds `cab`, is refused.
 * One that is replaced becomes free-standing again. */
NIMBREL_API QUCab QUCabGetCab(QUCab cab, const char* key);
NIMBREL_API QUCab QUCabDetachCab(QUCab cab, const char* key);
NIMBREL_API QUBool QUCabPutCab(QUCab cab, const char* key, QUCab inner);

/* Pointers, found only under the `type` they were put with; that string is not copied. `destroy` runs when the last
 * cabinet releases the pointer, unless one gave it up by removing or detaching it, or the library is stopping. */
NIMBREL_API void* QUCabGetPointerRaw(QUCab cab, const char* key, const char* type);
NIMBREL_API void* QUCabDetachPointerRaw(QUCab cab, const char* key, const char* type, void* unused);
NIMBREL_API QUBool QUCabPutPointerRaw(QUCab cab, const char* key, const char* type, void* pointer,
                                      QUCabPointerDestroyProc destroy);
NIMBREL_API const char* QUCabGetPointerType(QUCab cab, const char* key);
NIMBREL_API QUCabPointerDestroyProc QUCabGetPointerDestroyProc(QUCab cab, const char* key);

/** Stores a path, which stays the caller's, in a form that survives writing and reading. */
NIMBREL_API QUBool QUCabPutPathName(QUCab cab, const char* key, QUFileSys fileSys, QUPathName path);
/** Gives the very path that was put, or a new one when the cabinet was read from text. Returns 0, or -1 for none. */
NIMBREL_API int32_t QUCabGetPathNameCopy(QUCab cab, const char* key, QUFileSys* fileSys, QUPathName* path);
/** As QUCabGetPathNameCopy, and takes the key out. */
NIMBREL_API int32_t QUCabDetachPathName(QUCab cab, const char* key, QUFileSys* fileSys, QUPathName* path);

/** Puts a deep copy of every entry of `source`. Does nothing when either is null. */
NIMBREL_API void QUCabCopy(QUCab source, QUCab destination);
/** Compare by value; doubles count as equal within a millionth, and two absent keys are equal. */
NIMBREL_API QUBool QUCabEqual(QUCab first, QUCab second);
NIMBREL_API QUBool QUCabValueEqual(QUCab first, const char* firstKey, QUCab second, const char* secondKey);
/** Changes `cab` by the entries of `keys`. */
NIMBREL_API void QUCabMunge(QUCab cab, QUCab keys, int32_t operation);

/** Writes the text form, a line for each entry but the pointers, with 0 for infinite and undefined numbers. Does
 *  nothing when either is null. */
NIMBREL_API void QUCabWriteToStream(QUCab cab, QUStm stream);
/** Reads the text form to the end of the stream, and returns its last cabinet or null. */
NIMBREL_API QUCab QUCabReadFromStream(QUStm stream);

/** These two have no effect. */
NIMBREL_API void QUCabDestroyEmpties(QUCab cab, QUBool recurse);
NIMBREL_API void QUCabRename(QUCab cab, const char* oldKey, const char* newKey);

NIMBREL_END_C

#endif
