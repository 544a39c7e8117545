/*
 * Finds glyphs for characters in a font's cmap table, and reads the glyph pairs of a mort table.
 * CharacterMap::of chooses one subtable; glyphOf then encodes a character as that subtable's code,
 * and CmapSubtable::lookUp reads the format at hand. Glyph 0 means that there is none. Segments
 * and Groups offer the same members, so one set of templates searches, counts and inverts both,
 * relying on ranges that ascend.
 */
#include "fonts/system/character_map.h"

#include <array>

#include "fonts/encodings.h"
#include "fonts/system/languages.h"

namespace nimbrel {
namespace {

constexpr size_t mortPairsStart = 10, mortPairSize = 4;

// A zero is a missing glyph, which the delta must not turn into a real one. The sum wraps at 16
// bits, so a delta of 0xFFFF takes 5 to 4.
uint16_t withDelta(uint16_t value, uint16_t delta) { return value ? uint16_t(value + delta) : 0; }

/// Subtables of one-byte codes serve symbol fonts under their shifted codes too.
uint16_t unshifted(uint16_t code) { return (code & 0xFF00) == symbolCodeBase ? code & 0xFF : code; }

/// What follows the format, the length and the language of a subtable with 16-bit fields.
FontTable bodyOf(FontTable subtable) { return subtable.part(6); }

uint16_t lookUpByteArray(FontTable table, uint16_t code) { return code < 256 ? bodyOf(table).u8(code) : 0; }

/// The high byte of a code chooses a subheader, which gives a range of low bytes and points at their glyphs.
uint16_t lookUpHighByte(FontTable table, uint16_t code) {
    constexpr size_t keysSize = 2 * 256;
    constexpr size_t firstCode = 0, entryCount = 2, delta = 4, glyphsOffset = 6;
    const FontTable body = bodyOf(table);
    // The key is already a byte offset from the first subheader, so it is not scaled.
    const FontTable subheader = body.part(keysSize + body.u16(2 * (code >> 8)));
    // A low byte before the first code wraps to a huge index and fails the next test.
    const size_t index = size_t(code & 0xFF) - subheader.u16(firstCode);
    if (index >= subheader.u16(entryCount)) return 0;
    // The offset counts from the field that holds it, hence glyphsOffset twice.
    const FontTable glyphs = subheader.part(glyphsOffset + subheader.u16(glyphsOffset));
    return withDelta(glyphs.u16(2 * index), subheader.u16(delta));
}

uint16_t lookUpTrimmedArray(FontTable table, uint16_t code) {
    constexpr size_t firstCode = 0, entryCount = 2, glyphs = 4;
    const FontTable body = bodyOf(table);
    // With a first code of 0x20, code 0x41 has index 33 and its glyph at byte 70 of the body.
    const size_t index = size_t(code) - body.u16(firstCode);
    return index < body.u16(entryCount) ? body.u16(glyphs + 2 * index) : 0;
}

/// Format 4: an array of each segment's last code, a word of padding, and then three more such arrays.
class Segments {
public:
    explicit Segments(FontTable table) : table_(table), size_(table.u16(6) / 2) {}

    size_t size() const { return size_; }
    uint32_t last(size_t i) const { return table_.u16(14 + 2 * i); }
    uint32_t first(size_t i) const { return table_.u16(column(FirstCodes, i)); }

    uint32_t glyph(size_t i, uint32_t code) const {
        const uint16_t delta = table_.u16(column(Deltas, i)), offset = table_.u16(column(GlyphOffsets, i));
        // Without an offset the glyph is the code plus the delta, modulo 65536: 0x41 with delta
        // 0xFFE3 gives 36. Otherwise the offset counts from its own place in the GlyphOffsets
        // array, and the code must not lie before the segment's start.
        if (offset == 0 || offset == 0xFFFF) return uint16_t(code + delta);
        return withDelta(table_.u16(column(GlyphOffsets, i) + offset + 2 * (code - first(i))), delta);
    }

private:
    enum Column { FirstCodes = 1, Deltas, GlyphOffsets };

    // With four segments the first codes start at byte 24, the deltas at 32 and the glyph offsets
    // at 40. The columns are numbered from 1 because the last codes come before them, ahead of the
    // padding.
    size_t column(Column number, size_t i) const { return 16 + 2 * (number * size_ + i); }

