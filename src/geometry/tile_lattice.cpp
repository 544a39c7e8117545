/*
 * Works out which copies of a pattern cell can show in a device rectangle. The constructor maps
 * the rectangle back to ranges of column and row indices, and limitWork then thins these until the
 * number of tiles is acceptable. The header's forEach walks the ranges, gets each place from
 * positionOf and passes over tiles that reachesTarget rejects. YRipCellNeededRect uses such a walk
 * to find how much of the cell is seen at all.
 */
#include "geometry/tile_lattice.h"

namespace nimbrel {
namespace {

/// Covers the rounding of a tile's position and of its size.
constexpr double tileSlack = 2;

/// Keeps the product of two index counts within 64 bits.
constexpr double maxIndexCount = 1 << 30;

// A pattern whose tiles overlap beyond these bounds is thinned out.
constexpr double tilesPerTargetPixel = 8;
constexpr double tilesAlwaysAllowed = 1 << 16;
constexpr double copiesPerTargetPixel = 64;
constexpr double copiesAlwaysAllowed = 1 << 29;

}  // namespace

TileLattice::TileLattice(const YRipPatternCellDesc& desc, const FloatMatrix& patternToDevice, const YRipRect& target)
    : cellBox_(YRipMatrixTransformRect(desc.box, patternToDevice)), target_(target) {
    const FloatPoint xAxis{patternToDevice.a, patternToDevice.b};
    const FloatPoint yAxis{patternToDevice.c, patternToDevice.d};
    columns_.step = desc.xStep * xAxis;
    rows_.step = desc.yStep * yAxis;

    const FloatPoint targetCentre = 0.5 * FloatPoint{target.left + target.right, target.bottom + target.top};
    const FloatPoint toCentre = targetCentre - FloatPoint{cellBox_.left, cellBox_.bottom};
    // A tile is placed by its left bottom corner, so one that starts up to a cell's size before
    // the target can still show.
    const FloatPoint reach{target.width() / 2.0 + cellBox_.width(), target.height() / 2.0 + cellBox_.height()};

    // `toIndex` is the row of the inverse lattice matrix that gives the axis's index.
    const auto coverTarget = [&](Axis& axis, FloatPoint toIndex) {
        const double centre = dot(toIndex, toCentre);
        const double radius = std::abs(toIndex.x) * reach.x + std::abs(toIndex.y) * reach.y;
        axis.cover(centre - radius, centre + radius);
    };
    // Without an inverse, or with a step of zero, an axis keeps its default range, which is index
    // 0 alone.
    if (const double determinant = cross(xAxis, yAxis); determinant != 0) {
        // Crossing an offset with yAxis cancels its row part. With axes (2, 0) and (0, 2) and an
        // xStep of 5, the factor is (0.1, 0): one column for ten pixels.
        if (desc.xStep != 0) coverTarget(columns_, (-1 / (determinant * desc.xStep)) * leftNormal(yAxis));
        if (desc.yStep != 0) coverTarget(rows_, (1 / (determinant * desc.yStep)) * leftNormal(xAxis));
    }
    limitWork();
}

void TileLattice::Axis::cover(double low, double high) {
    first = std::floor(low);
    const double length = std::ceil(high) - first;
    const double stepsPerPixel = 1 / std::max(std::abs(step.x), std::abs(step.y));
    // A step of 0.25 pixels gives a stride of 4. A range from -2.3 to 5.1 then starts at -3 with
    // length 9, and its count of 3 visits -3, 1 and 5.
    stride = std::max({1.0, std::floor(stepsPerPixel), std::ceil(length / maxIndexCount)});
    const double strides = length / stride;
    // A NaN or infinite range fails this test and gives no tiles, so the cast only sees finite
    // values.
    count = strides >= 0 && std::isfinite(strides) ? static_cast<int64_t>(strides) + 1 : 0;
}

void TileLattice::Axis::dropEveryOther() {
    stride *= 2;
    count = (count + 1) / 2;
}

void TileLattice::limitWork() {
    const double targetPixels = static_cast<double>(target_.width()) * target_.height();
    const double pixelsPerTile =
        (std::min(cellBox_.width(), target_.width()) + 1.0) * (std::min(cellBox_.height(), target_.height()) + 1.0);
    // The first limit is on tiles, the second on pixels copied. For a target of 1000 by 1000
    // pixels and a cell at least as large, the second allows 599 tiles.
    const double maxTiles = std::min(tilesAlwaysAllowed + tilesPerTargetPixel * targetPixels,
                                     (copiesAlwaysAllowed + copiesPerTargetPixel * targetPixels) / pixelsPerTile);
    // The negated comparison also holds for a NaN limit, which thins the lattice down to one tile.
    while (count() > 1 && !(static_cast<double>(count()) <= maxTiles))
        (columns_.count > rows_.count ? columns_ : rows_).dropEveryOther();
}

TilePosition TileLattice::positionOf(int64_t column, int64_t row) const {
    const FloatPoint exact = FloatPoint{cellBox_.left, cellBox_.bottom} + columns_.offset(column) + rows_.offset(row);
    return {exact, roundToPixel(exact.x), roundToPixel(exact.y)};
}

bool TileLattice::reachesTarget(const TilePosition& tile) const {
    return tile.exact.x - tileSlack < target_.right && tile.exact.x + cellBox_.width() + tileSlack > target_.left &&
           tile.exact.y - tileSlack < target_.top && tile.exact.y + cellBox_.height() + tileSlack > target_.bottom;
}

YRipRect YRipCellNeededRect(const YRipRect& cell, const YRipPatternCellDesc& desc, const YRipIRect& area) {
    const YRipRect wholeCell{0, std::trunc(cell.height()), std::trunc(cell.width()), 0};
    // Starts inside out, so that the first visible part replaces it in the union. If no tile
    // shows, it is returned like this.
    YRipRect needed{cell.width(), 0, 0, cell.height()};
    const TileLattice lattice(desc, desc.matrix, YRipIRectToFloat(area));
    lattice.forEach([&](const TilePosition& tile) {
        YRipRect shown;
        // Shifting the area by the tile gives it in cell coordinates: an area from 0 to 100 and a
        // tile at 90 show the cell's columns 0 to 10.
        YRipRectIntersect(shown, YRipIRectToFloat(offsetRect(area, -tile.x, -tile.y)), wholeCell);
        if (shown.width() > 0 && shown.height() > 0) needed = united(needed, shown);
    });
    return needed;
}

}  // namespace nimbrel
