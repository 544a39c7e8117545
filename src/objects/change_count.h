// Lets upper layers keep what they have worked out from objects for as long as no object changes.
#pragma once

#include <nimbrel/types.h>

#include <atomic>
#include <cstdint>

namespace nimbrel {

/// Rises with every change of an indirect object, or of anything within one, in any document.
inline constinit std::atomic<uint64_t> objectChangeCount = 0;

/// As objectChangeCount, for the objects of one document.
uint64_t changeCountOf(QabDoc doc);

}  // namespace nimbrel
