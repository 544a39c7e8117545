// Memory for C libraries that answer alike when they find damage and when memory runs out. The lack is remembered for
// the end of the call, so nothing that was made meanwhile is taken for whole, or kept.
#pragma once

#include <cstdlib>

#include "support/call_bounds.h"
#include "support/error_codes.h"

namespace nimbrel {

inline void* reallocForLibrary(void* block, size_t size) noexcept {
    void* const grown = std::realloc(block, size);
    if (!grown && size != 0) rememberLoss(error::OutOfMemory);
    return grown;
}

inline void* mallocForLibrary(size_t size) noexcept { return reallocForLibrary(nullptr, size); }

}  // namespace nimbrel
