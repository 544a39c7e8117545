/*
 * Shrinks rows of samples to rows of cells, by picking one sample or by averaging. The caller
 * passes the rows in order to take, which works out the cell row that each belongs to and returns
 * a result only when one is complete. For a mean, rows are added up for each sample column, and
 * averageSums joins the columns of a cell at its last row; bilevel rows are first counted in
 * bytes. The counters of rows summed and counted go back to 0 at each hand-over, which is what
 * starts the next cell afresh.
 */
#include "colour/images/grid_reducer.h"

#include <cstring>

#include "colour/colour_value.h"
#include "raster/surfaces/component_count.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

/// What turns a sum of samples into a part of a mean.
struct Weights {
    int64_t unit;  ///< the value of a sample of 1
    double rowShare;
};

// Two columns and two rows with column sums 40 and 60 give a total of 100 and a share of 0.5 *
// 0.5, so (100 + 0.5) * 0.25 = 25.125 is stored as 25. For bits the unit is 255: 3 of 4 set give
// 191.
void averageCells(auto columns, const uint32_t* sums, Weights weights, auto componentCount, uint8_t* out) {
    const size_t components = componentCount;
    for (const auto column : columns) {
        const double share = column.share * weights.rowShare;
#pragma GCC unroll 4
        for (size_t component = 0; component < components; ++component) {
            // The first column is added without a test, so a cell must have at least one.
            int64_t total = sums[component];
            for (size_t sample = 1; sample < column.samples; ++sample) total += sums[sample * components + component];
            // The half keeps a whole quotient from being rounded to the one below.
            *out++ = uint8_t(int32_t((double(total * weights.unit) + 0.5) * share));
        }
        sums += column.samples * components;
    }
}

void repeatFirstCell(uint8_t* cells, auto components, size_t count) {
    for (size_t cell = 1; cell < count; ++cell) std::memcpy(cells + cell * components, cells, components);
}

}  // namespace

// The axes are declared before method_ and cells_, whose initialisers read them. When neither axis
// is reduced there is nothing to average, and Pick spares the sums.
GridReducer::GridReducer(RowUnpacker unpacker, const ImageGrid& grid, Method method)
    : unpacker_(std::move(unpacker)),
      columns_(grid.columns),
      rows_(grid.rows),
      method_(columns_.isReduced() || rows_.isReduced() ? method : Method::Pick),
      cells_(checkedSize(columns_.cells, unpacker_.components())) {
    if (method_ != Method::Average) return;
    cellColumns_.resize(size_t(columns_.cells));
    for (int32_t sample = 0; sample < columns_.count; ++sample) ++cellColumns_[size_t(columns_.cellOf(sample))].samples;
    // Cells of 2 and 3 samples get the ends 2 and 5 and the shares 1/2 and 1/3.
    for (uint32_t end = 0; CellColumn & column : cellColumns_) {
        column.end = end += column.samples;
        column.share = 1.0 / column.samples;
    }
}

const uint8_t* GridReducer::take(const uint8_t* row) {
    const int32_t cell = rows_.cellOf(rowsTaken_++);
    if (method_ == Method::Pick) {
        // rowsDone_ is the cell still wanted, so the first row that falls into it is used and the
        // later ones are skipped: of rows in cells 0, 0, 1, 1 the first and third count.
        if (cell != rowsDone_) return nullptr;
        ++rowsDone_;
        return pickColumns(unpacker_.unpack(row));
    }

    // rowsTaken_ already points to the next row here, so this looks ahead. The box's last row ends
    // its cell too.
    const bool endsCell = rowsTaken_ >= rows_.count || rows_.cellOf(rowsTaken_) != cell;
    if (unpacker_.isBilevel())
        countBits(row, endsCell);
    else
        addToSums(unpacker_.unpack(row), 1);
    if (!endsCell) return nullptr;
    ++rowsDone_;
    return averageSums();
}

const uint8_t* GridReducer::pickColumns(const uint8_t* samples) {
    if (!columns_.isReduced()) return samples;
    withComponentCount(size_t(unpacker_.components()),
                       [samples, columns = columns_, out = cells_.data()](auto components) {
                           for (size_t cell = 0; cell < size_t(columns.cells); ++cell) {
                               const auto sample = size_t(columns.sampleOf(int32_t(cell)));
                               std::memcpy(out + cell * components, samples + sample * components, components);
                           }
                       });
    return cells_.data();
}

// The flag tells the unpacker whether this row begins a new count or adds to the present one.
void GridReducer::countBits(const uint8_t* row, bool endsCell) {
    const uint8_t* counts = unpacker_.countBits(row, rowsCounted_++ == 0);
    // A count is passed on when the cell ends or when it has taken the most rows allowed.
    // Resetting the counter makes the next row begin anew.
    if (endsCell || rowsCounted_ == RowUnpacker::mostCountedRows) addToSums(counts, std::exchange(rowsCounted_, 0));
}

// `rows` is the number of image rows that the samples stand for: 1 for plain samples, more for
// counted bits.
void GridReducer::addToSums(const uint8_t* samples, uint32_t rows) {
    // The sums are made when a row has arrived, so that a size without data behind it costs nothing.
    const size_t count = size_t(columns_.count) * size_t(unpacker_.components());
    sums_.resize(count);
    uint32_t* __restrict sums = sums_.data();
    // The first rows of a cell overwrite what the last cell left, so the sums need no clearing.
    if (std::exchange(rowsSummed_, rowsSummed_ + rows) == 0)
        for (size_t index = 0; index < count; ++index) sums[index] = samples[index];
    else
        for (size_t index = 0; index < count; ++index) sums[index] += samples[index];
}

const uint8_t* GridReducer::averageSums() {
    static constexpr size_t stretchCells = 16;
    // Taking the row count also sets it to 0, on which addToSums relies to start the next cell.
    const Weights weights{unpacker_.isBilevel() ? 255 : 1, 1.0 / std::exchange(rowsSummed_, 0)};
    withComponentCount(size_t(unpacker_.components()), [this, weights](auto components) {
        const uint32_t* sums = sums_.data();
        for (size_t first = 0; first < cellColumns_.size(); first += stretchCells) {
            const std::span columns(&cellColumns_[first], std::min(stretchCells, cellColumns_.size() - first));
            // The ends count from the start of the row, hence the offset from the whole array and
            // not from `sums`.
            const uint32_t* end = sums_.data() + columns.back().end * components;
            uint8_t* out = &cells_[first * components];
            // Most of a scanned page or of a mask is of one colour.
            if (columns.size() == stretchCells && std::equal(sums + components, end, sums)) {
                averageCells(columns.first(1), sums, weights, components, out);
                repeatFirstCell(out, components, stretchCells);
            } else {
                averageCells(columns, sums, weights, components, out);
            }
            sums = end;
        }
    });
    return cells_.data();
}

}  // namespace nimbrel
