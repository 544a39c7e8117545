/*
 * Builds Huffman code tables and writes values with them. A table comes from the built-in list or
 * from the bytes of a segment, and in both cases the constructor lays out the lines before
 * assignPrefixes stores a code in those that have a length. To write a value, the encoder asks
 * lineFor for a line that covers it, then puts that line's prefix and the distance from the line's
 * start. Table data that cannot be used is reported by throwing Failure.
 */
#include "jbig2enc/huffman.h"

#include <algorithm>

namespace nimbrel::jbig2 {
namespace {

constexpr uint8_t longestCode = 32;

/// The places of the outer lines, counted from the end of the table.
enum OuterLine { OutOfBand = 1, Upper, Lower };

struct StandardTable {
    int32_t lowest;
    JB2_Huffman_Table::OuterPrefixLengths outer;
    std::initializer_list<JB2_Huffman_Table::Range> ranges;
};

// clang-format off
const StandardTable standardTables[] = {
    // B.1
    {0, {0, 3, 0}, {{1, 4}, {2, 8}, {3, 16}}},
    // B.2
    {0, {0, 6, 6}, {{1, 0}, {2, 0}, {3, 0}, {4, 3}, {5, 6}}},
    // B.3
    {-256, {8, 7, 6}, {{8, 8}, {1, 0}, {2, 0}, {3, 0}, {4, 3}, {5, 6}}},
    // B.4
    {1, {0, 5, 0}, {{1, 0}, {2, 0}, {3, 0}, {4, 3}, {5, 6}}},
    // B.5
    {-255, {7, 6, 0}, {{7, 8}, {1, 0}, {2, 0}, {3, 0}, {4, 3}, {5, 6}}},
    // B.6
    {-2048, {6, 6, 0}, {{5, 10}, {4, 9}, {4, 8}, {4, 7}, {5, 6}, {5, 5}, {4, 5}, {2, 7}, {3, 7}, {3, 8},
                        {4, 9}, {4, 10}}},
    // B.7
    {-1024, {5, 5, 0}, {{4, 9}, {3, 8}, {4, 7}, {5, 6}, {5, 5}, {4, 5}, {4, 5}, {5, 5}, {5, 6}, {4, 7},
                        {3, 8}, {3, 9}, {3, 10}}},
    // B.8
    {-15, {9, 9, 2}, {{9, 3}, {8, 1}, {8, 1}, {9, 0}, {7, 0}, {4, 0}, {2, 1}, {5, 0}, {6, 0}, {3, 4},
                      {6, 1}, {4, 4}, {4, 5}, {5, 6}, {5, 7}, {6, 7}, {7, 8}, {6, 10}}},
    // B.9
    {-31, {9, 9, 2}, {{8, 4}, {9, 2}, {8, 2}, {9, 1}, {7, 1}, {4, 1}, {3, 1}, {3, 1}, {5, 1}, {6, 1},
                      {3, 5}, {6, 2}, {4, 5}, {4, 6}, {5, 7}, {5, 8}, {6, 8}, {7, 9}, {6, 11}}},
    // B.10
    {-21, {8, 8, 2}, {{7, 4}, {8, 0}, {7, 0}, {5, 0}, {2, 2}, {5, 0}, {6, 0}, {7, 0}, {8, 0}, {2, 6},
                      {5, 5}, {6, 5}, {6, 6}, {6, 7}, {6, 8}, {6, 9}, {6, 10}, {7, 11}}},
    // B.11
    {1, {0, 7, 0}, {{1, 0}, {2, 1}, {4, 0}, {4, 1}, {5, 1}, {5, 2}, {6, 2}, {7, 2}, {7, 3}, {7, 4},
                    {7, 5}, {7, 6}}},
    // B.12
    {1, {0, 8, 0}, {{1, 0}, {2, 0}, {3, 1}, {5, 0}, {5, 1}, {6, 1}, {7, 0}, {7, 1}, {7, 2}, {7, 3},
                    {7, 4}, {8, 5}}},
    // B.13
    {1, {0, 7, 0}, {{1, 0}, {3, 0}, {4, 0}, {5, 0}, {4, 1}, {3, 3}, {6, 1}, {6, 2}, {6, 3}, {6, 4},
                    {6, 5}, {7, 6}}},
    // B.14
    {-2, {0, 0, 0}, {{3, 0}, {3, 0}, {1, 0}, {3, 0}, {3, 0}}},
    // B.15
    {-24, {7, 7, 0}, {{7, 4}, {6, 2}, {5, 1}, {4, 0}, {3, 0}, {1, 0}, {3, 0}, {4, 0}, {5, 1}, {6, 2},
                      {7, 4}}},
};
// clang-format on

class JB2_Read_Bit_Buffer {
public:
    explicit JB2_Read_Bit_Buffer(std::span<const uint8_t> data) : data_(data) {}

