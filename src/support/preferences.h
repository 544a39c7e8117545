// The preference that hosts can only set. The others are read with QDGetPreference.
#pragma once

#include <nimbrel/preferences.h>

namespace nimbrel {

const QDColorReplacement& colorReplacementPreference();

}  // namespace nimbrel
