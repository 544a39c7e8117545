#include "content/display_list/arena.h"

#include "support/counted_memory.h"

namespace nimbrel {

void Arena::BlockRelease::operator()(std::byte* bytes) const noexcept {
    CountingAllocator<std::byte>().deallocate(bytes, size);
}

void Arena::addBlock(size_t atLeast) {
    // Hundreds of pages stay in the cache, each with the unused end of its last block.
    constexpr size_t smallestBlock = 1000, largestBlock = 8 * 1024;
    size_t capacity = std::clamp(2 * capacity_, smallestBlock, largestBlock);
    // What stands beside an image fits in as well, so that the next such image can take its place.
    if (capacity < atLeast) capacity += atLeast;
    Block block(CountingAllocator<std::byte>().allocate(capacity), {capacity});
    block_ = blocks_.emplace_back(std::move(block)).get();
    capacity_ = capacity;
    size_ += capacity;
}

void Arena::clear() {
    if (!blocks_.empty()) blocks_.erase(blocks_.begin(), blocks_.end() - 1);
    used_ = 0;
    size_ = capacity_;
}

}  // namespace nimbrel