    uint32_t read(unsigned count, const char* failure = "Failure decoding line for user defined huffman table!") {
        // Checked before a bit is taken, so a failed read leaves the position where it was.
        if (position_ + count > 8 * data_.size()) throw Failure{cJB2_Bad_Segment, failure};
        uint32_t value = 0;
        // Bits are taken from the highest of a byte downwards: at position 3 the byte is shifted
        // right by 4.
        for (; count > 0; --count, ++position_) value = value << 1 | (data_[position_ / 8] >> (7 - position_ % 8) & 1);
        return value;
    }

private:
    std::span<const uint8_t> data_;
    size_t position_ = 0;
};

}  // namespace

JB2_Huffman_Table::JB2_Huffman_Table(int32_t lowest, std::span<const Range> ranges, OuterPrefixLengths outer,
                                     Memory memory, std::optional<int32_t> upperStart)
    : entries_(memory) {
    int64_t low = lowest;
    for (const Range& range : ranges) {
        entries_.push_back({range.prefixLength, range.rangeLength, low});
        // The ranges leave no gaps. B.4 has starts 1, 2, 3, 4 and 12, and its upper line starts at
        // 76.
        low += int64_t(1) << range.rangeLength;
    }
    // These three lines must stay last and in this order, because OuterLine counts them from the
    // end and equal lengths are given codes in line order.
    entries_.push_back({outer.lower, longestCode, int64_t(lowest) - 1});
    // A user table states where its upper line starts, since its last range may run past that
    // value.
    entries_.push_back({outer.upper, longestCode, upperStart ? *upperStart : low});
    entries_.push_back({outer.outOfBand});
    assignPrefixes();
}

void JB2_Huffman_Table::assignPrefixes() {
    // The loop below stops at longestCode, so a longer prefix would be left without a code.
    if (std::ranges::any_of(entries_, [](const auto& entry) { return entry.prefixLength > longestCode; }))
        throw Failure{cJB2_Unsupported, "Unable to create huffman table entries with prefixes longer than 32 bits!"};
    uint64_t next = 0;
    for (uint8_t length = 1; length <= longestCode; ++length) {
        // Adding a bit to the first free code gives the first code of the next length. B.4 uses
        // lengths 1 to 5 and 5 again for its upper line: 0, 10, 110, 1110, 11110 and 11111.
        next *= 2;
        for (JB2_Huffman_Table_Entry& entry : entries_)
            if (entry.prefixLength == length) entry.prefix = uint32_t(next++);
        // By now next is one past the last code of this length. In B.4 it reaches 32 at length 5,
        // which is exactly full; one more code would not fit in 5 bits.
        if (next > uint64_t(1) << length) throw Failure{cJB2_Bad_Huffman_Table, "Unable to build huffman tree!"};
    }
}

const JB2_Huffman_Table_Entry& JB2_Huffman_Table::lineFor(std::optional<int32_t> value) const {
    const auto end = entries_.end();
    // Goes back from the upper line through the lower one to the ranges. Where the last range of a
    // user table overlaps the upper line, the upper line is thus chosen if it has a code. Without
    // a value the loop does not run.
    for (auto line = end - OutOfBand; value && line != entries_.begin();) {
        --line;
        // The lower line extends downwards from its start, so its distance is measured the other
        // way. 64 bits hold the difference of any two int32_t values.
        const int64_t distance = line == end - Lower ? line->rangeLow - *value : *value - line->rangeLow;
        // The shift gives 0 only for a distance that fits in the range's bits. In B.4 the value 9
        // lies below the start 12, but is 5 past the start 4, and 5 >> 3 is 0.
        if (line->prefixLength > 0 && distance >= 0 && distance >> line->rangeLength == 0) return *line;
    }
    // A table whose out-of-band line has no code cannot express a missing value.
    if (end[-OutOfBand].prefixLength == 0) throw Failure{cJB2_Bad_Huffman_Table};
    return end[-OutOfBand];
}

JB2_Huffman_Table JB2_Huffman_Table_New_Standard(uint32_t number, Memory memory) {
    // The number counts from 0 here, so 0 is B.1 and 14 is B.15.
    if (number >= std::size(standardTables))
        throw Failure{cJB2_Bad_Huffman_Table, "Invalid standard huffman table data!"};
    const StandardTable& table = standardTables[number];
    return {table.lowest, table.ranges, table.outer, memory};
}

JB2_Huffman_Table JB2_Huffman_Table_New_User(std::span<const uint8_t> segmentData, Memory memory) {
    if (segmentData.empty()) throw Failure{cJB2_Bad_Segment, "Error getting segment data length!"};
    constexpr char noBounds[] = "Failure decoding lowest and highest values for user defined huffman table!";
    JB2_Read_Bit_Buffer bits(segmentData);
    const uint32_t flags = bits.read(8);
    const bool hasOutOfBand = flags & 1;
    const unsigned prefixBits = (flags >> 1 & 7) + 1, rangeBits = (flags >> 4 & 7) + 1;
    const auto lowest = int32_t(bits.read(32, noBounds));
    const auto highest = int32_t(bits.read(32, noBounds));

    const auto field = [&](unsigned count) { return uint8_t(bits.read(count)); };
    Vector<JB2_Huffman_Table::Range> ranges(memory);
    // Each pass reads at least two bits, so ranges that do not reach highest before the data ends
    // make a read fail. The sum is 64 bits wide because it may pass the largest int32_t.
    for (int64_t low = lowest; low < highest; low += int64_t(1) << ranges.back().rangeLength) {
        ranges.push_back({field(prefixBits), field(rangeBits)});
        // Must come before the step of the loop, which shifts by this length.
        if (ranges.back().rangeLength > longestCode)
            throw Failure{cJB2_Bad_Huffman_Table, "Invalid huffman table -- incorrect range for entry!"};
    }
    return {
        lowest, ranges, {field(prefixBits), field(prefixBits), field(hasOutOfBand ? prefixBits : 0)}, memory, highest};
}

void JB2_Huffman_Encoder::encode(const JB2_Huffman_Table& table, std::optional<int32_t> value) {
    const JB2_Huffman_Table_Entry& line = table.lineFor(value);
    putBits(line.prefix, line.prefixLength);
    // In B.4 the value 9 becomes the prefix 1110 and then 101, its distance of 5 in three bits.
    // Out of band has a range length of 0, so nothing follows its prefix.
    putBits(uint32_t(std::abs(line.rangeLow - value.value_or(0))), line.rangeLength);
}

// The highest bit goes first, since a prefix is recognised from its front.
void JB2_Huffman_Encoder::putBits(uint32_t value, unsigned count) {
    while (count-- > 0) packer_.put(out_, value >> count & 1, 1);
}

}  // namespace nimbrel::jbig2
