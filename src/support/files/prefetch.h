// Asking a slow file system for bytes before they are read.
#pragma once

#include <nimbrel/types.h>

#include <span>

namespace nimbrel {

struct ByteRange {
    uint32_t offset = 0;
    uint32_t length = 0;

    bool operator==(const ByteRange&) const = default;
};

/// Fetches ranges of a file, which may lie on any file system, into a cache. It throws on failure.
using PrefetchProcedure = void (*)(QUFile file, std::span<const ByteRange> ranges);

/// Set by the one file system that gains from it, which ignores the files of others; null for none.
void setPrefetchProcedure(PrefetchProcedure procedure);

/// Announces ranges that will soon be read. For a local file there is nothing to do.
void prefetchRanges(QUFile file, std::span<const ByteRange> ranges);

}  // namespace nimbrel
