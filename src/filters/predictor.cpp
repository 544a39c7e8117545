/*
 * Restores samples from the differences that TIFF and PNG predictors store. Both openers have
 * layoutOf check the parameters and return null if it refuses them. The TIFF stage handles each
 * row alone and adds the pixel to the left. The PNG stream chooses a filter by the byte ahead of
 * each row and may need the row above, so it decodes into a buffer that carries the last row over
 * from block to block. Small pixels are restored as vectors, and larger ones and row ends byte by
 * byte.
 */
#include "filters/predictor.h"

#include "filters/stage.h"
#include "support/limits.h"

#include <bit>
#include <cstring>
#include <optional>

namespace nimbrel {
namespace {

struct RowLayout {
    size_t colors;
    size_t bitsPerComponent;
    // Whole bytes, rounded up and so at least 1: three colours of 4 bits take 2.
    size_t pixelSize;
    size_t rowBits;
    // Without the filter byte that PNG rows have in front.
    size_t rowSize;
    bool exactRead;
};

std::optional<RowLayout> layoutOf(const PredictorParams& params) {
    if (params.columns <= 0 || params.colors <= 0 || params.bitsPerComponent <= 0) return std::nullopt;
    const auto columns = static_cast<uint64_t>(params.columns);
    const auto colors = static_cast<uint64_t>(params.colors);
    const auto depth = static_cast<uint64_t>(params.bitsPerComponent);
    // Dividing the limit by the columns avoids a product that could overflow. Once this has
    // passed, rowBits is within the limit too.
    if (colors * depth > uint64_t{limit::filterRowBytes} * 8 / columns) return std::nullopt;
    return RowLayout{
        colors,          depth, (colors * depth + 7) / 8, colors * depth * columns, (colors * depth * columns + 7) / 8,
        params.exactRead};
}

class TiffPredictor final : public FilterStage {
public:
    TiffPredictor(StreamPtr source, const RowLayout& layout)
        : FilterStage(std::move(source)), layout_(layout), rows_(layout.rowSize) {}

private:
    bool advance(Bytes& out) override {
        const auto row = rows_.next(source());
        out.assign(row.begin(), row.end());
        switch (layout_.bitsPerComponent) {
            case 1:
            case 2:
            case 4: accumulatePacked(out); break;
            case 8: accumulateBytes(out); break;
            case 16: accumulateWords(out); break;
            // Rows of other depths go out unchanged.
            default: break;
        }
        // A short row can only be the last. It is still decoded and delivered.
        return row.size() == layout_.rowSize;
    }

    void accumulatePacked(std::span<uint8_t> row) const {
        const size_t depth = layout_.bitsPerComponent;
        const size_t pixelBits = layout_.colors * depth;
        const unsigned mask = (1u << depth) - 1;
        // The first sample of a byte lies in its highest bits: at depth 4, bit 0 gives a shift of
        // 4 and bit 4 gives 0.
        const auto shiftAt = [depth](size_t bit) { return 8 - depth - bit % 8; };
        const auto sampleAt = [&](size_t bit) { return (unsigned{row[bit / 8]} >> shiftAt(bit)) & mask; };
        // The first pixel is stored as it is. rowBits keeps the loop off the padding at the end of
        // the row.
        for (size_t bit = pixelBits; bit < std::min(layout_.rowBits, row.size() * 8); bit += depth) {
            const unsigned stored = sampleAt(bit);
            const unsigned sum = (stored + sampleAt(bit - pixelBits)) & mask;
            // Flips only the bits that change, so the other samples in the byte stay. Stored 0101
            // plus 0011 from the left makes 1000, and 0101 ^ 1101 gives just that.
            row[bit / 8] ^= static_cast<uint8_t>((stored ^ sum) << shiftAt(bit));
        }
    }

    void accumulateBytes(std::span<uint8_t> row) const {
        const size_t step = layout_.pixelSize;
        // Has to run from left to right, since each byte adds one that is already restored. Sums
        // wrap at 256.
        for (size_t i = step; i < row.size(); ++i) row[i] += row[i - step];
    }

    void accumulateWords(std::span<uint8_t> row) const {
        const size_t step = layout_.pixelSize;
        const auto wordAt = [row](size_t i) { return row[i] << 8 | row[i + 1]; };
        // High bytes come first, and the carry must reach them: 0x00FF plus 0x0001 makes 0x0100. A
        // single byte left at the end is not touched.
        for (size_t i = step; i + 1 < row.size(); i += 2) {
            const int sum = wordAt(i) + wordAt(i - step);
            row[i] = static_cast<uint8_t>(sum >> 8);
            row[i + 1] = static_cast<uint8_t>(sum);
        }
    }

