// Memory that counts against the running call for as long as it is held, for whatever a file can make grow at will.
#pragma once

#include <cstddef>
#include <memory>
#include <vector>

#include "support/call_bounds.h"

namespace nimbrel {

template <class T>
struct CountingAllocator {
    using value_type = T;

    CountingAllocator() = default;
    template <class Other>
    constexpr CountingAllocator(const CountingAllocator<Other>&) noexcept {}

    T* allocate(size_t count) {
        takeMemory(int64_t(count * sizeof(T)));
        try {
            return std::allocator<T>().allocate(count);
        } catch (...) {
            returnMemory(int64_t(count * sizeof(T)));
            throw;
        }
    }
    void deallocate(T* items, size_t count) noexcept {
        std::allocator<T>().deallocate(items, count);
        returnMemory(int64_t(count * sizeof(T)));
    }

    bool operator==(const CountingAllocator&) const = default;
};

template <class T>
using CountedVector = std::vector<T, CountingAllocator<T>>;

}  // namespace nimbrel
