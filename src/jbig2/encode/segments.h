// The segments of an encoded page (T.88 7.2).
#pragma once

#include <optional>

#include "jbig2/containers.h"
#include "jbig2/format.h"

namespace nimbrel::jbig2 {

/// A page has at most seven segments, so their numbers fit the short header fields.
struct JB2_Segment {
    uint8_t number;
    SegmentType type;
    std::optional<uint8_t> referredTo;
    Vector<uint8_t> data;
    /// Whether a later segment refers to this one.
    bool retained = false;
};

struct PageInformation {
    uint32_t width = 0, height = 0;
    uint32_t xResolution = 0, yResolution = 0;  ///< Pixels per metre; 0 when not known.
};

/// One page in the sequential organisation.
struct JB2_File {
    PageInformation page;
    Vector<JB2_Segment> segments;

    /// Appends a segment and returns its data, to be filled before the next one is added.
    Vector<uint8_t>& add(SegmentType type, std::optional<uint8_t> referredTo = {}) {
        if (referredTo) segments[*referredTo].retained = true;
        segments.push_back({uint8_t(segments.size()), type, referredTo, Vector<uint8_t>(segments.get_allocator())});
        return segments.back().data;
    }

    uint8_t lastNumber() const { return segments.back().number; }
};

}  // namespace nimbrel::jbig2
