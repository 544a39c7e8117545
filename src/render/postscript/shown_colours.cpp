/*
 * Gives each hidden cell of a masked image the colour of the nearest shown one, by two sweeps over
 * the grid. A sweep offers a hidden cell the colours of neighbours it has already visited, and a
 * byte per cell records how many steps away the present colour was found. Shown cells stay at
 * distance 0, so they keep their own colour.
 */
#include "render/postscript/shown_colours.h"

namespace nimbrel {
namespace {

struct Range {
    int32_t first, end;
};

/// The cells of a mask's axis that lie over a cell of the image's.
Range cellsOver(int32_t cell, double scale, double offset, int32_t count) {
    // Keeps rounding errors from drawing in another cell: with scale 2, cell 3 gives 6 to 8 even
    // if its end comes out as 8.0000001.
    constexpr double rounding = 1e-3;
    const auto [from, to] = std::minmax({scale * cell + offset, scale * (cell + 1) + offset});
    // Yields at least one cell within the axis, which needs a count of 1 or more.
    const double first = std::clamp(std::floor(from + rounding), 0.0, count - 1.0);
    return {int32_t(first), int32_t(std::clamp(std::ceil(to - rounding), first + 1, double(count)))};
}

class ColourSpreader {
public:
    explicit ColourSpreader(const YRipImageState& image)
        : image_(image),
          toMask_(image.grid.matrix.then(image.maskGrid.invMatrix)),
          width_(image.grid.columns.cells),
          height_(image.grid.rows.cells),
          colours_(*image.outRows),
          distances_(size_t(width_) * size_t(height_)) {}

    /// Once on, from the left and from above, and once back, from the right and from below.
    GridRows spread() {
        // If only column 2 of a lone row of five is shown, the distances are 255 255 0 1 2 after
        // this sweep and 2 1 0 1 2 after the next.
        for (int32_t row = 0; row < height_; ++row)
            for (int32_t column = 0; column < width_; ++column) {
                if (isShown(column, row)) continue;
                distanceAt(column, row) = farthest;
                if (column > 0) take(column, row, column - 1, row);
                if (row > 0) take(column, row, column, row - 1);
            }
        for (int32_t row = height_; row-- > 0;)
            for (int32_t column = width_; column-- > 0;) {
                if (column + 1 < width_) take(column, row, column + 1, row);
                if (row + 1 < height_) take(column, row, column, row + 1);
            }
        return std::move(colours_);
    }

private:
    static constexpr uint8_t farthest = 255;

    uint8_t& distanceAt(int32_t column, int32_t row) {
        return distances_[size_t(row) * size_t(width_) + size_t(column)];
    }

    // One non-zero mask cell is enough. Only scales and offsets are used, so the grids must not be
    // turned against each other.
    bool isShown(int32_t column, int32_t row) const {
        const Range columns = cellsOver(column, toMask_.a, toMask_.e, image_.maskGrid.columns.cells);
        const Range rows = cellsOver(row, toMask_.d, toMask_.f, image_.maskGrid.rows.cells);
        for (int32_t y = rows.first; y < rows.end; ++y) {
            const uint8_t* opacities = image_.maskRows->row(y);
            if (std::any_of(opacities + columns.first, opacities + columns.end, std::identity())) return true;
        }
        return false;
    }

    /// Takes on the colour of a neighbour that is nearer to one that is shown.
    void take(int32_t column, int32_t row, int32_t fromColumn, int32_t fromRow) {
        // An int, as 255 + 1 would wrap to 0 in a byte. Cells out of reach keep their own colour.
        const int distance = distanceAt(fromColumn, fromRow) + 1;
        if (distance >= distanceAt(column, row)) return;
        distanceAt(column, row) = uint8_t(distance);
        const auto size = size_t(colours_.components());
        std::copy_n(colours_.row(fromRow) + size_t(fromColumn) * size, size, colours_.row(row) + size_t(column) * size);
    }

    const YRipImageState& image_;
    Affine toMask_;
    int32_t width_, height_;
    GridRows colours_;
    Bytes distances_;
};

}  // namespace

GridRows spreadShownColours(const YRipImageState& image) { return ColourSpreader(image).spread(); }

}  // namespace nimbrel
