// Memory that the work budget bounds, where nothing else pays for it.
#pragma once

#include <algorithm>
#include <cstddef>

#include "support/work_budget.h"

namespace nimbrel {

/// Pays for memory while it is held, for what a page may take and give back again and again.
class LentMemory {
public:
    explicit LentMemory(size_t bytes);
    ~LentMemory();
    LentMemory(const LentMemory&) = delete;
    LentMemory& operator=(const LentMemory&) = delete;

private:
    int64_t price_;
};

/// Call it before `count` items are added to a vector or a string that content can make as long as it likes. What such
/// a list takes beyond an ordinary size is paid for once.
template <class List>
void payForGrowth(const List& list, size_t count = 1) {
    constexpr size_t ordinaryBytes = size_t(1) << 20;
    constexpr size_t itemBytes = sizeof(typename List::value_type);
    const size_t size = list.size() + count;
    if (size <= list.capacity() || size * itemBytes <= ordinaryBytes) [[likely]]
        return;
    spendWork(int64_t(std::max(count, list.capacity()) * itemBytes) * cost::heldByte);
}

}  // namespace nimbrel
