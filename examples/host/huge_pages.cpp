#include "huge_pages.h"

#include <malloc.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cstdint>
#include <cstdlib>
#include <memory>

namespace {

constexpr int megabyte = 1 << 20;
constexpr size_t hugePage = 2 * megabyte;
/// Larger blocks that the heap has no room for get mappings of their own, which go back to the system when freed.
constexpr int largestHeapBlock = 32 * megabyte;
/// So much of the heap is laid out in advance. It takes no memory until it is used.
constexpr int heapRoom = 128 * megabyte;

}  // namespace

void prepareHeap() {
    // What one page frees the next needs again.
    mallopt(M_MMAP_THRESHOLD, largestHeapBlock);
    mallopt(M_TRIM_THRESHOLD, 2 * heapRoom);

    // A block that is never written fills the heap up to its first huge page, and makes it grow by the padding.
    malloc_trim(0);
    if (!mallopt(M_TOP_PAD, heapRoom)) return;
    static void* const filler = std::malloc(hugePage - reinterpret_cast<uintptr_t>(sbrk(0)) % hugePage);
    mallopt(M_TOP_PAD, megabyte);
    if (filler) preferHugePages(filler, heapRoom);
}

void preferHugePages(void* block, size_t size) {
    if (std::align(hugePage, hugePage, block, size)) madvise(block, size - size % hugePage, MADV_HUGEPAGE);
}
