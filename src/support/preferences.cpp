/*
 * Holds the library-wide preference values and serves the calls that read and set them. Small
 * numeric preferences live in one table that both calls search by number. The colour replacement
 * lives apart as a struct: it is set through a pointer and read through
 * colorReplacementPreference. The colour calibration calls refuse.
 */
#include "support/preferences.h"

#include <nimbrel/geometry.h>

#include <algorithm>
#include <array>

namespace nimbrel {
namespace {

struct Scalar {
    uint16_t number;
    int32_t value;
};

constinit std::array scalars = std::to_array<Scalar>({{QDPrefAntialiasText, 1},
                                                      {QDPrefDrawLevel, 6},
                                                      {QDPrefDrawOption, 0},
                                                      {QDPrefUnused, 1},
                                                      {QDPrefSmoothImages, 1},
                                                      {QDPrefAntialias, 0},
                                                      {QDPrefExactAntialias, 0},
                                                      {QDPrefSmoothDrawing, 0},
                                                      {QDPrefAutoOCStates, 1},
                                                      {QDPrefMergeText, 0},
                                                      {QDPrefReplaceColors, 0},
                                                      {QDPrefBoundFactor, 1},
                                                      {QDPrefExternalStreams, 0}});

Scalar* findScalar(uint16_t number) {
    const auto found = std::ranges::find(scalars, number, &Scalar::number);
    return found == scalars.end() ? nullptr : found;
}

/// Red ink on blue paper.
constinit QDColorReplacement colorReplacement = {.paper = {0, 0, QUFixedOne}, .ink = {QUFixedOne, 0, 0}, .flags = 0};

}  // namespace

const QDColorReplacement& colorReplacementPreference() { return colorReplacement; }

}  // namespace nimbrel

using namespace nimbrel;

// An unlisted number reads as 0, just like a listed preference that holds 0.
int64_t QDGetPreference(uint16_t number) {
    const Scalar* preference = findScalar(number);
    return preference ? preference->value : 0;
}

// For the colour replacement, `value` is the address of a struct, which is copied; 0 copies
// nothing. The draw level keeps 32 bits, so -1 stays -1, while the other values are cut to 16
// bits: 65537 is stored as 1 and -1 as 65535.
void QDSetPreference(uint16_t number, int64_t value) {
    if (number == QDPrefColorReplacement && value != 0)
        colorReplacement = *reinterpret_cast<const QDColorReplacement*>(value);
    else if (Scalar* preference = findScalar(number))
        preference->value = number == QDPrefDrawLevel ? int32_t(value) : uint16_t(value);
}

QUBool QDPrefGetColorCal(void*) { return false; }

QUBool QDPrefSetColorCal(const void*) { return false; }
