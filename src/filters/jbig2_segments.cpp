/*
 * Splits JBIG2 data into segments and estimates what decoding them costs. `takeSegment` cuts one
 * segment off the front of the caller's view and rebuilds its header in a form that jbig2dec reads
 * correctly. `RegionPrices` remembers the dearest pattern dictionary so far, so it must see the
 * segments in their order, dictionaries before the halftone regions that use them.
 */
#include "filters/jbig2_segments.h"

#include <algorithm>

namespace nimbrel {
namespace {

// Four 32-bit numbers for size and place, and a byte of flags.
constexpr size_t regionInformation = 17;

/// Such a region is coded before its height is known, and ends with a marker and the number of its rows.
size_t lengthOfOpenRegion(ByteView data) {
    constexpr uint8_t isMmr = 1, endOfMmr[] = {0, 0}, endOfArithmetic[] = {0xFF, 0xAC};
    require(data.size() > regionInformation, error::BadObject);
    const auto& marker = data[regionInformation] & isMmr ? endOfMmr : endOfArithmetic;
    const auto found = std::ranges::search(data.subspan(regionInformation + 1), marker);
    // Counts from the start of the region through the row count: a marker that ends at 50 gives
    // 54. Without a marker the result is four more than `data` holds.
    return size_t(found.end() - data.begin()) + sizeof(uint32_t);
}

/// jbig2dec misreads a long list of references unless its flags fill whole bytes. References of the segment to itself
/// have no effect, and make up the number.
void appendReferences(Bytes& header, uint32_t number, uint32_t count, ByteView references, int width) {
    constexpr uint32_t mostInShortForm = 4;
    if (count <= mostInShortForm) {
        header.push_back(uint8_t(count << 5));
        header.insert(header.end(), references.begin(), references.end());
        return;
    }
    // Rounds up so that the `padded` + 1 flags fill whole bytes: 8 references become 15, with 2
    // bytes of flags. The flags themselves are written as 0.
    const uint32_t padded = count | 7;
    appendBigEndian(header, 0xE0000000 | padded, 4);
    header.resize(header.size() + (padded + 1) / 8);
    header.insert(header.end(), references.begin(), references.end());
    for (; count < padded; ++count) appendBigEndian(header, number, width);
}

}  // namespace

bool CodedSegment::refines() const {
    constexpr uint8_t flag = 2;
    // Both kinds have two bytes of flags, high byte first, and the bit is in the second. In a text
    // region they follow the region information.
    const size_t flagsAt = kind == TextRegion ? regionInformation + 1 : 1;
    return kind == RefinementRegion ||
           ((kind == TextRegion || kind == SymbolDictionary) && data.size() > flagsAt && data[flagsAt] & flag);
}

CodedSegment takeSegment(ByteView& data) {
    constexpr uint8_t kindBits = 0x3C, hasLongPageNumber = 0x40;
    constexpr uint32_t unknownLength = UINT32_MAX;
    ByteReader in(data, error::BadObject);
    const uint32_t number = in.u32();
    const uint8_t flags = in.u8();
    uint32_t count = in.u8() >> 5;
    // 7 marks the long form, whose count shares its four bytes with the mark. So the reader steps
    // back one byte, keeps 29 bits and skips one flag for each reference and one more.
    if (count == 7) {
        in.seek(in.position() - 1);
        count = in.u32() & 0x1FFFFFFF;
        in.skip(count / 8 + 1);
    }
    // The segment's own number sets the size of its references: one byte up to 256, two up to
    // 65536.
    const int width = number <= 0x100 ? 1 : number <= 0x10000 ? 2 : 4;
    const ByteView references = in.take(size_t{count} * width);

    CodedSegment segment{.kind = CodedSegment::Kind(flags & kindBits)};
    appendBigEndian(segment.header, number, 4);
    segment.header.push_back(flags);
    appendReferences(segment.header, number, count, references, width);
    const ByteView pageAndLength = in.take((flags & hasLongPageNumber ? 4 : 1) + sizeof(uint32_t));
    segment.header.insert(segment.header.end(), pageAndLength.begin(), pageAndLength.end());

    const uint32_t length = ByteReader(pageAndLength.last(4), error::BadObject).u32();
    segment.data = in.take(length == unknownLength ? lengthOfOpenRegion(data.subspan(in.position())) : length);
    // Comes last, so that a read that throws leaves the caller's view unchanged.
    data = data.subspan(in.position());
    return segment;
}

int64_t RegionPrices::priceOf(const CodedSegment& segment) {
    // The decoder composes a message for each that it cannot place.
    constexpr int64_t instance = 1000, cell = 500, row = 3;
    // Far more than any budget, and far from an overflow.
    constexpr double highest = 1e15;
    ByteReader in(segment.data, error::BadObject);
    switch (segment.kind) {
        case CodedSegment::PatternDictionary: {
            in.skip(1);
            const int64_t width = in.u8(), height = in.u8();
            // Patterns of 8 by 8 cost 500 + 8 * (3 + 1) = 532 for each cell.
            patternPrice_ = std::max(patternPrice_, cell + height * (row + width / 8));
            return 0;
        }
        case CodedSegment::HalftoneRegion: {
            in.skip(regionInformation + 1);
            const double columns = in.u32(), rows = in.u32();
            // Computed as `double` and capped before the conversion, since the product of two
            // 32-bit numbers and a price can exceed `int64_t`.
            return int64_t(std::min(columns * rows * double(patternPrice_), highest));
        }
        case CodedSegment::TextRegion: {
            constexpr uint16_t isHuffman = 1, refines = 2, hasSmallTemplate = 0x8000;
            in.skip(regionInformation);
            const uint16_t flags = in.u16();
            if (flags & isHuffman) in.skip(2);
            // Four more bytes precede the instance count only when the region refines and the
            // template bit is clear.
            if ((flags & (refines | hasSmallTemplate)) == refines) in.skip(4);
            return in.u32() * instance;
        }
        default: return 0;
    }
}

}  // namespace nimbrel
