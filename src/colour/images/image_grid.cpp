/*
 * Works out which samples of an image the clip can show and into how many cells they are reduced,
 * and adjusts the matrices of images that are thin or lie along the pixels. layOutGrid maps the
 * clip back to sample positions, has layOutAxis treat columns and rows separately, and joins the
 * results in a matrix from cells to the device. GridRows holds a window of such cells, addressed
 * by their row in the grid.
 */
#include "colour/images/image_grid.h"

#include <cstring>

#include "platform/system.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

int32_t sampleWithin(double position, int32_t size) { return std::clamp(saturate(position), 0, size); }

/// Lays out what can be seen between two positions among `size` samples, each of which covers `pixels` device pixels.
/// No samples when that is nothing.
GridAxis layOutAxis(double visibleFrom, double visibleTo, int32_t size, double pixels) {
    const double scale = std::min(pixels, 1.0);
    // A cell more on each side: those at the ends may lack samples, and smoothing looks at neighbours.
    const double firstCell = std::max(std::floor(visibleFrom * scale) - 1, 0.0);
    const double endCell = std::ceil(visibleTo * scale) + 1;
    // With 1000 samples of a quarter pixel each, of which 100 to 300 are visible, cells 24 to 76
    // are wanted, and these need samples 96 to 304.
    const int32_t first = sampleWithin(std::floor(firstCell / scale), size);
    const int32_t end = sampleWithin(std::ceil(endCell / scale), size);
    // The visible range is tested without its margin, which could reach into an image that lies
    // just outside the clip.
    if (visibleTo <= 0 || visibleFrom >= size || first >= end) return {};

    GridAxis axis{.first = first, .count = end - first, .firstCell = int32_t(firstCell)};
    // A scale that rounded to 0 would put all samples into one cell.
    axis.scale = std::max<GridFixed>(toGridFixed(scale), 1);
    axis.step = toGridFixed(1 / scale);
    // Rounds as cellOf does, so that the last sample falls into the last cell. In the example,
    // sample 303 lies in cell 75, which makes 75 - 24 + 1 = 52 cells.
    axis.cells = std::max(int32_t(((end - 1) * axis.scale + axis.scale / 2) >> 16) - axis.firstCell + 1, 1);
    axis.extent = end * scale - firstCell;
    return axis;
}

/// However an image is turned, the clip bounds its grid. Only one that is sheared flat can have any number of cells.
bool isInProportion(const ImageGrid& grid, const YRipRect& clip) {
    constexpr double cellsForShear = 1 << 25;
    const double longestSide = double{clip.width()} + clip.height();
    return double(grid.columns.cells) * grid.rows.cells <= longestSide * longestSide + cellsForShear;
}

struct PixelRange {
    int32_t first;
    int32_t end;
};

PixelRange touchedPixels(double from, double to) {
    // An edge that is meant to lie on a pixel's border touches only one of its sides.
    constexpr double roundingNoise = 1.0 / 4096;
    PixelRange range{clampToPixel(std::floor(from + roundingNoise)), clampToPixel(std::ceil(to - roundingNoise))};
    // A thin rule would look too heavy on a third pixel.
    constexpr int32_t widthOfRules = 2;
    if (to - from <= widthOfRules && range.end - range.first > widthOfRules) {
        // Something this thin touches three pixels at most, and the end that is covered less is
        // dropped. From 10.7 to 12.4 the range is 10 to 13; as 0.7 is more than 0.6, it becomes 11
        // to 13.
        if (from - range.first > range.end - to)
            ++range.first;
        else
            --range.end;
    }
    return range;
}

}  // namespace

GridFixed toGridFixed(double value) {
    constexpr GridFixed limit = GridFixed{1} << 47;
    return std::clamp(saturate<GridFixed>(value * gridOne + (value < 0 ? -0.5 : 0.5)), -limit, limit);
}

