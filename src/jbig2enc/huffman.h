// The Huffman code tables of T.88 Annex B. The page encoder codes arithmetically and selects none of them.
#pragma once

#include <optional>
#include <span>

#include "jbig2enc/context.h"
#include "support/code_packer.h"

namespace nimbrel::jbig2 {

struct JB2_Huffman_Table_Entry {
    uint8_t prefixLength;  ///< 0 for a line that is absent.
    uint8_t rangeLength = 0;
    int64_t rangeLow = 0;
    uint32_t prefix = 0;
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

    /// The line that codes a value, or out of band for none. Fails when the table cannot code that.
    const JB2_Huffman_Table_Entry& lineFor(std::optional<int32_t> value) const;

private:
    void assignPrefixes();

    Vector<JB2_Huffman_Table_Entry> entries_;
};

/// Table B.1 for 0, up to B.15 for 14.
JB2_Huffman_Table JB2_Huffman_Table_New_Standard(uint32_t number, Memory memory);

/// Reads the data of a tables segment (T.88 B.2).
JB2_Huffman_Table JB2_Huffman_Table_New_User(std::span<const uint8_t> segmentData, Memory memory);

class JB2_Huffman_Encoder {
public:
    explicit JB2_Huffman_Encoder(Vector<uint8_t>& out) : out_(out) {}

    void encode(const JB2_Huffman_Table& table, std::optional<int32_t> value);
    void putBits(uint32_t value, unsigned count);
    void finish() { packer_.padToByte(out_); }

private:
    Vector<uint8_t>& out_;
    CodePacker packer_;
};

}  // namespace nimbrel::jbig2
