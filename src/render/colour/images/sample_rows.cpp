/*
 * Reads rows of image samples from a stream and turns the wanted columns into 8-bit components.
 * RowSource delivers packed rows, with 16-bit samples already narrowed to 8, and can skip rows
 * that are not needed. RowUnpacker then expands, scales or looks up the samples of one row, or
 * hands back the row itself when its bytes already have the right form. Its output buffer is
 * reused, so a result must be consumed before the next row is unpacked.
 */
#include "render/colour/images/sample_rows.h"

#include <cstring>

#include "render/colour/component_count.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

/// The eight bits of every byte value as bytes of 0 and 255.
constexpr auto bitsAsBytes = [] {
    // The highest bit comes first, as in packed image rows: 0xA0 becomes 255, 0, 255 and five
    // zeros.
    std::array<std::array<uint8_t, 8>, 256> table{};
    for (size_t value = 0; value < table.size(); ++value)
        for (size_t bit = 0; bit < 8; ++bit) table[value][bit] = value & (0x80u >> bit) ? 255 : 0;
    return table;
}();

}  // namespace

size_t SampleLayout::rowBytes() const {
    const size_t samples = checkedSize(width, channels);
    require(samples <= limit::imageRowSamples, error::OutOfMemory);
    // Rows end on a whole byte: 10 samples of 1 bit take (10 + 7) / 8 = 2 bytes.
    return (samples * size_t(bpc) + 7) / 8;
}

RowSource::RowSource(StreamPtr stream, const SampleLayout& layout)
    : stream_(std::move(stream)), row_(layout.rowBytes()), wideRow_(layout.wide16 ? layout.storedRowBytes() : 0) {}

size_t RowSource::read() {
    if (wideRow_.empty()) return stream_->read(row_);
    const size_t count = stream_->read(wideRow_) / 2;
    const uint8_t* wide = wideRow_.data();
    uint8_t* narrow = row_.data();
    // The high byte comes first and is the one kept, so 0x12 0x34 becomes 0x12. After a short read
    // the rest of the row keeps its old content, and the returned count tells how far the new
    // samples go.
    for (size_t index = 0; index < count; ++index) narrow[index] = wide[2 * index];
    return count;
}

bool RowSource::skip(int32_t rows) {
    // `wideRow_` is empty unless samples are 16 bits wide, so the larger size is that of a row as
    // stored.
    const uint64_t bytes = uint64_t(rows) * std::max(row_.size(), wideRow_.size());
    return stream_->skip(bytes) == bytes;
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
    const bool keepsEverySample = palette_.empty() && channels_ == components_;
    if (keepsEverySample && bpc_ == 8) return row + first_ * channels_;

    // Bits are expanded in whole bytes, which may start before the box and end after it.
    unpacked_.resize(checkedSize(count_, components_) + 16);
    if (keepsEverySample && bpc_ == 1) return expandBits(row);
    if (palette_.empty())
        scaleSamples(row);
    else
        lookUpSamples(row);
    return unpacked_.data();
}

const uint8_t* RowUnpacker::expandBits(const uint8_t* row) {
    // With first bit 3 and 10 samples, bytes 0 and 1 are expanded to 16 values and the result
    // starts at the fourth. At most 7 extra values come before and 7 after, which the 16 spare
    // bytes of the buffer take in.
    const size_t firstBit = first_ * channels_;
    const size_t endByte = (firstBit + count_ * channels_ + 7) / 8;
    uint8_t* out = unpacked_.data();
    for (size_t byte = firstBit / 8; byte < endByte; ++byte, out += 8) std::memcpy(out, &bitsAsBytes[row[byte]], 8);
    return unpacked_.data() + firstBit % 8;
}

void RowUnpacker::scaleSamples(const uint8_t* row) {
    withComponentCount(components_, [row, bpc = bpc_, channels = channels_, pixel = first_, end = first_ + count_,
                                     out = unpacked_.data()](auto components) mutable {
        // The division is exact for 1, 2, 4 and 8 bits, giving 255, 85, 17 and 1, so the highest
        // sample reaches 255. A 2-bit sample of 2 becomes 170.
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
            // Only the first channel of a pixel is the index. The palette must hold an entry for
            // each value a sample can take, 16 of them at 4 bits. With 3 components, index 5
            // copies bytes 15 to 17.
            const size_t value = bpc == 8 ? row[pixel * channels] : sampleAt(row, pixel * channels, bpc);
            std::memcpy(out, palette + value * components, components);
        }
    });
}

}  // namespace nimbrel
