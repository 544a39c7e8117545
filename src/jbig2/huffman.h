// The Huffman code tables of T.88 Annex B.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "jbig2/bit_reader.h"
#include "jbig2/containers.h"

namespace nimbrel::jbig2 {

struct JB2_Huffman_Table_Entry {
    uint8_t prefixLength;  ///< 0 for a line that is absent.
    uint8_t rangeLength = 0;
    int64_t rangeLow = 0;
};

/// Lines whose ranges follow each other, with a lower range, an upper range and an out-of-band line around them.
class JB2_Huffman_Table {
public:
    struct Range {
        uint8_t prefixLength, rangeLength;
    };
    struct OuterPrefixLengths {
        uint8_t lower, upper, outOfBand;
    };

    /// Assigns the prefix codes. Fails when the lengths leave no room for all of them.
    JB2_Huffman_Table(int32_t lowest, std::span<const Range> ranges, OuterPrefixLengths outer, Memory memory,
                      std::optional<int32_t> upperStart = {});

    std::span<const JB2_Huffman_Table_Entry> entries() const { return entries_; }

    /// Reads a value; nothing for out of band.
    std::optional<int64_t> read(BitReader& bits) const;

private:
    /// The codes of one length follow each other, in the order of their lines.
    struct CodeLength {
        uint32_t count = 0, firstCode = 0, firstInOrder = 0;
    };

    void assignPrefixes();

    Vector<JB2_Huffman_Table_Entry> entries_;
    /// The lines that have a code, by its length.
    Vector<uint32_t> order_;
    std::array<CodeLength, 33> lengths_{};
};

/// Table B.1 for 1, up to B.15.
JB2_Huffman_Table JB2_Huffman_Table_New_Standard(uint32_t number, Memory memory);

/// Reads the data of a tables segment (T.88 B.2).
JB2_Huffman_Table JB2_Huffman_Table_New_User(std::span<const uint8_t> segmentData, Memory memory);

}  // namespace nimbrel::jbig2
