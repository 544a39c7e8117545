// Where the program's memory comes from. Faulting it in by small pages can take half of a job's time, so it asks for
// huge ones, which the system gives where it has them.
#pragma once

#include <cstddef>

/// Tunes the C heap, which is a host's business and not the library's.
void prepareHeap();

/// For a block that has not been written yet.
void preferHugePages(void* block, size_t size);
