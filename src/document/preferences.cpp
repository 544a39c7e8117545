/*
 * Keeps the process-wide preferences and serves them by number. Integers sit in one array; the
 * colour replacement is a struct outside it, so reading its number gives 0 and
 * colorReplacementPreference returns it instead.
 */
#include "document/preferences.h"

#include <array>

#include "geometry/public_types.h"

namespace nimbrel {
namespace {

/// By number; there is no preference 0.
constinit std::array<int32_t, QDPrefColorReplacement> scalars = [] {
    std::array<int32_t, QDPrefColorReplacement> defaults{};
    for (const int number : {QDPrefAntialiasText, QDPrefUnused, QDPrefSmoothImages, QDPrefAutoOCStates})
        defaults[number] = 1;
    defaults[QDPrefDrawLevel] = 6;
    return defaults;
}();

/// Red ink on blue paper.
constinit QDColorReplacement colorReplacement = {.paper = {0, 0, QUFixedOne}, .ink = {QUFixedOne, 0, 0}, .flags = 0};

}  // namespace

const QDColorReplacement& colorReplacementPreference() { return colorReplacement; }

}  // namespace nimbrel

using namespace nimbrel;

int64_t QDGetPreference(uint16_t number) { return number < scalars.size() ? scalars[number] : 0; }

void QDSetPreference(uint16_t number, int64_t value) {
    // For this number the value is the address of a struct, which is copied; 0 changes nothing. Of
    // other values, except the draw level, the low 16 bits are kept, so 65537 is stored as 1.
    if (number == QDPrefColorReplacement && value != 0)
        colorReplacement = *reinterpret_cast<const QDColorReplacement*>(value);
    else if (number > 0 && number < scalars.size())
        scalars[number] = number == QDPrefDrawLevel ? int32_t(value) : uint16_t(value);
}

QUBool QDPrefGetColorCal(void*) { return false; }

QUBool QDPrefSetColorCal(const void*) { return false; }
