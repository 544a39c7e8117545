// Where the cells of a tiling pattern fall on the device.
#pragma once

#include "geometry/matrix.h"
#include "support/call_bounds.h"

namespace nimbrel {

enum class PaintType : int32_t { Colored = 1, Uncolored = 2 };

/// The cell of a tiling pattern.
struct YRipPatternCellDesc {
    PaintType paintType = PaintType::Colored;
    int32_t tilingType = 1;
    YRipRect box;     ///< in pattern space
    float xStep = 0;  ///< not negative
    float yStep = 0;  ///< not negative
    FloatMatrix matrix;

    bool operator==(const YRipPatternCellDesc&) const = default;
};

/// Where a tile lies: the left bottom corner of its cell's device box.
struct TilePosition {
    FloatPoint exact;
    int32_t x = 0;  ///< rounded to the nearest pixel
    int32_t y = 0;
};

/// The tiles of a pattern that can show in a device rectangle. Their number is bounded by the rectangle's pixels:
/// tiles closer than a pixel are stepped over, and a step of zero gives one tile in its direction.
class TileLattice {
public:
    /// `patternToDevice` is the descriptor's matrix times the base matrix.
    TileLattice(const YRipPatternCellDesc& desc, const FloatMatrix& patternToDevice, const YRipRect& target);

    /// The device box of the cell at the pattern's origin.
    const YRipRect& cellBox() const { return cellBox_; }

    /// The size of the index ranges, which reach about one tile beyond the target on every side.
    int64_t count() const { return columns_.count * rows_.count; }

    /// Calls `visit` with the TilePosition of each tile, column by column.
    template <class Visit>
    void forEach(Visit visit) const {
        TilePosition previous{{}, INT32_MAX, INT32_MAX};
        for (int64_t i = 0; i < columns_.count; ++i) {
            for (int64_t j = 0; j < rows_.count; ++j) {
                checkTime();
                const TilePosition tile = positionOf(i, j);
                if (!reachesTarget(tile) || (tile.x == previous.x && tile.y == previous.y)) continue;
                previous = tile;
                visit(tile);
            }
        }
    }

private:
    /// The indices first, first + stride, ... along one lattice vector.
    struct Axis {
        FloatPoint step;
        double first = 0;
        double stride = 1;
        int64_t count = 1;

        void cover(double low, double high);
        void dropEveryOther();
        FloatPoint offset(int64_t index) const { return (first + stride * static_cast<double>(index)) * step; }
    };

    void limitWork();
    TilePosition positionOf(int64_t column, int64_t row) const;
    bool reachesTarget(const TilePosition& tile) const;

    YRipRect cellBox_;
    YRipRect target_;
    Axis columns_;
    Axis rows_;
};

/// The part of a cell that any tile shows in `area`, in pixels from the left bottom corner of the cell's device
/// rectangle `cell`. Its left is not below its right when no tile shows.
YRipRect YRipCellNeededRect(const YRipRect& cell, const YRipPatternCellDesc& desc, const YRipIRect& area);

}  // namespace nimbrel