    FontTable table_;
    size_t size_;
};

/// Format 12: records of a first code, a last code and a first glyph.
class Groups {
public:
    explicit Groups(FontTable table)
        : groups_(table.part(headerSize)), size_(table.fitting(table.u32(countOffset), headerSize, groupSize)) {}

    size_t size() const { return size_; }
    uint32_t first(size_t i) const { return groups_.u32(groupSize * i); }
    uint32_t last(size_t i) const { return groups_.u32(groupSize * i + 4); }
    uint32_t glyph(size_t i, uint32_t code) const { return groups_.u32(groupSize * i + 8) + (code - first(i)); }

private:
    static constexpr size_t countOffset = 12, headerSize = 16, groupSize = 12;

    FontTable groups_;
    size_t size_;
};

template <class Ranges>
uint16_t lookUpRanges(const Ranges& ranges, uint16_t code) {
    // The first range that ends at or after the code is the only one that can hold it; when it
    // starts later, the code lies in a gap.
    const size_t found = firstIndexWhere(ranges.size(), [&](size_t i) { return ranges.last(i) >= code; });
    return found < ranges.size() && ranges.first(found) <= code ? uint16_t(ranges.glyph(found, code)) : 0;
}

template <class Ranges>
uint64_t spanOf(const Ranges& ranges) {
    uint64_t codes = 0;
    // Both ends count, and the one is added in 64 bits because a range of all 32-bit codes would
    // otherwise wrap to 0.
    for (size_t i = 0; i < ranges.size(); ++i) codes += uint64_t(ranges.last(i) - ranges.first(i)) + 1;
    return codes;
}

/// Ranges ascend, so no code needs to be visited twice, whatever a damaged table says. Codes beyond 16 bits have no
/// place in the result.
template <class Ranges>
void invertRanges(const Ranges& ranges, std::span<uint16_t, codeCount16> codeOfGlyph) {
    constexpr uint32_t lastCode = 0xFFFE;
    uint32_t unvisited = 0;
    for (size_t i = 0; i < ranges.size(); ++i) {
        // After 10-20, an overlapping 15-30 resumes at 21. Where several codes share a glyph, the
        // last one visited stays; glyphs without a code keep what the caller put there.
        for (uint32_t code = std::max(unvisited, ranges.first(i)); code <= std::min(ranges.last(i), lastCode);
             unvisited = ++code) {
            const uint32_t glyph = ranges.glyph(i, code);
            if (glyph != 0 && glyph < codeOfGlyph.size()) codeOfGlyph[glyph] = uint16_t(code);
        }
    }
}

}  // namespace

uint16_t CmapSubtable::lookUp(uint16_t code) const {
    switch (format()) {
        case CmapFormat::ByteArray: return lookUpByteArray(data, unshifted(code));
        case CmapFormat::HighByte: return lookUpHighByte(data, code);
        case CmapFormat::Segments: return lookUpRanges(Segments(data), code);
        case CmapFormat::TrimmedArray: {
            // A trimmed array may hold the shifted codes themselves, so the code is tried as given
            // before it is unshifted.
            const uint16_t glyph = lookUpTrimmedArray(data, code);
            return glyph ? glyph : lookUpTrimmedArray(data, unshifted(code));
        }
        case CmapFormat::Groups: return lookUpRanges(Groups(data), code);
        default: return 0;
    }
}

bool CmapSubtable::hasKnownFormat() const {
    using enum CmapFormat;
    // This list must stay in step with the formats that lookUp handles.
    return std::ranges::count(std::array{ByteArray, HighByte, Segments, TrimmedArray, Groups}, format()) != 0;
}

std::optional<uint16_t> CmapSubtable::codeOf(char16_t unit) const {
    const auto page = codePageOfEncodingId(encoding);
    // Without a code page for the encoding, the character itself is the code.
    return page ? encodeCharacter(*page, unit) : unit;
}

std::optional<uint64_t> CmapSubtable::spannedCodes() const {
    if (format() == CmapFormat::Segments) return spanOf(Segments(data));
    return format() == CmapFormat::Groups ? std::optional(spanOf(Groups(data))) : std::nullopt;
}

void CmapSubtable::invert(std::span<uint16_t, codeCount16> codeOfGlyph) const {
    // Formats other than these two leave the span untouched, and spannedCodes gives nullopt for
    // them.
    if (format() == CmapFormat::Segments) invertRanges(Segments(data), codeOfGlyph);
    if (format() == CmapFormat::Groups) invertRanges(Groups(data), codeOfGlyph);
}

std::vector<CmapSubtable> subtablesOf(FontTable cmap) {
    std::vector<CmapSubtable> subtables;
    constexpr size_t headerSize = 4, recordSize = 8;
    for (size_t i = 0; i < cmap.fitting(cmap.u16(2), headerSize, recordSize); ++i) {
        const FontTable record = cmap.part(headerSize + recordSize * i);
        // The offset counts from the start of the whole table, not from the record.
        subtables.push_back({record.u16(0), record.u16(2), cmap.part(record.u32(4))});
    }
    return subtables;
}

std::optional<CmapSubtable> subtableForMapping(FontTable cmap) {
    const std::vector<CmapSubtable> subtables = subtablesOf(cmap);
    // The first fitting Windows subtable in file order wins; a Macintosh one, of whatever format,
    // is only the fallback.
    auto chosen = std::ranges::find_if(subtables, [](const CmapSubtable& subtable) {
        const CmapFormat format = subtable.format();
        return subtable.platform == windowsPlatform &&
               (format == CmapFormat::HighByte || format == CmapFormat::Segments || format == CmapFormat::Groups);
    });
    if (chosen == subtables.end()) chosen = std::ranges::find(subtables, macintoshPlatform, &CmapSubtable::platform);
    return chosen == subtables.end() ? std::nullopt : std::optional(*chosen);
}

FontTable mortLookupOf(FontTable mort) {
    constexpr size_t firstSubtable = 56, subtableHeader = 10;
    // The word at byte 56 is the subtable's length, which bounds the part; the lookup follows its
    // ten-byte header.
    return mort.part(firstSubtable, mort.u16(firstSubtable)).part(subtableHeader);
}

size_t mortLookupSize(FontTable lookup) { return mortPairsStart + mortPairSize * lookup.u16(2); }

GlyphPairs pairsOfMortLookup(FontTable lookup) {
    GlyphPairs pairs;
    for (size_t i = 0; i < lookup.fitting(lookup.u16(2), mortPairsStart, mortPairSize); ++i) {
        const FontTable pair = lookup.part(mortPairsStart + mortPairSize * i);
        pairs.emplace(pair.u16(0), pair.u16(2));
    }
    return pairs;
}

std::vector<std::pair<char32_t, uint16_t>> supplementaryCharacters(const SfntFace& face) {
    constexpr uint32_t lastCharacter = 0x10FFFF;
    const std::vector<CmapSubtable> subtables = subtablesOf(face.table("cmap"));
    const auto found = std::ranges::find(subtables, CmapFormat::Groups, &CmapSubtable::format);
    std::vector<std::pair<char32_t, uint16_t>> characters;
    if (found == subtables.end()) return characters;
    const Groups groups(found->data);
    // Groups ascend, so none is visited twice, whatever a damaged table says.
    uint32_t unvisited = codeCount16;
    for (size_t i = 0; i < groups.size(); ++i) {
        // The cap at lastCharacter also ends the loop for a group that claims to run to
        // 0xFFFFFFFF, which a 32-bit code could never pass.
        for (uint32_t code = std::max(unvisited, groups.first(i)); code <= std::min(groups.last(i), lastCharacter);
             unvisited = ++code) {
            const uint32_t glyph = groups.glyph(i, code);
            if (glyph != 0 && glyph < codeCount16) characters.emplace_back(code, uint16_t(glyph));
        }
    }
    return characters;
}

std::optional<CharacterMap> CharacterMap::of(const SfntFace& face) {
    const auto subtable = subtableForMapping(face.table("cmap"));
    return subtable ? std::optional(CharacterMap(*subtable)) : std::nullopt;
}

uint16_t CharacterMap::glyphOf(char16_t unit) const {
    const uint16_t glyph = lookUp(unit);
    // A symbol font may list its glyphs only under shifted codes, so a unit up to 0xFF that finds
    // nothing is tried once more there.
    return glyph || unit > 0xFF ? glyph : lookUp(symbolCodeBase | unit);
}

uint16_t CharacterMap::lookUp(char16_t unit) const {
    const auto code = subtable_.codeOf(unit);
    return code ? subtable_.lookUp(*code) : 0;
}

}  // namespace nimbrel
