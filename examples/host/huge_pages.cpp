#include "huge_pages.h"

#include <malloc.h>
#include <sys/mman.h>

#include <cstdlib>
#include <cstring>
#include <memory>
#include <new>

#include "host.h"

namespace {

constexpr int megabyte = 1 << 20;
constexpr size_t hugePage = 2 * megabyte;
/// Larger blocks get mappings of their own, which go back to the system when they are freed.
constexpr int largestHeapBlock = 32 * megabyte;
/// So much of the heap is laid out in advance. It takes no memory until it is used.
constexpr int heapRoom = 128 * megabyte;

/// Returns the whole huge pages of a range, which must hold at least one.
std::span<uint8_t> putOnHugePages(void* start, size_t size) {
    std::align(hugePage, hugePage, start, size);
    size -= size % hugePage;
    madvise(start, size, MADV_HUGEPAGE);
    return {static_cast<uint8_t*>(start), size};
}

}  // namespace

void prepareHeap() {
    // What one page frees the next needs again.
    mallopt(M_MMAP_THRESHOLD, largestHeapBlock);
    mallopt(M_TRIM_THRESHOLD, 2 * heapRoom);

    // A block that does not fit makes the heap grow by the padding.
    if (!mallopt(M_TOP_PAD, heapRoom)) return;
    const Owned<void*, std::free> block(std::malloc(megabyte));
    mallopt(M_TOP_PAD, megabyte);

    // A small job stays within that first megabyte, on small pages.
    if (block) putOnHugePages(static_cast<uint8_t*>(block.get()) + megabyte, heapRoom);
}

void PixelMemory::assign(size_t size, uint8_t value) {
    if (size > room_.size()) {
        unmap();
        // Each end may lose up to a huge page to alignment.
        const size_t length = size + 2 * hugePage;
        void* start = mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
        if (start == MAP_FAILED) throw std::bad_alloc();
        mapping_ = {static_cast<uint8_t*>(start), length};
        room_ = putOnHugePages(start, length);
    }
    size_ = size;
    std::memset(data(), value, size);
}

void PixelMemory::unmap() {
    if (!mapping_.empty()) munmap(mapping_.data(), mapping_.size());
    mapping_ = room_ = {};
}
