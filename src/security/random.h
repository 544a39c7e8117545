#pragma once

#include "platform/system.h"
#include "support/error.h"

namespace nimbrel {

/// For keys, salts and initial values. Fails rather than give bytes that could be guessed.
inline void randomize(std::span<uint8_t> bytes) { require(fillRandom(bytes), error::Internal); }

}  // namespace nimbrel
