// How the program wants the C heap to behave, which is a host's business and not the library's.
#include <malloc.h>
#include <sys/mman.h>

#include <cstdlib>
#include <memory>

#include "host.h"

namespace {

constexpr int megabyte = 1 << 20;
constexpr size_t hugePage = 2 * megabyte;
/// Larger blocks get mappings of their own, which go back to the system when they are freed.
constexpr int largestHeapBlock = 32 * megabyte;
/// So much of the heap is laid out in advance. It takes no memory until it is used.
constexpr int heapRoom = 128 * megabyte;

}  // namespace

void prepareHeap() {
    // What one page frees the next needs again.
    mallopt(M_MMAP_THRESHOLD, largestHeapBlock);
    mallopt(M_TRIM_THRESHOLD, 2 * heapRoom);

    // A block that does not fit makes the heap grow by the padding.
    if (!mallopt(M_TOP_PAD, heapRoom)) return;
    const Owned<void*, std::free> block(std::malloc(megabyte));
    mallopt(M_TOP_PAD, megabyte);
    if (!block) return;

    // A small job stays within that first megabyte, on small pages.
    void* start = static_cast<char*>(block.get()) + megabyte;
    size_t size = heapRoom;
    if (std::align(hugePage, hugePage, start, size)) madvise(start, size / hugePage * hugePage, MADV_HUGEPAGE);
}
