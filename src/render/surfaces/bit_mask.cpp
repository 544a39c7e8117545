/*
 * Sets and reads masks of one bit per pixel, in which the leftmost pixel is the highest bit of its
 * byte. Rows are padded to whole groups of four bytes, and a mask without any bits stands for full
 * coverage when it is turned into alpha.
 */
#include "render/surfaces/bit_mask.h"

#include "support/checked.h"

#include <algorithm>

namespace nimbrel {
namespace {

void applyBits(uint8_t& byte, unsigned bits, bool set) {
    byte = static_cast<uint8_t>(set ? byte | bits : byte & ~bits);
}

}  // namespace

void YRipBitMaskInit(YRipBitMask& mask, int32_t width, int32_t height) {
    width = std::max(width, 0);
    height = std::max(height, 0);
    // Rounds up to 32 bits: a width of 32 takes 4 bytes and 33 takes 8. The sum is done in 64
    // bits, since adding 31 could overflow the width's own type.
    const auto stride = static_cast<int32_t>((int64_t{width} + 31) / 32 * 4);
    mask = {width, height, stride, std::vector<uint8_t>(checkedSize(stride, height))};
}

void YRipBitMaskSetRect(YRipBitMask& mask, int32_t x, int32_t y, int32_t width, int32_t height, bool set) {
    const YRipIRect area = YRipIRectIntersect(YRipIRect::at(x, y, width, height), {0, mask.height, mask.width, 0});
    if (YRipIRectIsEmpty(area)) return;

    const int32_t lastBit = area.right - 1;
    const int32_t first = area.left >> 3;
    const int32_t last = lastBit >> 3;
    // For x 3 and width 10 the last bit is 12, so head is 0x1F in byte 0 and tail keeps the top
    // five bits of byte 1. Bits of tail above the eighth are dropped by applyBits.
    const unsigned head = 0xFFU >> (area.left & 7);
    const unsigned tail = 0xFFU << (7 - (lastBit & 7));
    for (int32_t rowIndex = area.bottom; rowIndex < area.top; ++rowIndex) {
        uint8_t* row = mask.row(rowIndex);
        if (first == last) {
            applyBits(row[first], head & tail, set);
            continue;
        }
        applyBits(row[first], head, set);
        std::fill(row + first + 1, row + last, set ? 0xFF : 0);
        applyBits(row[last], tail, set);
    }
}

void YRipBitMaskToAlpha(const YRipBitMask& mask, YRipAlphaPlane& plane) {
    if (mask.bits.empty()) {
        plane.fill(255);
        return;
    }
    for (int32_t y = 0; y < mask.height; ++y) expandBits(mask.row(y), 0, mask.width, true, plane.row(y));
}

void expandBits(const uint8_t* bits, int32_t first, int32_t count, bool polarity, uint8_t* out) {
    const unsigned flip = polarity ? 0U : 0xFFU;
    for (int32_t i = 0; i < count;) {
        const int32_t bit = first + i;
        const unsigned byte = bits[bit >> 3] ^ flip;
        // The shortcut needs an aligned bit and eight pixels still to go, or it would write past
        // `count`.
        if ((byte == 0 || byte == 0xFF) && (bit & 7) == 0 && count - i >= 8) {
            std::fill_n(out + i, 8, static_cast<uint8_t>(byte));
            i += 8;
        } else {
            out[i++] = (byte << (bit & 7)) & 0x80U ? 255 : 0;
        }
    }
}

}  // namespace nimbrel
