/*
 * Changes pixels a byte at a time and masks the bytes at the ends, which keeps the padding white.
 */
#include "jbig2enc/bitmap.h"

#include <algorithm>

namespace nimbrel::jbig2 {
namespace {

/// The pixels of a byte up to and including the one in column x.
uint8_t maskThrough(int32_t x) { return uint8_t(0xFF00 >> (x % 8 + 1)); }

}  // namespace

void Bitmap::setRow(int32_t y, const uint8_t* pixels) {
    uint8_t* const end = std::copy_n(pixels, stride_, &bytes_[y * stride_]);
    // The input may have black padding. With a width of 10, the last byte keeps only its bits in
    // 0xC0.
    end[-1] &= maskThrough(width_ - 1);
}

void Bitmap::setRun(int32_t y, int32_t first, int32_t last) {
    for (int32_t index = first / 8; index <= last / 8; ++index) {
        const uint8_t head = index == first / 8 ? 0xFF >> first % 8 : 0xFF;
        bytes_[y * stride_ + index] |= index == last / 8 ? head & maskThrough(last) : head;
    }
}

void Bitmap::combineXor(const Bitmap& other, int32_t left, int32_t top) {
    const size_t count = (left % 8 + other.width_ + 7) / 8;
    for (int32_t y = 0; y < other.height_; ++y) {
        const auto source = other.row(y);
        uint8_t* const target = &bytes_[(top + y) * stride_ + left / 8];
        // For i = 0 the index i - 1 wraps round, and byteAt gives white for it, as it does past
        // the row's end.
        for (size_t i = 0; i < count; ++i) target[i] ^= (byteAt(source, i - 1) << 8 | byteAt(source, i)) >> left % 8;
    }
}

}  // namespace nimbrel::jbig2
