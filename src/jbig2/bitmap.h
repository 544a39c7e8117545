#pragma once

#include <span>
#include <utility>

#include "jbig2/containers.h"
#include "jbig2/format.h"

namespace nimbrel::jbig2 {

/// Of the largest page that is read or written. A sheet of A0 at 1200 dpi has 280 million.
inline constexpr size_t mostPageBytes = size_t(5) << 26;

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
    /// The rows that hold pixels. Without a width there are none, however high the bitmap is.
    int32_t rows() const { return width_ > 0 ? height_ : 0; }
    std::span<const uint8_t> bytes() const { return bytes_; }
    Memory memory() const { return bytes_.get_allocator().resource(); }

    /// Empty for a row outside the bitmap.
    std::span<const uint8_t> row(int64_t y) const {
        return y >= 0 && y < height_ ? std::span(bytes_).subspan(y * stride_, stride_) : std::span<const uint8_t>();
    }
    std::span<uint8_t> row(int64_t y) { return std::span(bytes_).subspan(y * stride_, stride_); }

    bool pixel(int32_t x, int32_t y) const {
        return x >= 0 && x < width_ && y >= 0 && y < height_ && (bytes_[y * stride_ + x / 8] << x % 8 & 0x80);
    }

    void flip(int32_t x, int32_t y) { bytes_[y * stride_ + x / 8] ^= 0x80 >> x % 8; }

    void setRow(int32_t y, const uint8_t* pixels);
    /// Blackens the pixels from `first` to `last`, both included.
    void setRun(int32_t y, int32_t first, int32_t last);
    /// Lays another bitmap over this one, with its top left corner at (left, top). What lies outside is left out.
    void combine(const Bitmap& other, int64_t left, int64_t top, Combination how);
    /// Adds rows at the bottom, or takes them away.
    void setHeight(int32_t height, bool black);
    void blacken() { setHeight(std::exchange(height_, 0), true); }

private:
    template <class Operator>
    void combineBy(Operator apply, const Bitmap& other, int64_t left, int64_t top);

    int32_t width_, height_;
    size_t stride_;
    Vector<uint8_t> bytes_;
};

/// A white bitmap of a size that a stream states.
Bitmap bitmapOfSize(int64_t width, int64_t height, Memory memory);

/// The byte of a row at an index that may lie outside it.
inline uint32_t byteAt(std::span<const uint8_t> row, size_t index) { return index < row.size() ? row[index] : 0; }

/// Eight pixels of one colour.
constexpr uint8_t byteOf(bool isBlack) { return isBlack ? 0xFF : 0; }

/// The index of the first byte that has another colour too, from `index` on, or else the end of the row.
size_t endOfColour(std::span<const uint8_t> row, size_t index, bool isBlack);

/// Eight pixels from any column on.
inline uint8_t pixelsAt(std::span<const uint8_t> row, int64_t column) {
    const auto index = size_t(column >> 3);
    return uint8_t((byteAt(row, index) << 8 | byteAt(row, index + 1)) >> (8 - (column & 7)));
}

}  // namespace nimbrel::jbig2
