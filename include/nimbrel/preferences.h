/* Process-wide preferences. Set them before other threads use the library. */
#ifndef NIMBREL_PREFERENCES_H
#define NIMBREL_PREFERENCES_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** Each holds 16 bits unless it says otherwise; the default stands in brackets. */
enum {
    QDPrefAntialiasText = 1,     /**< [1] */
    QDPrefDrawLevel = 2,         /**< [6] 32 bits, signed; has no effect. */
    QDPrefDrawOption = 3,        /**< [0] Has no effect. */
    QDPrefUnused = 4,            /**< [1] Stored and never read. */
    QDPrefSmoothImages = 5,      /**< [1] */
    QDPrefAntialias = 6,         /**< [0] Line art. */
    QDPrefExactAntialias = 7,    /**< [0] */
    QDPrefSmoothDrawing = 8,     /**< [0] */
    QDPrefAutoOCStates = 9,      /**< [1] Applies the automatic states of optional content. */
    QDPrefMergeText = 10,        /**< [0] Joins adjacent text when content is parsed for editing. */
    QDPrefReplaceColors = 11,    /**< [0] Draws with the colours of QDPrefColorReplacement. */
    QDPrefColorReplacement = 12, /**< Set from the address of a QDColorReplacement; it cannot be read. */

    /** [1] Multiplies the bounds on the work and the memory that a file may ask for; 0 lifts them. A call that meets
     *  one raises QUErrTooComplex or QUErrOutOfMemory. */
    QDPrefBoundFactor = 0x100,
    /** [0] Lets the streams of a document take their data from other files in its folder. */
    QDPrefExternalStreams = 0x101,
};

/** The bits of QDColorReplacement.flags: replace only what is nearly white or black; replace in paths too. */
enum { QDReplaceByThreshold = 0x1, QDReplacePathColors = 0x2 };

/** The colours that stand in for white and black. */
typedef struct QDColorReplacement {
    QUFixed paper[3]; /**< Red, green and blue. */
    QUFixed ink[3];
    uint32_t flags;
} QDColorReplacement;
static_assert(sizeof(QDColorReplacement) == 28, "hosts fill this record");

/** Returns the preference; 0 for 12 and any number that is not listed above. */
NIMBREL_API int64_t QDGetPreference(uint16_t number);

/** Sets the preference, cut to its width. A number that is not listed above changes nothing. */
NIMBREL_API void QDSetPreference(uint16_t number, int64_t value);

/** Returns false and stores nothing. */
NIMBREL_API QUBool QDPrefGetColorCal(void* calibration);

/** Returns false and stores nothing. */
NIMBREL_API QUBool QDPrefSetColorCal(const void* calibration);

NIMBREL_END_C

#endif
