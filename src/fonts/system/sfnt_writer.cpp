#include "fonts/system/sfnt_writer.h"

#include <algorithm>

#include "fonts/system/sfnt_face.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

/// In head: the number that brings the sum of the whole file to a fixed value.
constexpr size_t adjustmentOffset = 8;
constexpr uint32_t sumOfFile = 0xB1B0AFBA;

/// The sum of the big-endian words, as if zeros followed.
uint32_t checksumOf(ByteView bytes) {
    const FontTable table(bytes);
    uint32_t sum = 0;
    for (size_t offset = 0; offset < bytes.size(); offset += 4) sum += table.u32(offset);
    return sum;
}

/// The three numbers that guide a binary search of entries of some size.
void appendSearchFields(Bytes& table, size_t entryCount, size_t entrySize) {
    const size_t searched = std::bit_floor(entryCount);
    for (const size_t field :
         {entrySize * searched, size_t(std::bit_width(searched / 2)), entrySize * (entryCount - searched)})
        appendBigEndian(table, field, 2);
}

/// The version and the table count, with what guides a search of the entries.
Bytes directoryHeader(uint32_t version, size_t tableCount) {
    Bytes header;
    appendBigEndian(header, version, 4);
    appendBigEndian(header, tableCount, 2);
    appendSearchFields(header, tableCount, SfntDirectory::entrySize);
    return header;
}

}  // namespace

Bytes joinSfntTables(uint32_t version, std::span<const SfntTable> tables, size_t alignment) {
    struct Place {
        std::string_view tag;
        size_t offset, length;
    };

    Bytes font = directoryHeader(version, tables.size());
    font.resize(font.size() + SfntDirectory::entrySize * tables.size());
    std::vector<Place> places;
    for (const auto& [tag, bytes] : tables) {
        require(font.size() + bytes.size() <= limit::fontProgramBytes, error::OutOfMemory);
        places.push_back({tag, font.size(), bytes.size()});
        font.insert(font.end(), bytes.begin(), bytes.end());
        font.resize((font.size() + alignment - 1) / alignment * alignment);
    }
    std::ranges::stable_sort(places, {}, &Place::tag);

    const auto head = std::ranges::find(places, "head", &Place::tag);
    const bool adjusted = head != places.end() && head->length >= adjustmentOffset + 4;
    uint8_t* const adjustment = adjusted ? &font[head->offset + adjustmentOffset] : nullptr;
    if (adjustment) storeBigEndian(adjustment, 0);
    uint8_t* entry = &font[SfntDirectory::headerSize];
    for (const auto& [tag, offset, length] : places) {
        std::ranges::copy(tag, entry);
        storeBigEndian(entry + 4, checksumOf(ByteView(font).subspan(offset, length)));
        storeBigEndian(entry + 8, uint32_t(offset));
        storeBigEndian(entry + 12, uint32_t(length));
        entry += SfntDirectory::entrySize;
    }
    if (adjustment) storeBigEndian(adjustment, sumOfFile - checksumOf(font));
    return font;
}

Bytes makeCmapSegments(const std::map<uint16_t, uint16_t>& glyphOfCode) {
    struct Segment {
        uint16_t first, last, delta;
    };
    constexpr size_t headerSize = 16, segmentSize = 8;
    constexpr uint16_t lastCode = 0xFFFF;
    std::vector<Segment> segments;
    for (const auto& [code, glyph] : glyphOfCode) {
        const auto delta = uint16_t(glyph - code);
        if (!segments.empty() && segments.back().last + 1 == code && segments.back().delta == delta)
            segments.back().last = code;
        else
            segments.push_back({code, code, delta});
    }
    // Searches end at a segment of the last code, which stands for no glyph.
    segments.push_back({lastCode, lastCode, 1});

    Bytes table;
    for (const size_t field : {size_t(4), headerSize + segmentSize * segments.size(), size_t(0), 2 * segments.size()})
        appendBigEndian(table, field, 2);
    appendSearchFields(table, segments.size(), 2);
    for (const Segment& segment : segments) appendBigEndian(table, segment.last, 2);
    appendBigEndian(table, 0, 2);
    for (const Segment& segment : segments) appendBigEndian(table, segment.first, 2);
    for (const Segment& segment : segments) appendBigEndian(table, segment.delta, 2);
    table.resize(table.size() + 2 * segments.size());  // No segment has a glyph array.
    return table;
}

}  // namespace nimbrel
