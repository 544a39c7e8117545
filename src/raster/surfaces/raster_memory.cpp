/*
 * Hands out raster memory and keeps released blocks for reuse while at least one RasterRecycling
 * lives. allocateRasterBlock looks for a spare first, and the deleter puts the block back or frees
 * it. One lock guards the eight slots and the count of users; when the last user goes, the slots
 * are emptied.
 */
#include "raster/surfaces/raster_memory.h"

#include <algorithm>
#include <array>
#include <mutex>
#include <utility>

#include "support/call_bounds.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

constexpr size_t smallestKept = size_t{64} << 10;
constexpr size_t largestKept = size_t{32} << 20;

bool isWorthKeeping(size_t size) { return size >= smallestKept && size <= largestKept; }

struct SpareBlock {
    std::unique_ptr<uint8_t[]> bytes;
    size_t size = 0;
};

struct Spares {
    std::mutex lock;
    int users = 0;
    std::array<SpareBlock, 8> blocks;
};

/// A spare block that is not much larger than `size`, or else an empty one.
SpareBlock takeSpare(size_t size) {
    Spares& spares = immortal<Spares>();
    const std::scoped_lock guard(spares.lock);
    // Empty slots have size 0 and sort to the front, below any size asked for here, so `fit` is a
    // real block.
    std::ranges::sort(spares.blocks, {}, &SpareBlock::size);
    const auto fit = std::ranges::lower_bound(spares.blocks, size, {}, &SpareBlock::size);
    if (fit == spares.blocks.end()) {
        spares.blocks = {};  // outgrown: keeping them would only raise the peak
        return {};
    }
    return fit->size <= 2 * size ? std::exchange(*fit, {}) : SpareBlock{};
}

}  // namespace

RasterBlock allocateRasterBlock(size_t size) {
    if (size == 0) return nullptr;
    SpareBlock block = isWorthKeeping(size) ? takeSpare(size) : SpareBlock{};
    // Counts the whole block, as its deleter will: a 3 MiB spare given for 2 MiB counts as 3.
    takeMemory(int64_t(std::max(size, block.size)));
    if (!block.bytes) block = {std::make_unique_for_overwrite<uint8_t[]>(size), size};
    return {block.bytes.release(), {block.size}};
}

void RasterBlockRelease::operator()(uint8_t* bytes) const noexcept {
    returnMemory(int64_t(size));
    // Declared before the guard, so the block displaced by the swap is freed after the lock is
    // released.
    SpareBlock block{std::unique_ptr<uint8_t[]>(bytes), size};
    if (!isWorthKeeping(size)) return;
    Spares& spares = immortal<Spares>();
    const std::scoped_lock guard(spares.lock);
    if (spares.users > 0) std::swap(*std::ranges::min_element(spares.blocks, {}, &SpareBlock::size), block);
}

RasterRecycling::RasterRecycling() {
    Spares& spares = immortal<Spares>();
    const std::scoped_lock guard(spares.lock);
    ++spares.users;
}

RasterRecycling::~RasterRecycling() {
    Spares& spares = immortal<Spares>();
    const std::scoped_lock guard(spares.lock);
    if (--spares.users == 0) spares.blocks = {};
}

}  // namespace nimbrel
