/*
 * Changes and searches bitmaps of packed pixels a byte or more at a time, with masks for the bytes
 * that are only partly affected. The writers rely on the padding after a row's last pixel being
 * white and keep it so, because readers take whole bytes without looking at the width. Combining
 * picks its operator once and then runs a loop made for that operator.
 */
#include "jbig2/bitmap.h"

#include <algorithm>
#include <cstring>

#include "support/error.h"

namespace nimbrel::jbig2 {
namespace {

/// The pixels of a byte up to and including the one in column x.
uint8_t maskThrough(int64_t x) { return uint8_t(0xFF00 >> (x % 8 + 1)); }

}  // namespace

void Bitmap::setRow(int32_t y, const uint8_t* pixels) {
    uint8_t* const end = std::copy_n(pixels, stride_, &bytes_[y * stride_]);
    // The source may have anything in its padding. At a width of 10 the mask is 0xC0, which keeps
    // columns 8 and 9. The width must not be 0, as the row then has no last byte.
    end[-1] &= maskThrough(width_ - 1);
}

void Bitmap::setRun(int32_t y, int32_t first, int32_t last) {
    for (int32_t index = first / 8; index <= last / 8; ++index) {
        const uint8_t head = index == first / 8 ? 0xFF >> first % 8 : 0xFF;
        // A run within one byte needs both masks. From 3 to 12, the first byte gets 0x1F and the
        // second 0xF8.
        bytes_[y * stride_ + index] |= index == last / 8 ? head & maskThrough(last) : head;
    }
}

template <class Operator>
void Bitmap::combineBy(Operator apply, const Bitmap& other, int64_t left, int64_t top) {
    const int64_t first = std::max<int64_t>(left, 0), end = std::min<int64_t>(left + other.width_, width_);
    const int64_t firstRow = std::max<int64_t>(top, 0), endRow = std::min<int64_t>(top + other.height_, height_);
    // The masks below need at least one shared column. Rows need no such test, since their loop
    // just does not run.
    if (first >= end) return;
    const auto head = uint8_t(0xFF >> first % 8), tail = maskThrough(end - 1);
    const int64_t headIndex = first / 8, tailIndex = (end - 1) / 8;
    // How far into a source byte each target byte begins. With `left` at 3 it is 5, as target
    // column 8 is source column 5.
    const int shift = int(-left & 7);

    for (int64_t y = firstRow; y < endRow; ++y) {
        const auto source = other.row(y - top);
        uint8_t* const target = &bytes_[y * stride_];
        const auto combineEdge = [&](int64_t index, uint8_t mask) {
            // The source may begin or end within this byte; pixelsAt gives white there, and the
            // mask then keeps the target's own pixels, which And or Replace would otherwise clear.
            const uint8_t result = apply(target[index], pixelsAt(source, 8 * index - left));
            target[index] = (target[index] & ~mask) | (result & mask);
        };
        // Head and tail share a byte here, so it is combined once under both masks: columns 2 to 5
        // give 0x3C.
        if (headIndex == tailIndex) {
            combineEdge(headIndex, head & tail);
            continue;
        }
        combineEdge(headIndex, head);
        // The bytes between the edges are wholly covered by the source, so they can be read
        // directly, without the bounds checks of pixelsAt.
        const uint8_t* const from = &source[0] + ((8 * (headIndex + 1) - left) >> 3);
        uint8_t* const to = target + headIndex + 1;
        const int64_t count = tailIndex - headIndex - 1;
        if (shift == 0) {
            for (int64_t i = 0; i < count; ++i) to[i] = apply(to[i], from[i]);
        } else {
            for (int64_t i = 0; i < count; ++i)
                to[i] = apply(to[i], uint8_t(from[i] << shift | from[i + 1] >> (8 - shift)));
        }
        combineEdge(tailIndex, tail);
    }
}

void Bitmap::combine(const Bitmap& other, int64_t left, int64_t top, Combination how) {
    const auto by = [&](auto apply) { combineBy(apply, other, left, top); };
    switch (how) {
        case Combination::Or: return by([](uint8_t a, uint8_t b) { return uint8_t(a | b); });
        case Combination::And: return by([](uint8_t a, uint8_t b) { return uint8_t(a & b); });
        case Combination::Xor: return by([](uint8_t a, uint8_t b) { return uint8_t(a ^ b); });
        case Combination::Xnor: return by([](uint8_t a, uint8_t b) { return uint8_t(~(a ^ b)); });
        case Combination::Replace: return by([](uint8_t, uint8_t b) { return b; });
    }
}

void Bitmap::setHeight(int32_t height, bool black) {
    const int32_t before = height_;
    // Cutting down to the kept rows first matters to blacken(), which sets the height to 0
    // beforehand: all old bytes go, and the next line fills every row anew.
    bytes_.resize(std::min(before, height) * stride_);
    bytes_.resize(stride_ * height, black ? 0xFF : 0);
    height_ = height;
    if (black && width_ > 0)
        for (int32_t y = before; y < height; ++y) bytes_[(y + 1) * stride_ - 1] &= maskThrough(width_ - 1);
}

size_t endOfColour(std::span<const uint8_t> row, size_t index, bool isBlack) {
    const uint64_t eightBytes = isBlack ? UINT64_MAX : 0;
    for (uint64_t eight; index + sizeof eight <= row.size(); index += sizeof eight) {
        // Copying avoids an unaligned read, and byte order is irrelevant as all eight bytes must
        // be equal. A mixed group is left to the loop below, which finds the exact byte.
        std::memcpy(&eight, &row[index], sizeof eight);
        if (eight != eightBytes) break;
    }
    while (index < row.size() && row[index] == byteOf(isBlack)) ++index;
    // A start beyond the row gives the row's size.
    return std::min(index, row.size());
}

Bitmap bitmapOfSize(int64_t width, int64_t height, Memory memory) {
    // Checked before narrowing, which could turn a width of 4294967297 into 1. Zero is allowed.
    require(width >= 0 && width <= INT32_MAX && height >= 0 && height <= INT32_MAX, error::BadObject);
    return Bitmap(int32_t(width), int32_t(height), memory);
}

}  // namespace nimbrel::jbig2
