#include "document/preferences.h"

#include <array>

namespace nimbrel {
namespace {

/// By number; there is no preference 0.
constinit std::array<int32_t, QDPrefColorReplacement> scalars = {0, 1, 6, 0, 1, 1, 0, 0, 0, 1, 0, 0};
constinit QDColorReplacement colorReplacement = {.paper = {0, 0, 0x10000}, .ink = {0x10000, 0, 0}, .flags = 0};

}  // namespace

const QDColorReplacement& colorReplacementPreference() { return colorReplacement; }

}  // namespace nimbrel

using namespace nimbrel;

int64_t QDGetPreference(uint16_t number) { return number < scalars.size() ? scalars[number] : 0; }

void QDSetPreference(uint16_t number, int64_t value) {
    if (number == QDPrefColorReplacement && value != 0)
        colorReplacement = *reinterpret_cast<const QDColorReplacement*>(value);
    else if (number > 0 && number < scalars.size())
        scalars[number] = number == QDPrefDrawLevel ? int32_t(value) : uint16_t(value);
}

QUBool QDPrefGetColorCal(void*) { return false; }

QUBool QDPrefSetColorCal(const void*) { return false; }
