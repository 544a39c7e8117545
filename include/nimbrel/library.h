/* Starting and stopping the library. */
#ifndef NIMBREL_LIBRARY_H
#define NIMBREL_LIBRARY_H

#include <nimbrel/types.h>

#define NIMBREL_VERSION "0.1.0"

NIMBREL_BEGIN_C

/** Returns the library's version: the major number times 65536, plus the minor one. */
NIMBREL_API uint32_t PDFGetVersion(void);

/** Starts the library from its resource folder (share/nimbrel). Starts are counted, and only the first does the work.
 *  Returns 0, or a negative number that names the step that failed: -2 means that the folder is not usable, and -8 that
 *  the Liberation fonts, to which its "fonts" folder links, are not installed. */
NIMBREL_API int32_t CoreLibInit(const char* resourceFolder);

/** As CoreLibInit, with the folder for temporary files; null stands for the system's. */
NIMBREL_API int32_t CoreLibInitV2(const char* resourceFolder, const char* temporaryFolder);

/** Undoes one start. The last stop closes the documents still open and frees everything. Returns 0.
 *  The listeners and the destroy procedures of hosts that it calls may still use the whole library. */
NIMBREL_API int32_t CoreLibFin(void);

/** The flags of CoreLibFinEx. */
enum {
    /** Unregister the action handlers even if this is not the last stop. */
    CoreLibFinUnregisterHandlers = 0x10000
};

/** As CoreLibFin, with flags. */
NIMBREL_API int32_t CoreLibFinEx(uint32_t flags);

NIMBREL_END_C

#endif
