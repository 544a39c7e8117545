/*
 * Reads rows of packed samples from a stream and gives the wanted columns one byte per sample.
 * RowSource fills one row that it reuses, cutting 16-bit samples to 8 bits on the way. RowUnpacker
 * takes such a row and scales it, looks it up in a palette or adds up its set bits over several
 * rows. Its results point into the row itself or into its own buffers, so a later call may
 * overwrite them.
 */
#include "colour/images/sample_rows.h"

#include <bit>
#include <cstring>

#include "raster/surfaces/bit_mask.h"
#include "raster/surfaces/component_count.h"
#include "support/call_bounds.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

/// A word that holds each of the eight bits in a byte of its own, the high bit first in memory.
constexpr uint64_t spreadBits(uint8_t bits) {
    // The product holds copies of the byte 9 bits apart, which cannot overlap, and the shift
    // brings bit 7 - k to the bottom of byte k. For 0x80 only byte 0 becomes 1, and a
    // little-endian machine stores that byte first.
    static_assert(std::endian::native == std::endian::little);
    return (bits * 0x8040201008040201U >> 7) & 0x0101010101010101U;
}

}  // namespace

size_t SampleLayout::rowBytes() const {
    const size_t samples = checkedSize(width, channels);
    require(samples <= limit::imageRowSamples, error::OutOfMemory);
    // Rounds up to whole bytes: 10 one-bit samples take (10 + 7) / 8 = 2.
    return (samples * size_t(bpc) + 7) / 8;
}

RowSource::RowSource(StreamPtr stream, const SampleLayout& layout)
    : stream_(std::move(stream)), row_(layout.rowBytes()), wideRow_(layout.wide16 ? layout.storedRowBytes() : 0) {}

size_t RowSource::read() {
    checkTime();
    if (wideRow_.empty()) return stream_->read(row_);
    const size_t count = stream_->read(wideRow_) / 2;
    const uint8_t* wide = wideRow_.data();
    uint8_t* narrow = row_.data();
    // The high byte comes first, so 0x12 0x34 becomes 0x12. An odd byte at the end of the data is
    // dropped.
    for (size_t index = 0; index < count; ++index) narrow[index] = wide[2 * index];
    return count;
}

bool RowSource::skip(int32_t rows) {
    // wideRow_ is either empty or twice as long as row_, so the larger is the size of a stored
    // row.
    const size_t rowBytes = std::max(row_.size(), wideRow_.size());
    for (; rows > 0; --rows) {
        checkTime();
        if (stream_->skip(rowBytes) != rowBytes) return false;
    }
    return true;
}

RowUnpacker::RowUnpacker(const SampleLayout& layout, const GridAxis& columns, int32_t components)
    : RowUnpacker(layout, columns, components, {}) {}

RowUnpacker::RowUnpacker(const SampleLayout& layout, const GridAxis& columns, int32_t components, Bytes palette)
    : bpc_(layout.bpc),
      channels_(size_t(layout.channels)),
      first_(size_t(columns.first)),
      count_(size_t(columns.count)),
      components_(size_t(components)),
      palette_(std::move(palette)) {}

const uint8_t* RowUnpacker::unpack(const uint8_t* row) {
    if (keepsEverySample() && bpc_ == 8) return row + first_ * channels_;

    unpacked_.resize(checkedSize(count_, components_));
    if (isBilevel())
        expandBits(row, int32_t(first_ * channels_), int32_t(unpacked_.size()), unpacked_.data());
    else if (palette_.empty())
        scaleSamples(row);
    else
        lookUpSamples(row);
    return unpacked_.data();
}

const uint8_t* RowUnpacker::countBits(const uint8_t* row, bool startsAfresh) {
    // Whole bytes are counted, which may start before the box and end after it.
    const size_t firstBit = first_ * channels_;
    const std::span bytes(row + firstBit / 8, row + (firstBit + count_ * channels_ + 7) / 8);
    if (startsAfresh) bitCounts_.assign(bytes.size(), 0);
    uint64_t* counts = bitCounts_.data();
    // Each byte of a word is a separate count, so more than 255 rows without a fresh start could
    // carry into the neighbouring count.
    for (const uint8_t bits : bytes) *counts++ += spreadBits(bits);
    // For a firstBit of 10, counting began at byte 1, and 2 counts are skipped here.
    return reinterpret_cast<const uint8_t*>(bitCounts_.data()) + firstBit % 8;
}

void RowUnpacker::scaleSamples(const uint8_t* row) {
    withComponentCount(components_, [row, bpc = bpc_, channels = channels_, pixel = first_, end = first_ + count_,
                                     out = unpacked_.data()](auto components) mutable {
        // The division is exact, with factors 255, 85, 17 and 1 for 1, 2, 4 and 8 bits: a 4-bit 10
        // becomes 170.
        const uint32_t factor = 255 / ((1u << bpc) - 1);
        for (; pixel < end; ++pixel)
            for (size_t component = 0; component < components; ++component)
                *out++ = uint8_t(sampleAt(row, pixel * channels + component, bpc) * factor);
    });
}

void RowUnpacker::lookUpSamples(const uint8_t* row) {
    withComponentCount(components_, [row, bpc = bpc_, channels = channels_, pixel = first_, end = first_ + count_,
                                     palette = palette_.data(), out = unpacked_.data()](auto components) mutable {
        for (; pixel < end; ++pixel, out += components) {
            const size_t value = bpc == 8 ? row[pixel * channels] : sampleAt(row, pixel * channels, bpc);
            std::memcpy(out, palette + value * components, components);
        }
    });
}

}  // namespace nimbrel
