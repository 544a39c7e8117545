// Reading data of any length into memory.
#pragma once

#include "support/error.h"
#include "support/files/stream.h"

namespace nimbrel {

/// The rest of a stream, whole: fails with error::TooComplex if that is more than `bound` bytes.
inline Bytes readWithin(Stream& stream, size_t bound) {
    Bytes data = stream.readAll(bound);
    require(data.size() < bound || stream.peek().empty(), error::TooComplex);
    return data;
}

}  // namespace nimbrel
