// Memory for C libraries that answer alike when they find damage and when memory runs out. The lack is remembered for
// the end of the call, so nothing that was made meanwhile is taken for whole, or kept. It counts as the call's.
#pragma once

#include <malloc.h>

#include <algorithm>
#include <cstdlib>

#include "support/call_bounds.h"
#include "support/error_codes.h"

namespace nimbrel {

/// What a library gets in place of a block that had `bytesBefore`.
inline void* countedForLibrary(void* block, int64_t bytesBefore = 0) noexcept {
    if (block)
        countMemory(int64_t(malloc_usable_size(block)) - bytesBefore);
    else
        rememberLoss(error::OutOfMemory);
    return block;
}

inline void* mallocForLibrary(size_t size) noexcept {
    return countedForLibrary(std::malloc(std::max<size_t>(size, 1)));
}

inline void* reallocForLibrary(void* block, size_t size) noexcept {
    const auto bytesBefore = int64_t(malloc_usable_size(block));
    return countedForLibrary(std::realloc(block, std::max<size_t>(size, 1)), bytesBefore);
}

inline void freeForLibrary(void* block) noexcept {
    returnMemory(int64_t(malloc_usable_size(block)));
    std::free(block);
}

}  // namespace nimbrel
