/* Numbered tables of entry points, served by name and version, through which plug-ins and hosts reach each other. */
#ifndef NIMBREL_FUNCTION_TABLES_H
#define NIMBREL_FUNCTION_TABLES_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** table[s] is the procedure of selector s, counted from 1. Entry 0 belongs to the library. */
typedef QUProc* HFT;
typedef struct HFTServerRec* HFTServer;
/** The dlopen handle of a host's extension. */
typedef void* QUExtension;

/** Returns the server's table for a version, or null when it cannot serve that version. */
typedef NIMBREL_PROC(HFT, HFTServerFillProc, HFTServer server, uint32_t version, void* clientData);
typedef NIMBREL_PROC(void, HFTServerDestroyProc, HFTServer server, void* clientData);
/** Returns false to end the walk. */
typedef NIMBREL_PROC(QUBool, QUExtensionEnumProc, QUExtension extension, void* clientData);

/** The number of entries and the version of a table that is to be made. */
typedef struct HFTDescriptor {
    uint32_t size;
    uint32_t selectorCount;
    uint32_t version;
} HFTDescriptor;
static_assert(sizeof(HFTDescriptor) == 12, "hosts fill this record");

/** Returns the "Core" table, or null while the library is stopped, and stores its version. */
NIMBREL_API HFT GetCoreHFT(uint32_t* version);

/** Asks the newest server of that name for its table. Null when there is none or it cannot serve the version. */
NIMBREL_API HFT QUGetHFTByNameAndVersion(QUAtom name, uint32_t version);

/** Registers a server until HFTServerDestroy or shut-down. `destroy` may be null. */
NIMBREL_API HFTServer HFTServerNew(const char* name, HFTServerFillProc fill, HFTServerDestroyProc destroy,
                                   void* clientData);

/** Calls the server's destroy procedure, whose job it is to destroy the table, and frees the server. */
NIMBREL_API void HFTServerDestroy(HFTServer server);

/** Returns a table of null entries, which becomes the server's current one. */
NIMBREL_API HFT HFTNew(HFTServer server, uint32_t selectorCount);

/** As HFTNew, and sets the server's version. */
NIMBREL_API HFT HFTNewEx(HFTServer server, const HFTDescriptor* descriptor);

/** Frees a valid table. */
NIMBREL_API void HFTDestroy(HFT table);

/** Tells whether this is a table whose server is still registered. */
NIMBREL_API QUBool HFTIsValid(HFT table);

/** Returns the version of a valid table's server, or 0. */
NIMBREL_API uint32_t HFTGetVersion(HFT table);

/** Puts a procedure into a slot. Raises QUErrUnreplaceableSelector for a selector that the table does not have. */
NIMBREL_API void HFTReplaceEntry(HFT table, int32_t selector, QUProc entry);

/** As HFTReplaceEntry, so that only `extension` can undo it. */
NIMBREL_API void HFTReplaceEntryEx(HFT table, int32_t selector, QUProc entry, QUExtension extension);

/** Puts back what `entry` replaced. Never raises. */
NIMBREL_API void HFTUnreplaceEntry(HFT table, int32_t selector, QUProc entry, QUExtension extension);

/** Returns what `entry` replaced, or null. */
NIMBREL_API QUProc HFTGetReplacedEntry(HFT table, int32_t selector, QUProc entry);

/** For "Product", the product's name in a buffer that the next such call overwrites; for "CanEdit", 1; else null. */
NIMBREL_API void* QUGetConfiguration(QUAtom selector);

/* The host's extensions, as its viewer table lists them. Without that table these answer 0. */

/** Calls `procedure` for each loaded extension. Returns 0. */
NIMBREL_API int32_t QUEnumExtensions(QUExtensionEnumProc procedure, void* clientData);

/** Returns the length of an extension's file name, and copies the name if the buffer holds it whole. */
NIMBREL_API int32_t QUExtensionGetFileName(QUExtension extension, char* buffer, int32_t size);

/** Returns the name that an extension is registered under. */
NIMBREL_API QUAtom QUExtensionGetRegisteredName(QUExtension extension);

NIMBREL_END_C

#endif
