// What JBIG2 data say of their segments, ahead of the decoder: where each ends, and how much work it asks for.
#pragma once

#include "support/bytes.h"

namespace nimbrel {

struct CodedSegment {
    /// Without the two bits that say when a region is shown.
    enum Kind : uint8_t {
        SymbolDictionary = 0,
        TextRegion = 4,
        PatternDictionary = 16,
        HalftoneRegion = 20,
        GenericRegion = 36,
        RefinementRegion = 40
    };

    Kind kind;
    Bytes header;
    ByteView data;

    bool isRegion() const {
        return kind == TextRegion || kind == HalftoneRegion || kind == GenericRegion || kind == RefinementRegion;
    }

    /// Whether it may say of bitmaps how they differ from others, which takes the decoder much longer.
    bool refines() const;
};

inline constexpr size_t shortestSegment = 11;

/// Takes the next segment from `data`, and fails with error::BadObject if it is cut short.
CodedSegment takeSegment(ByteView& data);

/// Prices regions that repeat small bitmaps, of which a few bytes can ask for any number.
class RegionPrices {
public:
    /// In the units of a work budget.
    int64_t priceOf(const CodedSegment& segment);

private:
    int64_t patternPrice_ = 0;
};

}  // namespace nimbrel
