// The rows of samples as a file holds them: reading them, and unpacking them to bytes.
#pragma once

#include "colour/images/image_grid.h"
#include "support/bytes.h"
#include "support/files/stream.h"

namespace nimbrel {

struct SampleLayout {
    int32_t width = 0;
    int32_t height = 0;
    int32_t channels = 1;  ///< samples per pixel
    int32_t bpc = 1;       ///< 1, 2, 4 or 8
    bool wide16 = false;   ///< the file has 16 bits, of which the high 8 are kept

    /// These raise for a row that is too long to hold.
    size_t rowBytes() const;
    size_t storedRowBytes() const { return rowBytes() * (wide16 ? 2 : 1); }

    uint32_t maxSample() const { return (1u << bpc) - 1; }
};

/// Sample `index` of a row.
inline uint32_t sampleAt(const uint8_t* row, size_t index, int32_t bpc) {
    const size_t bit = index * size_t(bpc);
    return uint32_t(row[bit / 8] >> (8 - size_t(bpc) - bit % 8)) & ((1u << bpc) - 1);
}

class RowSource {
public:
    RowSource(StreamPtr stream, const SampleLayout& layout);

    /// Reads the next row and returns how many of its bytes were there. The others keep the values of the row before.
    size_t read();

    /// Drops rows; false when the data end among them.
    bool skip(int32_t rows);

    std::span<uint8_t> row() { return row_; }

private:
    StreamPtr stream_;
    Bytes row_;
    Bytes wideRow_;
};

/// Gives each sample in the box's columns a byte of its own.
class RowUnpacker {
public:
    /// Keeps the first `components` samples of each pixel, scaled so that the largest is 255.
    RowUnpacker(const SampleLayout& layout, const GridAxis& columns, int32_t components);

    /// Replaces the first sample of each pixel by its entry in `palette`, which has `components` bytes for each value.
    RowUnpacker(const SampleLayout& layout, const GridAxis& columns, int32_t components, Bytes palette);

    int32_t components() const { return int32_t(components_); }

    /// The result is valid as long as `row` is, until the next call.
    const uint8_t* unpack(const uint8_t* row);

    /// Whether every sample is one bit, which unpacks to 0 or 255.
    bool isBilevel() const { return bpc_ == 1 && keepsEverySample(); }
    static constexpr uint32_t mostCountedRows = 255;
    /// In place of unpacking bilevel rows: in how many rows each sample has been set, since the last fresh start.
    const uint8_t* countBits(const uint8_t* row, bool startsAfresh);

private:
    bool keepsEverySample() const { return palette_.empty() && channels_ == components_; }
    void scaleSamples(const uint8_t* row);
    void lookUpSamples(const uint8_t* row);

    int32_t bpc_;
    size_t channels_;
    size_t first_;
    size_t count_;
    size_t components_;
    Bytes palette_;
    Bytes unpacked_;
    std::vector<uint64_t> bitCounts_;  ///< eight counts in each word
};

}  // namespace nimbrel
