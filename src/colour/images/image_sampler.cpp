// Finds the colour and the opacity at the centres of device pixels.
#include "colour/images/image_sampler.h"

#include <cstring>

#include "raster/surfaces/component_count.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

/// A cell, and how much of the next one is mixed into it, in 256ths.
struct Tap {
    int32_t cell;
    uint32_t weight;
};

/// How the cells along one axis are chosen and mixed.
struct AxisFilter {
    int32_t low = 0;
    int32_t high = 0;
    GridFixed mixFrom = gridOne;  ///< the position within a cell from which the next one is mixed in
    uint32_t weightMask = 0xFF;

    bool mixes() const { return mixFrom < gridOne; }

    /// Mixes everywhere, in steps of 1/64.
    AxisFilter bilinear() const { return {low, high, 0, 0xFC}; }

    /// Mixes only in the last device pixel of a cell.
    AxisFilter softEdged(double pixelsPerCell) const {
        return {low, high, std::max<GridFixed>(gridOne - toGridFixed(1 / pixelsPerCell), 0)};
    }

    int32_t cellAt(GridFixed position) const { return int32_t(std::clamp<GridFixed>(position >> 16, low, high)); }

    Tap tapAt(GridFixed position) const {
        const int32_t cell = cellAt(position);
        const GridFixed fraction = position - cell * gridOne;
        return {cell, fraction >= mixFrom && cell < high ? uint32_t(fraction >> 8) & weightMask : 0};
    }
};

struct Filter {
    AxisFilter columns;
    AxisFilter rows;
    AxisFilter columnsWhereRowsMix;

    static Filter nearest(const ImageGrid& grid, int32_t firstRow, int32_t endRow) {
        const AxisFilter columns{0, grid.columns.cells - 1};
        return {columns, {firstRow, endRow - 1}, columns};
    }

    bool mixes() const { return rows.mixes() || columns.mixes(); }

    Filter bilinear() const { return {columns.bilinear(), rows.bilinear(), columns.bilinear()}; }
};

/// The positions on a grid of the centres of a run of pixels. They have more fraction bits than others, so that a pixel
/// takes the same cell wherever the run begins.
class Walk {
public:
    static Walk along(const ImageGrid& grid, int32_t xStart, int32_t xEnd, int32_t y) {
        const Affine& toCells = grid.invMatrix;
        // Centres are often meant to lie on the border of two cells, and all of them should go the same way.
        constexpr double roundingNoise = 1.0 / 4096;
        const FloatPoint start = toCells.map(FloatPoint{xStart + 0.5, y + 0.5});
        Walk walk;
        walk.u_ = fine(start.x + roundingNoise);
        walk.v_ = fine(start.y + roundingNoise);
        // A step is about a cell at most, unless the image is sheared flat. The bound keeps a run from overflowing.
        walk.stepU_ = fine(std::clamp(toCells.a, -0x1p14, 0x1p14));
        walk.stepV_ = fine(std::clamp(toCells.b, -0x1p14, 0x1p14));
        walk.count_ = size_t(std::max(xEnd - xStart, 0));
        return walk;
    }

    size_t count() const { return count_; }
    bool isLevel() const { return stepV_ == 0; }
    bool takesEachCell() const { return stepU_ == gridOne << extraBits; }

    GridFixed u(size_t index = 0) const { return (u_ + GridFixed(index) * stepU_) >> extraBits; }
    GridFixed v(size_t index = 0) const { return (v_ + GridFixed(index) * stepV_) >> extraBits; }

private:
    static constexpr int extraBits = 12;

    static GridFixed fine(double cells) { return toGridFixed(cells * (1 << extraBits)); }

    GridFixed u_ = 0;
    GridFixed v_ = 0;
    GridFixed stepU_ = 0;
    GridFixed stepV_ = 0;
    size_t count_ = 0;
};

/// Up to four components in the 16-bit lanes of one word, so that they are mixed all at once.
class Lanes {
public:
    explicit Lanes(const uint8_t* cell) {
        uint32_t bytes;
        std::memcpy(&bytes, cell, sizeof bytes);
        lanes_ = (bytes | uint64_t{bytes & 0xFF00FF00} << 24) & lowBytes;
    }

    void mix(Lanes other, uint32_t weight) {
        lanes_ = (lanes_ * (256 - weight) + other.lanes_ * weight) >> 8 & lowBytes;
    }

    void store(uint8_t* out, size_t components) const {
        const auto bytes = uint32_t(lanes_ | lanes_ >> 24);
        std::memcpy(out, &bytes, components);
    }

private:
    static constexpr uint64_t lowBytes = 0x00FF00FF00FF00FF;
    uint64_t lanes_;
};

template <class Count>
Lanes mixInRow(const uint8_t* row, Tap column, Count components) {
    const uint8_t* cell = row + size_t(column.cell) * components;
    Lanes color(cell);
    color.mix(Lanes(cell + components), column.weight);
    return color;
}

