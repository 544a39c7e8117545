/* The scalar types and opaque handles that all families of the interface share. */
#ifndef NIMBREL_TYPES_H
#define NIMBREL_TYPES_H

#include <assert.h>
#include <stddef.h>
#include <stdint.h>
#include <uchar.h>

#define NIMBREL_API __attribute__((visibility("default")))

#ifdef __cplusplus
#define NIMBREL_BEGIN_C extern "C" {
#define NIMBREL_END_C }
#else
#define NIMBREL_BEGIN_C
#define NIMBREL_END_C
#endif

/* A pointer to a procedure of the host's that the library calls. The library has a definition of its own. */
#ifndef NIMBREL_PROC
#define NIMBREL_PROC(Result, name, ...) Result (*name)(__VA_ARGS__)
#endif

/** False is 0; any other value is true. */
typedef uint16_t QUBool;

/** Severity in bits 28-31, error system in bits 16-23, index in bits 0-15. 0 is no error. */
typedef uint32_t QUErrorCode;

/** The number of an interned name. */
typedef uint32_t QUAtom;
#define QUAtomNull ((QUAtom)0xFFFFFFFFu)

/** A signed number with 16 integer and 16 fraction bits. */
typedef int32_t QUFixed;

/** Any procedure, as tables and notifications hold it. It is cast back to its real type to be called. */
typedef void (*QUProc)(void);

/** A PDF object. It is a plain value: copy it freely and never free it. All zeros is the null object. */
typedef struct QabObj {
    uint64_t bits;
} QabObj;

typedef struct QUTextRec* QUText;           /**< A text object; see <nimbrel/text.h>. */
typedef struct QUCabRec* QUCab;             /**< A cabinet; see <nimbrel/cabinets.h>. */
typedef struct QUStmRec* QUStm;             /**< A stream; see <nimbrel/streams.h>. */
typedef struct QUFileRec* QUFile;           /**< An open file; see <nimbrel/files.h>. */
typedef struct QUFileSysRec* QUFileSys;     /**< A file system; null is the default one. */
typedef struct QUPathNameRec* QUPathName;   /**< A path, which only its own file system understands. */
typedef struct QabDocRec* QabDoc;           /**< A document as a set of objects; see <nimbrel/objects.h>. */
typedef struct QDDocRec* QDDoc;             /**< A document with pages; see <nimbrel/document.h>. */
typedef struct QDPageRec* QDPage;           /**< An acquired page; see <nimbrel/pages.h>. */
typedef struct QDOCContextRec* QDOCContext; /**< Which layers are on; see <nimbrel/optional_content.h>. */

#endif
