/*
 * Splits a stream into segments, one for each call. The header gives the number, type, references
 * and length; the data are then cut from the view, which moves on to the next header. If the
 * length is stated as unknown, it is found by a search for the marker that ends the region's
 * coding.
 */
#include "jbig2/decode/segment_reader.h"

#include "jbig2/templates.h"

namespace nimbrel::jbig2 {
namespace {

/// Finds the end of a generic region whose length was not known when it was begun: a marker, and the number of rows.
void findEnd(Segment& segment, ByteView data) {
    constexpr size_t flagsAt = 17;
    constexpr uint8_t endOfMmr[] = {0, 0}, endOfArithmetic[] = {0xFF, 0xAC};
    require(data.size() > flagsAt, error::BadObject);
    const GenericRegionFlags flags(data[flagsAt]);
    const std::span<const uint8_t> marker = flags.isMmr ? std::span(endOfMmr) : std::span(endOfArithmetic);
    const size_t header =
        flagsAt + 1 + (flags.isMmr ? 0 : 2 * adaptivePixels(flags.templateNumber, flags.isExtended).size());
    // The search starts after the adaptive pixels, whose bytes could look like a marker. Without a
    // marker, the result ends where the data end, so there is no room for a row count and the
    // segment is taken as cut.
    const auto found = std::ranges::search(data.subspan(std::min(header, data.size())), marker);
    const auto length = size_t(found.end() - data.begin());
    if (data.size() - length < sizeof(uint32_t)) {
        segment.data = {data, /*isCut=*/true};
    } else {
        segment.data.bytes = data.first(length);
        segment.rows = ByteReader(data.subspan(length), error::BadObject).u32();
    }
}

}  // namespace

Segment takeSegment(ByteView& data, Memory memory) {
    constexpr uint8_t typeBits = 0x3F, hasLongPageNumber = 0x40;
    constexpr uint32_t unknownLength = UINT32_MAX;
    ByteReader in(data, error::BadObject);
    const uint32_t number = in.u32();
    const uint8_t flags = in.u8();
    uint32_t count = in.u8() >> 5;
    if (count == 7) {
        // A longer list, with a flag for each reference and one for the segment itself.
        in.seek(in.position() - 1);
        count = in.u32() & 0x1FFFFFFF;
        // With 7 references there are 8 flags in 1 byte, and with 8 there are 9 flags in 2 bytes.
        in.skip(count / 8 + 1);
    }
    const size_t width = number <= 0x100 ? 1 : number <= 0x10000 ? 2 : 4;
    ByteReader references(in.take(count * width), error::BadObject);

    Segment segment{number, SegmentType(flags & typeBits), Vector<uint32_t>(count, memory)};
    for (uint32_t& reference : segment.references) reference = references.number(width);
    in.skip(flags & hasLongPageNumber ? 4 : 1);
    const uint32_t length = in.u32();
    data = in.rest();
    if (length == unknownLength) {
        findEnd(segment, data);
        // The row count follows the marker and is not part of the segment's data, so it has to be
        // stepped over separately.
        data = data.subspan(segment.data.bytes.size() + (segment.rows ? sizeof(uint32_t) : 0));
    } else {
        segment.data = {data.first(std::min<size_t>(length, data.size())), length > data.size()};
        data = data.subspan(segment.data.bytes.size());
    }
    return segment;
}

}  // namespace nimbrel::jbig2