template <class Count>
void copyFromRow(const uint8_t* row, AxisFilter columns, const Walk& walk, Count components, uint8_t* out) {
    size_t done = 0;
    const auto copyUpTo = [&](GridFixed end) {
        for (; GridFixed(done) < end; ++done) {
            const int32_t cell = columns.cellAt(walk.u(done));
            std::memcpy(out + done * components, row + size_t(cell) * components, components);
        }
    };
    const auto count = GridFixed(walk.count());
    if (const GridFixed first = walk.u() >> 16; walk.takesEachCell() && first <= columns.high) {
        // The centres of the outermost pixels may lie beside the image.
        copyUpTo(std::min(columns.low - first, count));
        const GridFixed cell = first + GridFixed(done);
        const auto inside = size_t(std::min(count - GridFixed(done), columns.high - cell + 1));
        std::memcpy(out + done * components, row + size_t(cell) * components, inside * components);
        done += inside;
    }
    copyUpTo(count);
}

/// A run that stays at one height of the grid.
template <class Count>
void sampleLevelRun(const GridRows& cells, const Filter& filter, const Walk& walk, Count components, uint8_t* out) {
    const Tap row = filter.rows.tapAt(walk.v());
    const uint8_t* upper = cells.row(row.cell);
    const uint8_t* lower = upper + cells.stride();
    const AxisFilter columns = row.weight ? filter.columnsWhereRowsMix : filter.columns;
    if (!row.weight && !columns.mixes()) return copyFromRow(upper, columns, walk, components, out);

    for (size_t done = 0; done < walk.count(); ++done) {
        const Tap column = columns.tapAt(walk.u(done));
        Lanes color = mixInRow(upper, column, components);
        if (row.weight) color.mix(mixInRow(lower, column, components), row.weight);
        color.store(out + done * components, components);
    }
}

template <class Count>
void sampleSlopingRun(const GridRows& cells, const Filter filter, const Walk walk, Count components, uint8_t* out) {
    const uint8_t* const firstRow = cells.row(filter.rows.low);
    const size_t stride = cells.stride();
    const bool mixes = filter.mixes();
    for (size_t done = 0; done < walk.count(); ++done, out += components) {
        const GridFixed u = walk.u(done), v = walk.v(done);
        const uint8_t* upper = firstRow + size_t(filter.rows.cellAt(v) - filter.rows.low) * stride;
        if (!mixes) {
            std::memcpy(out, upper + size_t(filter.columns.cellAt(u)) * components, components);
            continue;
        }
        const uint32_t rowWeight = filter.rows.tapAt(v).weight;
        const Tap column = (rowWeight ? filter.columnsWhereRowsMix : filter.columns).tapAt(u);
        Lanes color = mixInRow(upper, column, components);
        if (rowWeight) color.mix(mixInRow(upper + stride, column, components), rowWeight);
        color.store(out, components);
    }
}

void sample(const GridRows& cells, const Filter& filter, const Walk& walk, uint8_t* out) {
    withComponentCount(size_t(cells.components()), [&](auto components) {
        if (walk.isLevel()) return sampleLevelRun(cells, filter, walk, components, out);
        sampleSlopingRun(cells, filter, walk, components, out);
    });
}

/// For a device with a palette: 1-bit samples go eight to a byte, 2-bit and 4-bit ones two to a byte.
void samplePacked(const YRipImageState& state, const Filter& filter, const Walk& walk, uint8_t* out) {
    Bytes samples(walk.count());
    sample(*state.outRows, filter, walk, samples.data());
    const auto bits = size_t(state.bpc == 2 ? 4 : state.bpc);
    std::fill_n(out, (samples.size() * bits + 7) / 8, 0);
    for (size_t index = 0; index < samples.size(); ++index)
        out[index * bits / 8] |= uint8_t(samples[index] << (8 - bits - index * bits % 8));
}

bool isFullSize(const ImageGrid& grid) { return grid.columns.scale == gridOne && grid.rows.scale == gridOne; }

bool isMagnified(const ImageGrid& grid) {
    return std::max(grid.matrix.xScale(), grid.matrix.yScale()) >= magnifiedFrom;
}

/// Whether an image whose cells are no larger than pixels lies askew to these, and so has to be mixed.
bool isRotated(const YRipImageState& state, const ImageGrid& grid) {
    return state.target.smooth && !isMagnified(grid) && !YRipMatrixIsAxisAligned(grid.matrix);
}

