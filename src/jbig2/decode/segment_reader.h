// Where the segments of a stream begin and end (T.88 7.2).
#pragma once

#include <optional>

#include "jbig2/decode/arithmetic_decoder.h"
#include "jbig2/format.h"

namespace nimbrel::jbig2 {

struct Segment {
    uint32_t number;
    SegmentType type;
    /// The numbers of segments that this one uses.
    Vector<uint32_t> references;
    CodedData data;
    /// How many rows a region really has that was begun before its height was known.
    std::optional<uint32_t> rows;
};

/// Takes the next segment from `data`. Its data may be cut short, but not its header.
Segment takeSegment(ByteView& data, Memory memory);

}  // namespace nimbrel::jbig2
