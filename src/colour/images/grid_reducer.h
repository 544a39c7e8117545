#pragma once

#include "colour/images/sample_rows.h"

namespace nimbrel {

/// Turns the rows of an image's box, one after the other, into the rows of its grid.
class GridReducer {
public:
    enum class Method {
        Pick,     ///< a cell takes one of its samples
        Average,  ///< a cell takes the mean of its samples, rounded down
    };

    GridReducer(RowUnpacker unpacker, const ImageGrid& grid, Method method);

    /// Takes the next row of the box. Returns the grid row that it completes, valid as long as `row` is and until the
    /// next call, or else null.
    const uint8_t* take(const uint8_t* row);

    /// The grid rows that are complete.
    int32_t rowsDone() const { return rowsDone_; }

private:
    const uint8_t* pickColumns(const uint8_t* samples);
    void countBits(const uint8_t* row, bool endsCell);
    void addToSums(const uint8_t* samples, uint32_t rows);
    const uint8_t* averageSums();

    RowUnpacker unpacker_;
    GridAxis columns_;
    GridAxis rows_;
    Method method_;
    int32_t rowsTaken_ = 0;
    int32_t rowsDone_ = 0;
    Bytes cells_;

    // Rows are added up first, which the processor does many samples at a time, and columns once for each grid row.
    std::vector<uint32_t> sums_;
    uint32_t rowsSummed_ = 0;
    /// Bilevel rows are counted in bytes before that, and their sums are numbers of set bits.
    uint32_t rowsCounted_ = 0;

    struct CellColumn {
        uint32_t samples = 0;
        uint32_t end = 0;  ///< the sample after its last
        double share = 0;  ///< of one sample
    };
    std::vector<CellColumn> cellColumns_;
};

}  // namespace nimbrel
