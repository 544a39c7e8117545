/*
 * Turns lists of prefix and range lengths into a canonical Huffman code and reads values with it.
 * A table comes from the built-in list or from the data of a segment, and both routes end in the
 * constructor, which lays out the lines and has assignPrefixes work out their codes. No line
 * stores its code: the table keeps, for each length, the first code, the number of codes and their
 * place in order_. From these, read finds the line that matches the bits ahead and then applies
 * the offset that follows the code.
 */
#include "jbig2/huffman.h"

namespace nimbrel::jbig2 {
namespace {

constexpr uint8_t longestCode = 32;

/// The places of the outer lines, counted from the end of the table.
enum OuterLine { OutOfBand = 1, Upper, Lower };

struct StandardTable {
    // Where the first range starts; the constructor derives the other starts from the range
    // lengths.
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
    {-15, {9, 9, 2}, {{8, 3}, {9, 1}, {8, 1}, {9, 0}, {7, 0}, {4, 0}, {2, 1}, {5, 0}, {6, 0}, {3, 4},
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

}  // namespace

JB2_Huffman_Table::JB2_Huffman_Table(int32_t lowest, std::span<const Range> ranges, OuterPrefixLengths outer,
                                     Memory memory, std::optional<int32_t> upperStart)
    : entries_(memory), order_(memory) {
    int64_t low = lowest;
    for (const Range& range : ranges) {
        entries_.push_back({range.prefixLength, range.rangeLength, low});
        // Each range starts where the one before it ended: B.1 has starts 0, 16 and 272, and its
        // upper line starts at 65808.
        low += int64_t(1) << range.rangeLength;
    }
    // Subtracted in 64 bits, since lowest may be the smallest int32_t. OuterLine needs these three
    // lines to stay last and in this order, and lines of equal length get their codes in it too.
    entries_.push_back({outer.lower, longestCode, int64_t(lowest) - 1});
    entries_.push_back({outer.upper, longestCode, upperStart ? *upperStart : low});
    entries_.push_back({outer.outOfBand});
    assignPrefixes();
}

void JB2_Huffman_Table::assignPrefixes() {
    for (const JB2_Huffman_Table_Entry& entry : entries_) {
        // Must come before the count, as the length is an index into lengths_ and a field of a
        // user table can hold up to 255.
        require(entry.prefixLength <= longestCode, error::BadObject);
        if (entry.prefixLength > 0) ++lengths_[entry.prefixLength].count;
    }
    uint64_t next = 0;
    uint32_t before = 0;
    for (int length = 1; length <= longestCode; ++length) {
        // The codes of a length go on from the end of the shorter ones, with a bit added. B.1 uses
        // lengths 1, 2, 3 and 3, so its codes are 0, 10, 110 and 111.
        next *= 2;
        lengths_[length].firstCode = uint32_t(next);
        lengths_[length].firstInOrder = before;
        next += lengths_[length].count;
        before += lengths_[length].count;
        // A length cannot have more codes than bit patterns that are still free. Having fewer is
        // allowed, and read fails on a pattern left over.
        require(next <= uint64_t(1) << length, error::BadObject);
    }

    order_.resize(before);
    std::array<uint32_t, longestCode + 1> taken{};
    // A counting sort by length that keeps the order of the lines. B.1 gives 0, 1, 2, 4, as its
    // lower line, 3, has no code.
    for (uint32_t line = 0; line < entries_.size(); ++line) {
        const uint8_t length = entries_[line].prefixLength;
        if (length > 0) order_[lengths_[length].firstInOrder + taken[length]++] = line;
    }
}

std::optional<int64_t> JB2_Huffman_Table::read(BitReader& bits) const {
    const uint32_t ahead = bits.peek(longestCode);
    for (int length = 1; length <= longestCode; ++length) {
        const CodeLength& codes = lengths_[length];
        const uint32_t index = (ahead >> (longestCode - length)) - codes.firstCode;
        if (index >= codes.count) continue;
        bits.skip(length);
        const uint32_t line = order_[codes.firstInOrder + index];
        if (line == entries_.size() - OutOfBand) return std::nullopt;
        const int64_t offset = bits.read(entries_[line].rangeLength);
        // The lower line runs downwards from lowest - 1, so its offset is subtracted.
        return entries_[line].rangeLow + (line == entries_.size() - Lower ? -offset : offset);
    }
    fail(error::BadObject);
}

JB2_Huffman_Table JB2_Huffman_Table_New_Standard(uint32_t number, Memory memory) {
    // The number must be from 1 to 15, as it leads straight into the list.
    const StandardTable& table = standardTables[number - 1];
    return {table.lowest, table.ranges, table.outer, memory};
}

JB2_Huffman_Table JB2_Huffman_Table_New_User(std::span<const uint8_t> segmentData, Memory memory) {
    BitReader bits(segmentData);
    const uint32_t flags = bits.read(8);
    const bool hasOutOfBand = flags & 1;
    // Both widths are stored less one, so a field has 1 to 8 bits and fits a uint8_t.
    const int prefixBits = int(flags >> 1 & 7) + 1, rangeBits = int(flags >> 4 & 7) + 1;
    const auto lowest = int32_t(bits.read(32));
    const auto highest = int32_t(bits.read(32));

    const auto field = [&](int count) { return uint8_t(bits.read(count)); };
    Vector<JB2_Huffman_Table::Range> ranges(memory);
    for (int64_t low = lowest; low < highest; low += int64_t(1) << ranges.back().rangeLength) {
        ranges.push_back({field(prefixBits), field(rangeBits)});
        // Checked before the step of the loop shifts by it.
        require(ranges.back().rangeLength <= longestCode, error::BadObject);
    }
    // The fields are read from left to right.
    return {
        lowest, ranges, {field(prefixBits), field(prefixBits), field(hasOutOfBand ? prefixBits : 0)}, memory, highest};
}

}  // namespace nimbrel::jbig2
