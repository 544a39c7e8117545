// An image is never unpacked at more than the device's resolution. The part of it that the clip can show (its box) is
// reduced to a grid whose cells cover at least one device pixel each, and pixels take their colours from that grid.
// The cells are counted from the image's corner, so that all tiles of a page see the same ones.
#pragma once

#include <algorithm>
#include <vector>

#include "geometry/affine.h"
#include "support/bytes.h"

namespace nimbrel {

/// Positions on a grid have 16 fraction bits, and 48 whole ones so that no image is too large for them.
using GridFixed = int64_t;
constexpr GridFixed gridOne = 1 << 16;

GridFixed toGridFixed(double value);

/// The columns or the rows of a grid.
struct GridAxis {
    int32_t first = 0;      ///< the first sample of the box
    int32_t count = 0;      ///< samples in the box
    int32_t firstCell = 0;  ///< the cell of the whole image that the grid starts with
    int32_t cells = 0;
    GridFixed scale = gridOne;  ///< cells per sample, at most 1
    GridFixed step = gridOne;   ///< samples per cell
    double extent = 0;          ///< the size of the box in cells; the last cell may reach beyond it

    // Samples are counted from the first of the box, and cells from the first of the grid.

    /// The cell into which a sample falls.
    int32_t cellOf(int32_t sample) const {
        const GridFixed cell = ((first + GridFixed(sample)) * scale + scale / 2) >> 16;
        return int32_t(std::clamp<GridFixed>(cell - firstCell, 0, cells - 1));
    }

    /// The sample that stands for a cell where samples are picked.
    int32_t sampleOf(int32_t cell) const {
        const GridFixed sample = (firstCell + GridFixed(cell)) * step >> 16;
        return int32_t(std::clamp<GridFixed>(sample - first, 0, count - 1));
    }

    bool isReduced() const { return cells < count; }
    bool operator==(const GridAxis&) const = default;
};

struct ImageGrid {
    GridAxis columns;
    GridAxis rows;
    Affine matrix;  ///< from cells, counted from the corner of the box, to the device
    Affine invMatrix;
};

/// Lays out the grid of `width` x `height` samples that `ctm` places as the unit square. None when nothing of them
/// lies in `clip`, or the matrix is singular or, for a huge image, nearly so.
std::optional<ImageGrid> layOutGrid(int32_t width, int32_t height, const Affine& ctm, const YRipRect& clip);

/// Grows an image that is less than a pixel wide or high by one pixel each way, about its centre, so that it cannot
/// fall between the pixels. Tells whether it did.
bool YRipMatrixWidenThin(Affine& ctm);

/// Stretches an image that lies along the device's axes over every pixel that it touches, so that pictures fill their
/// page and the lines at their edges are as wide as all others.
void YRipMatrixFitToPixels(Affine& ctm);

/// Whether the rows and columns run along the device's axes, to 16 fraction bits.
bool YRipMatrixIsAxisAligned(const Affine& matrix);

/// Successive rows of a grid, with one byte for each component of a cell.
class GridRows {
public:
    GridRows(int32_t columns, int32_t components, int32_t rowCount);

    int32_t components() const { return components_; }
    size_t stride() const { return stride_; }

    /// Any cell, and the one after the last, may be read as four bytes.
    const uint8_t* row(int32_t gridRow) const { return bytes_.data() + size_t(gridRow - firstRow_) * stride_; }
    uint8_t* row(int32_t gridRow) { return bytes_.data() + size_t(gridRow - firstRow_) * stride_; }

    /// Drops the rows before `gridRow` to make room for those after it.
    void startAt(int32_t gridRow);

private:
    int32_t components_;
    size_t stride_;
    int32_t firstRow_ = 0;
    Bytes bytes_;
};

}  // namespace nimbrel