    RowLayout layout_;
    RowReader rows_;
};

enum class PngFilter : uint8_t { None, Sub, Up, Average, Paeth };

/// The bytes of one pixel, side by side and wide enough for signed differences.
using Lanes = int16_t __attribute__((vector_size(16)));
using ByteLanes = uint8_t __attribute__((vector_size(16)));
constexpr size_t laneCount = 8;

Lanes loadLanes(const uint8_t* bytes) {
    using Halves = uint64_t __attribute__((vector_size(16)));
    // The first byte has to land in the first lane, which copying through an integer gives only in
    // this byte order.
    static_assert(std::endian::native == std::endian::little);
    uint64_t packed;
    std::memcpy(&packed, bytes, sizeof packed);
    const auto narrow = std::bit_cast<ByteLanes>(Halves{packed, 0});
    // Puts a zero byte above each of the eight bytes, so that the lanes hold 0 to 255.
    return std::bit_cast<Lanes>(
        __builtin_shufflevector(narrow, ByteLanes{}, 0, 16, 1, 17, 2, 18, 3, 19, 4, 20, 5, 21, 6, 22, 7, 23));
}

void storeLanes(uint8_t* bytes, Lanes lanes) {
    // Keeps the low byte of each lane. Eight bytes are written even for a smaller pixel, so the
    // caller must have room for them.
    const auto wide = std::bit_cast<ByteLanes>(lanes);
    const auto narrow = __builtin_shufflevector(wide, wide, 0, 2, 4, 6, 8, 10, 12, 14, 16, 18, 20, 22, 24, 26, 28, 30);
    std::memcpy(bytes, &narrow, laneCount);
}

// Sums and differences modulo 256, in one step: every pixel waits for the one before it.
int byteSum(int a, int b) { return uint8_t(a + b); }
int byteDifference(int a, int b) { return uint8_t(a - b); }
// Adding by bytes lets no carry into the upper half of a lane, which stays zero, so the result is
// again 0 to 255.
Lanes byteSum(Lanes a, Lanes b) { return Lanes(ByteLanes(a) + ByteLanes(b)); }
Lanes byteDifference(Lanes a, Lanes b) { return Lanes(ByteLanes(a) - ByteLanes(b)); }

/// Restores one byte, or all bytes of a pixel at once.
template <PngFilter filter, class Value>
Value restore(Value stored, Value left, Value up, Value upLeft) {
    if constexpr (filter == PngFilter::Sub) {
        return byteSum(stored, left);
    } else if constexpr (filter == PngFilter::Average) {
        // The sum can reach 510, which the 16-bit lanes hold without loss.
        return byteSum(stored, (left + up) >> 1);
    } else {
        // Paeth's rule without absolute values: it picks the lower or the higher of left and up when the threshold
        // lies beyond the other one, and upLeft when it lies between them.
        const Value threshold = (3 * upLeft - up) - left;
        // With left 10, up 20 and upLeft 5 the threshold is 15 - 20 - 10 = -15, below both, so the
        // higher one is picked: up. With upLeft 30 it is 60 and left is picked, and with 15 it is
        // 15, between the two, which picks upLeft.
        const Value lower = left < up ? left : up;
        const Value higher = left < up ? up : left;
        // Both differences can apply only when left and up are equal. They are then the same, and
        // the OR changes nothing.
        const Value toLower = higher > threshold ? Value{} : byteDifference(lower, upLeft);
        const Value toHigher = threshold > lower ? Value{} : byteDifference(higher, upLeft);
        return byteSum(byteSum(stored, upLeft), toLower | toHigher);
    }
}

template <PngFilter filter>
void unfilter(ByteView stored, const uint8_t* above, uint8_t* row, size_t pixelSize) {
    size_t i = 0;
    // Each vector reads and writes eight bytes, so the loop stops while that many are still left
    // in the row.
    if (pixelSize <= laneCount) {
        // The lanes beyond the pixel carry rubbish, which the next pixel overwrites.
        for (Lanes left{}, upLeft{}; i + laneCount <= stored.size(); i += pixelSize) {
            const Lanes up = loadLanes(above + i);
            left = restore<filter>(loadLanes(&stored[i]), left, up, upLeft);
            upLeft = up;
            storeLanes(row + i, left);
        }
    }
    // Takes over where the vectors stop and overwrites the rubbish behind their last pixel. For
    // pixels of more than eight bytes it does the whole row.
    for (; i < stored.size(); ++i) {
        const int left = i < pixelSize ? 0 : row[i - pixelSize];
        const int upLeft = i < pixelSize ? 0 : above[i - pixelSize];
        row[i] = restore<filter, int>(stored[i], left, above[i], upLeft);
    }
}

// No byte depends on its left neighbour here, so 16 bytes go at once whatever the pixel size.
void unfilterUp(ByteView stored, const uint8_t* above, uint8_t* row) {
    size_t i = 0;
    for (ByteLanes difference, up; i + sizeof up <= stored.size(); i += sizeof up) {
        std::memcpy(&difference, &stored[i], sizeof up);
        std::memcpy(&up, above + i, sizeof up);
        up += difference;
        std::memcpy(row + i, &up, sizeof up);
    }
    for (; i < stored.size(); ++i) row[i] = static_cast<uint8_t>(stored[i] + above[i]);
}

class PngPredictor final : public Stream {
public:
    PngPredictor(StreamPtr source, const RowLayout& layout)
        : source_(std::move(source)), layout_(layout), rows_(layout.rowSize + 1) {}

private:
    static constexpr size_t blockSize = 16 * 1024;

