// Asking a web server for bytes before they are read.
#pragma once

#include <nimbrel/types.h>

#include <span>

namespace nimbrel {

struct ByteRange {
    uint32_t offset = 0;
    uint32_t length = 0;

    bool operator==(const ByteRange&) const = default;
};

/// Fetches ranges that will soon be read. It throws on failure. For a file that is not on a web server there is nothing
/// to do.
void prefetchRanges(QUFile file, std::span<const ByteRange> ranges);

}  // namespace nimbrel
