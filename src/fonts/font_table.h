// Reading the tables of font files without trusting them, and writing them.
#pragma once

#include <algorithm>

#include "support/bytes.h"

namespace nimbrel {

/// How many 16-bit values there are: UTF-16 units, CIDs or glyph numbers.
inline constexpr size_t codeCount16 = 0x10000;

/// Big-endian data of a font file, read at offsets that the file itself gives. Whatever lies outside reads as zeros,
/// which the font formats take for "none", so that a damaged table gives empty results.
class FontTable {
public:
    FontTable() = default;
    explicit FontTable(ByteView bytes) : bytes_(bytes) {}

    ByteView bytes() const { return bytes_; }
    size_t size() const { return bytes_.size(); }
    bool empty() const { return bytes_.empty(); }

    uint8_t u8(size_t offset) const { return offset < size() ? bytes_[offset] : 0; }
    uint16_t u16(size_t offset) const { return uint16_t(u8(offset) << 8 | u8(offset + 1)); }
    int16_t s16(size_t offset) const { return int16_t(u16(offset)); }
    uint32_t u32(size_t offset) const { return uint32_t(u16(offset)) << 16 | u16(offset + 2); }
    std::string_view tag(size_t offset) const { return asText(part(offset, 4).bytes()); }

    /// As much of the range as is there.
    FontTable part(size_t offset, size_t length = SIZE_MAX) const {
        offset = std::min(offset, size());
        return FontTable(bytes_.subspan(offset, std::min(length, size() - offset)));
    }

    /// How many of `count` records from `offset` on are really there.
    size_t fitting(size_t count, size_t offset, size_t recordSize) const {
        return std::min(count, part(offset).size() / recordSize);
    }

private:
    ByteView bytes_;
};

/// Overwrites four bytes of a font that is being written.
inline void storeBigEndian(uint8_t* out, uint32_t value) {
    for (int i = 4; i-- > 0; value >>= 8) out[i] = uint8_t(value);
}

/// The first index below `count` for which `reached` holds, or else `count`. It must hold for all later ones too.
template <class Predicate>
size_t firstIndexWhere(size_t count, Predicate reached) {
    size_t low = 0;
    while (low < count) {
        const size_t middle = low + (count - low) / 2;
        if (reached(middle))
            count = middle;
        else
            low = middle + 1;
    }
    return low;
}

}  // namespace nimbrel