Filter colorFilter(const YRipImageState& state) {
    const ImageGrid& grid = state.grid;
    Filter filter = Filter::nearest(grid, state.bandFirst, state.rowsDone);
    if (!state.devicePalette.empty()) return filter;

    const bool interpolates = state.interpolate && state.bpc * state.srcComps != 1 && isFullSize(grid);
    if (interpolates || isRotated(state, grid)) return filter.bilinear();

    if (state.target.smooth && isMagnified(grid)) {
        const double xPixels = grid.matrix.xScale(), yPixels = grid.matrix.yScale();
        filter.columns = filter.columns.softEdged(xPixels);
        if (xPixels >= magnifiedFrom) filter.columnsWhereRowsMix = filter.columns;
        if (yPixels >= magnifiedFrom) filter.rows = filter.rows.softEdged(yPixels);
    }
    return filter;
}

/// The cells `first` to `end` - 1 along an axis.
struct CellRange {
    int32_t first;
    int32_t end;

    /// Those that a map from another grid puts under one of its cells.
    static CellRange under(int32_t cell, double scale, double offset, int32_t cells) {
        constexpr double roundingNoise = 1.0 / 4096;
        const auto at = [&](double position) { return int32_t(std::clamp<double>(position, 0, cells)); };
        const int32_t first = std::min(at(std::floor(cell * scale + offset + roundingNoise)), cells - 1);
        return {first, std::max(at(std::ceil((cell + 1) * scale + offset - roundingNoise)), first + 1)};
    }
};

/// A flag for each cell of some rows: whether the mask lets any of it show. A border of zeros surrounds them.
Bytes findVisibleCells(const YRipImageState& state, int32_t firstRow, int32_t endRow) {
    const Affine toMask = state.grid.matrix.then(state.maskGrid.invMatrix);
    std::vector<CellRange> columns;
    for (int32_t column = 0; column < state.grid.columns.cells; ++column)
        columns.push_back(CellRange::under(column, toMask.a, toMask.e, state.maskGrid.columns.cells));

    const size_t stride = columns.size() + 2;
    Bytes visible(stride * size_t(endRow - firstRow + 2));
    uint8_t* flags = visible.data() + stride + 1;
    for (int32_t row = firstRow; row < endRow; ++row, flags += stride) {
        const CellRange rows = CellRange::under(row, toMask.d, toMask.f, state.maskGrid.rows.cells);
        for (int32_t maskRow = rows.first; maskRow < rows.end; ++maskRow) {
            const uint8_t* const opacities = state.maskRows->row(maskRow);
            for (size_t column = 0; column < columns.size(); ++column)
                for (int32_t cell = columns[column].first; cell < columns[column].end; ++cell)
                    flags[column] |= opacities[cell];
        }
    }
    return visible;
}

void sampleColors(const YRipImageState& state, const Walk& walk, uint8_t* out) {
    const Filter filter = colorFilter(state);
    if (state.devicePalette.empty()) return sample(*state.outRows, filter, walk, out);
    samplePacked(state, filter, walk, out);
}

}  // namespace

void coverHiddenCells(const YRipImageState& state, int32_t endRow) {
    if (!state.maskHidesPixels() || !colorFilter(state).mixes()) return;
    const Bytes visible = findVisibleCells(state, state.bandFirst, endRow);
    const int32_t width = state.grid.columns.cells, stride = width + 2;
    const auto components = size_t(state.outComps);
    const uint8_t* flags = visible.data() + stride + 1;
    // A cell is mixed into those before it.
    constexpr std::pair<int32_t, int32_t> neighbours[] = {{-1, 0}, {0, -1}, {-1, -1}, {1, 0}, {0, 1}, {1, 1}};
    for (int32_t y = state.bandFirst; y < endRow; ++y, flags += stride) {
        for (int32_t x = 0; x < width; ++x) {
            if (flags[x]) continue;
            for (const auto& [dx, dy] : neighbours) {
                if (!flags[x + dx + ptrdiff_t(dy) * stride]) continue;
                std::memcpy(state.outRows->row(y) + size_t(x) * components,
                            state.outRows->row(y + dy) + size_t(x + dx) * components, components);
                break;
            }
        }
    }
}

void YRipImageSampleRow(const YRipImageState& state, uint8_t* out, int32_t xStart, int32_t xEnd, int32_t y) {
    sampleColors(state, Walk::along(state.grid, xStart, xEnd, y), out);
}

void YRipImageSampleMaskRow(const YRipImageState& state, uint8_t* out, int32_t xStart, int32_t xEnd, int32_t y) {
    const Filter nearest = Filter::nearest(state.maskGrid, 0, state.maskGrid.rows.cells);
    // Interpolation shifts by half a cell. So wherever the mask and the colours are not treated alike, those that it
    // hides show as a fringe.
    const bool interpolates = (state.maskInterpolate && isFullSize(state.maskGrid)) ||
                              (isRotated(state, state.grid) && isRotated(state, state.maskGrid));
    sample(*state.maskRows, interpolates ? nearest.bilinear() : nearest, Walk::along(state.maskGrid, xStart, xEnd, y),
           out);
}

}  // namespace nimbrel
