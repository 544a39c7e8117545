#include "content/display_list/arena.h"

namespace nimbrel {

void Arena::addBlock(size_t atLeast) {
    // Hundreds of pages stay in the cache, each with the unused end of its last block.
    constexpr size_t smallestBlock = 1000, largestBlock = 8 * 1024;
    const size_t capacity = std::max(std::clamp(2 * capacity_, smallestBlock, largestBlock), atLeast);
    block_ = blocks_.emplace_back(std::make_unique_for_overwrite<std::byte[]>(capacity)).get();
    capacity_ = capacity;
    size_ += capacity;
}

void Arena::clear() {
    if (!blocks_.empty()) blocks_.erase(blocks_.begin(), blocks_.end() - 1);
    used_ = 0;
    size_ = capacity_;
}

}  // namespace nimbrel
