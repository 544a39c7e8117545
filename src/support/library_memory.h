// Memory for C libraries that answer alike when they find damage and when memory runs out. The lack is remembered for
// the end of the call, so nothing that was made meanwhile is taken for whole, or kept. It counts as the call's.
#pragma once

#include <malloc.h>

#include <algorithm>
#include <cstdlib>

#include "support/call_bounds.h"
#include "support/error_codes.h"

namespace nimbrel {

inline void* reallocForLibrary(void* block, size_t size) noexcept {
    const auto before = int64_t(malloc_usable_size(block));
    void* const grown = std::realloc(block, std::max<size_t>(size, 1));
    if (grown)
        countMemory(int64_t(malloc_usable_size(grown)) - before);
    else
        rememberLoss(error::OutOfMemory);
    return grown;
}

inline void* mallocForLibrary(size_t size) noexcept { return reallocForLibrary(nullptr, size); }

inline void freeForLibrary(void* block) noexcept {
    returnMemory(int64_t(malloc_usable_size(block)));
    std::free(block);
}

}  // namespace nimbrel
