/*
 * Builds masks of packed bits, sets rectangles and runs in them, and turns them into byte planes.
 * Rectangles are clipped to the mask and then set row by row as bit runs, while conversion expands
 * rows through a table built at compile time. Both kinds of row work treat partial bytes at the
 * ends apart from the whole bytes between them.
 */
#include "raster/surfaces/bit_mask.h"

#include "support/checked.h"

#include <algorithm>
#include <array>
#include <cstring>

namespace nimbrel {
namespace {

/// The eight bits of every byte value as bytes of 0 and 255.
constexpr auto bitsAsBytes = [] {
    std::array<std::array<uint8_t, 8>, 256> table{};
    for (size_t value = 0; value < table.size(); ++value)
        for (size_t bit = 0; bit < 8; ++bit) table[value][bit] = value & (0x80U >> bit) ? 255 : 0;
    return table;
}();

}  // namespace

void YRipBitMaskInit(YRipBitMask& mask, int32_t width, int32_t height) {
    width = std::max(width, 0);
    height = std::max(height, 0);
    // Rounds up to 32-bit words, so 33 pixels take 8 bytes. The sum is done in 64 bits because
    // adding 31 could overflow a large width.
    const auto stride = static_cast<int32_t>((int64_t{width} + 31) / 32 * 4);
    mask = {width, height, stride, Bytes(checkedSize(stride, height))};
}

void YRipBitMaskSetRect(YRipBitMask& mask, int32_t x, int32_t y, int32_t width, int32_t height) {
    const YRipIRect area = YRipIRectIntersect(YRipIRect::at(x, y, width, height), {0, mask.height, mask.width, 0});
    // setBitRun needs at least one bit, so an empty area must stop here.
    if (YRipIRectIsEmpty(area)) return;
    for (int32_t row = area.bottom; row < area.top; ++row)
        setBitRun(mask.row(row), area.left, area.width(), /*set=*/true);
}

void YRipBitMaskToAlpha(const YRipBitMask& mask, YRipAlphaPlane& plane) {
    if (mask.bits.empty()) {
        plane.fill(255);
        return;
    }
    for (int32_t y = 0; y < mask.height; ++y) expandBits(mask.row(y), 0, mask.width, plane.row(y));
}

void setBitRun(uint8_t* bits, int32_t first, int32_t count, bool set) {
    const int32_t last = first + count - 1;
    uint8_t* firstByte = bits + (first >> 3);
    uint8_t* lastByte = bits + (last >> 3);
    const unsigned head = 0xFFU >> (first & 7);
    const unsigned tail = 0xFFU << (7 - (last & 7));
    // Within one byte both masks must hold at once: bits 2 to 4 are 0x3F & 0xF8, which is 0x38.
    if (firstByte == lastByte) return setBitsOfByte(*firstByte, head & tail, set);
    setBitsOfByte(*firstByte, head, set);
    std::fill(firstByte + 1, lastByte, set ? 0xFF : 0);
    setBitsOfByte(*lastByte, tail, set);
}

// Goes bit by bit up to a byte border, then by whole bytes, then bit by bit again. From bit 5, 14
// bits are taken as 3, 8 and 3.
void expandBits(const uint8_t* bits, int32_t first, int32_t count, uint8_t* out) {
    const int32_t end = first + count;
    const auto expandOne = [&](int32_t bit) { *out++ = bitsAsBytes[bits[bit >> 3]][bit & 7]; };

    int32_t bit = first;
    for (; bit < end && (bit & 7) != 0; ++bit) expandOne(bit);
    for (const uint8_t* byte = bits + (bit >> 3); bit + 8 <= end; bit += 8, out += 8)
        std::memcpy(out, &bitsAsBytes[*byte++], 8);
    for (; bit < end; ++bit) expandOne(bit);
}

}  // namespace nimbrel
