#pragma once

#include <span>

#include "jbig2enc/context.h"

namespace nimbrel::jbig2 {

/// One bit a pixel, 1 for black, the leftmost in the highest bit. Everything outside it is white, padding included.
class Bitmap {
public:
    Bitmap(int32_t width, int32_t height, Memory memory)
        : width_(width), height_(height), stride_((size_t(width) + 7) / 8), bytes_(stride_ * height, memory) {}
    Bitmap(Bitmap&&) = default;
    Bitmap& operator=(Bitmap&&) = default;

    int32_t width() const { return width_; }
    int32_t height() const { return height_; }
    size_t stride() const { return stride_; }
    Memory memory() const { return bytes_.get_allocator().resource(); }

    /// Empty for a row outside the bitmap.
    std::span<const uint8_t> row(int32_t y) const {
        return y >= 0 && y < height_ ? std::span(bytes_).subspan(y * stride_, stride_) : std::span<const uint8_t>();
    }

    bool pixel(int32_t x, int32_t y) const {
        return x >= 0 && x < width_ && y >= 0 && y < height_ && (bytes_[y * stride_ + x / 8] << x % 8 & 0x80);
    }

    void flip(int32_t x, int32_t y) { bytes_[y * stride_ + x / 8] ^= 0x80 >> x % 8; }

    void setRow(int32_t y, const uint8_t* pixels);
    /// Blackens the pixels from `first` to `last`, both included.
    void setRun(int32_t y, int32_t first, int32_t last);
    /// Flips the pixels that are black in `other`, which must fit with its top left corner at (left, top).
    void combineXor(const Bitmap& other, int32_t left, int32_t top);

private:
    int32_t width_, height_;
    size_t stride_;
    Vector<uint8_t> bytes_;
};

/// The byte of a row at an index that may lie outside it.
inline uint32_t byteAt(std::span<const uint8_t> row, size_t index) { return index < row.size() ? row[index] : 0; }

}  // namespace nimbrel::jbig2
