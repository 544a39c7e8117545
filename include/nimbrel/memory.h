/* The allocator of every block that passes between a host and the library. */
#ifndef NIMBREL_MEMORY_H
#define NIMBREL_MEMORY_H

#include <nimbrel/types.h>

NIMBREL_BEGIN_C

/** Returns a zero-filled block (of 4 bytes when `size` is 0), or null when memory is exhausted. */
NIMBREL_API void* QUmalloc(uint32_t size);

/** Resizes a block, keeping its contents. Returns null, and keeps the old block, when memory is exhausted. */
NIMBREL_API void* QUrealloc(void* block, uint32_t size);

/** Frees a block; null is ignored. */
NIMBREL_API void QUfree(void* block);

NIMBREL_END_C

#endif
