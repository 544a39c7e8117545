// Generated bilevel pages.
#pragma once

#include <random>

#include "support/bytes.h"

namespace nimbrel::test {

/// Rows padded to whole bytes, 1 for black.
struct BilevelPage {
    BilevelPage(int width, int height) : width(width), height(height), bits(stride() * height) {}

    size_t stride() const { return (width + 7) / 8; }
    // The leftmost pixel is the high bit, so pixel 9 is bit 0x40 of byte 1.
    bool pixel(int x, int y) const { return bits[y * stride() + x / 8] << x % 8 & 0x80; }
    // Clips at the right and bottom only; left and top must not be negative.
    void fill(int left, int top, int columns, int rows) {
        for (int y = top; y < std::min(top + rows, height); ++y)
            for (int x = left; x < std::min(left + columns, width); ++x) bits[y * stride() + x / 8] |= 0x80 >> x % 8;
    }

    // Must stay declared before bits, whose initialiser calls stride() and so reads width.
    int width, height;
    Bytes bits;
};

inline constexpr int glyphPitch = 24, linePitch = 44;

/// Lines of 80 letter-like shapes, the size of 10-point type at 300 dpi, each with a few specks on its edges.
inline BilevelPage scannedText(int width, int height) {
    BilevelPage page(width, height);
    std::minstd_rand random(1);
    for (int top = 3; top + linePitch <= height; top += linePitch)
        for (int left = 2; left + glyphPitch <= width; left += glyphPitch) {
            // The number picks one of 5 widths, 4 heights, 2 bar positions and an optional right
            // stem. Letter 47 is 12 + 2 * 2 = 16 wide and 20 + 1 * 4 = 24 tall, with a middle bar
            // and a right stem.
            const int letter = random() % 80, wide = 12 + letter % 5 * 2, tall = 20 + letter / 5 % 4 * 4;
            page.fill(left, top, 4, tall);
            page.fill(left, top + (letter / 20 % 2 ? 0 : tall / 2), wide, 3);
            page.fill(left, top + tall - 3, wide, 3);
            if (letter >= 40) page.fill(left + wide - 4, top, 4, tall);
            for (int specks = random() % 4; specks > 0; --specks) {
                // Either column touches the left stem, which covers 0 to 3.
                const int column = random() % 8 == 0 ? -1 : 4;
                page.fill(left + column, top + random() % tall, 1, 1);
            }
        }
    return page;
}

}  // namespace nimbrel::test