std::optional<ImageGrid> layOutGrid(int32_t width, int32_t height, const Affine& ctm, const YRipRect& clip) {
    // Sample rows count downwards while the unit square's y grows upwards, hence the flip: the top
    // of row 0 lies at y = 1.
    const Affine samplesToDevice = Affine{1.0 / width, 0, 0, -1.0 / height, 0, 1}.then(ctm);
    // The identity only stands in for the inverse of a singular matrix here; such a grid is
    // refused below, where its own matrix has no inverse.
    const Affine deviceToSamples = samplesToDevice.inverse().value_or(Affine{});
    const Extent visible =
        Extent::of(deviceToSamples.map(rectangleCorners(clip.left, clip.bottom, clip.right, clip.top)));
    const double xScale = samplesToDevice.xScale();
    const double yScale = samplesToDevice.yScale();
    const GridAxis columns = layOutAxis(visible.min.x, visible.max.x, std::max(width, 0), xScale);
    const GridAxis rows = layOutAxis(visible.min.y, visible.max.y, std::max(height, 0), yScale);
    if (columns.count == 0 || rows.count == 0) {
        QUDebugLog("\tImageStateInit Fail(%d,%d,%d,%d)\n", columns.first, rows.first + rows.count,
                   columns.first + columns.count, rows.first);
        return std::nullopt;
    }

    const double columnSamples = 1 / std::min(xScale, 1.0), rowSamples = 1 / std::min(yScale, 1.0);
    const Affine cellsToSamples{
        columnSamples, 0, 0, rowSamples, columns.firstCell * columnSamples, rows.firstCell * rowSamples};
    const Affine matrix = cellsToSamples.then(samplesToDevice);
    const std::optional<Affine> inverse = matrix.inverse();
    if (!inverse) return std::nullopt;
    const ImageGrid grid{columns, rows, matrix, *inverse};
    return isInProportion(grid, clip) ? std::optional(grid) : std::nullopt;
}

bool YRipMatrixWidenThin(Affine& ctm) {
    const double width = ctm.xScale();
    const double height = ctm.yScale();
    if ((width >= 1 && height >= 1) || !(width > 0 && height > 0)) return false;
    const double xFactor = (width + 1) / width;
    const double yFactor = (height + 1) / height;
    // The offset keeps the centre in place. A width of 0.2 gives the factor 6 and the offset -2.5,
    // so the width becomes 1.2 and 0.5 stays at 0.5.
    ctm = Affine{xFactor, 0, 0, yFactor, (1 - xFactor) / 2, (1 - yFactor) / 2}.then(ctm);
    return true;
}

void YRipMatrixFitToPixels(Affine& ctm) {
    if (!YRipMatrixIsAxisAligned(ctm)) return;
    const Extent extent = Extent::of(ctm.map(rectangleCorners(0, 0, 1, 1)));
    const PixelRange columns = touchedPixels(extent.min.x, extent.max.x);
    const PixelRange rows = touchedPixels(extent.min.y, extent.max.y);
    const double xFactor = (columns.end - columns.first) / (extent.max.x - extent.min.x);
    const double yFactor = (rows.end - rows.first) / (extent.max.y - extent.min.y);
    // Scaling about the origin moves the lower edges too, so the offsets bring them back to the
    // first pixel of each range.
    ctm =
        ctm.then({xFactor, 0, 0, yFactor, columns.first - extent.min.x * xFactor, rows.first - extent.min.y * yFactor});
}

bool YRipMatrixIsAxisAligned(const Affine& matrix) {
    const auto isZero = [](double value) { return std::abs(value) * gridOne < 1; };
    return (isZero(matrix.b) && isZero(matrix.c)) || (isZero(matrix.a) && isZero(matrix.d));
}

// The spare bytes at the end allow a four-byte read that starts right after the last cell.
GridRows::GridRows(int32_t columns, int32_t components, int32_t rowCount)
    : components_(components),
      stride_(checkedSize(columns, components)),
      bytes_(checkedSize(stride_, rowCount) + 2 * sizeof(uint32_t)) {}

void GridRows::startAt(int32_t gridRow) {
    // Only this one row is kept, and later ones have to be written again. The move must come
    // before `firstRow_` changes, since row() counts from it.
    std::memmove(bytes_.data(), row(gridRow), stride_);
    firstRow_ = gridRow;
}

}  // namespace nimbrel