    // The buffer holds the last row of the block before, and then the rows of this block.
    ByteView nextBlock() override {
        auto stored = rows_.next(*source_);
        // A filter byte without samples counts as the end of the data.
        if (stored.size() <= 1) return {};
        if (buffer_.empty()) {
            // Sized by the first row as it arrived, so that parameters alone claim no memory.
            stride_ = stored.size() - 1;
            // One row is for the one carried over. With rows of 1000 bytes there is room for 2 +
            // 16 = 18, so a block has 17. An exact read gets room for two and delivers one row at
            // a time.
            const size_t size = stride_ * (2 + (layout_.exactRead ? 0 : blockSize / stride_));
            buffer_.resize(size);
        }
        uint8_t* const first = buffer_.data() + stride_;
        // blockSize_ is still that of the block before, so this finds its last row, and it must
        // run before the loop resets the size. For the first block nothing moves, and the fresh
        // buffer serves as the row above.
        std::memmove(buffer_.data(), buffer_.data() + blockSize_, stride_);

        for (blockSize_ = 0; stored.size() > 1; stored = rows_.next(*source_)) {
            // The first row fixed the stride, so a longer one is cut to it.
            const auto samples = stored.subspan(1, std::min(stored.size() - 1, stride_));
            decodeRow(PngFilter{stored[0]}, samples, first + blockSize_);
            blockSize_ += samples.size();
            // Leaves when the carried row, this block and one more row would not fit. Breaking
            // here skips the loop's next read, so no row is taken from the source and lost.
            if (blockSize_ + 2 * stride_ > buffer_.size()) break;
        }
        return {first, blockSize_};
    }

    void decodeRow(PngFilter filter, ByteView stored, uint8_t* row) const {
        // Valid for the first row of a block too, thanks to the row carried over ahead of it.
        const uint8_t* above = row - stride_;
        switch (filter) {
            case PngFilter::Sub: return unfilter<PngFilter::Sub>(stored, above, row, layout_.pixelSize);
            case PngFilter::Up: return unfilterUp(stored, above, row);
            case PngFilter::Average: return unfilter<PngFilter::Average>(stored, above, row, layout_.pixelSize);
            case PngFilter::Paeth: return unfilter<PngFilter::Paeth>(stored, above, row, layout_.pixelSize);
            // Takes None as well as any byte that names no filter: the samples are copied as
            // stored.
            default: std::ranges::copy(stored, row);
        }
    }

    StreamPtr source_;
    RowLayout layout_;
    RowReader rows_;
    Bytes buffer_;
    size_t stride_ = 0;
    size_t blockSize_ = 0;
};

template <class Predictor>
StreamPtr openPredictor(StreamPtr source, const PredictorParams& params) {
    const auto layout = layoutOf(params);
    // `source` was handed over, so it ends here along with the refusal.
    if (!layout) return nullptr;
    return std::make_unique<Predictor>(std::move(source), *layout);
}

}  // namespace

StreamPtr QUFilterOpenTIFFPredictor(StreamPtr source, const PredictorParams& params) {
    return openPredictor<TiffPredictor>(std::move(source), params);
}

StreamPtr QUFilterOpenPNGPredictor(StreamPtr source, const PredictorParams& params) {
    return openPredictor<PngPredictor>(std::move(source), params);
}

}  // namespace nimbrel
