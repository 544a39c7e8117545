/*
 * Checks which tiles of a repeating pattern are placed for a target area. The tiles found are
 * compared with a plain search over all nearby steps, then steps and boxes that are tiny, zero,
 * huge or not numbers show that the work stays bounded.
 */
#include "geometry/tile_lattice.h"

#include <set>

#include "common/testing.h"

namespace nimbrel::test {
namespace {

using Positions = std::set<std::pair<int32_t, int32_t>>;

Positions tilesOf(const YRipPatternCellDesc& desc, const YRipRect& target) {
    Positions positions;
    TileLattice(desc, desc.matrix, target).forEach([&](TilePosition tile) { positions.emplace(tile.x, tile.y); });
    return positions;
}

TEST(TileLattice, FindsEveryTileThatMeetsTheTarget) {
    const YRipRect target{-20, 35, 40, -15};
    for (const FloatMatrix& matrix :
         {FloatMatrix{}, FloatMatrix{1, 0, 0, -1, 3, 7}, FloatMatrix{0.75F, 0.5F, -1, 1.25F, 9, 4}}) {
        const YRipPatternCellDesc desc{.box = {2, 14, 11, 5}, .xStep = 12, .yStep = 7, .matrix = matrix};
        const Positions found = tilesOf(desc, target);
        for (int i = -20; i <= 20; ++i) {
            for (int j = -20; j <= 20; ++j) {
                // The step is taken before the matrix, so the lattice is scaled and slanted along
                // with the cell.
                const FloatMatrix shift{.e = i * desc.xStep, .f = j * desc.yStep};
                const YRipRect box = YRipMatrixTransformRect(desc.box, shift.then(matrix));
                if (!YRipRectsOverlap(box, target)) continue;
                // Only missing tiles fail; extra ones are allowed. A tile's position is the left
                // and bottom of its mapped box, with halves rounded up.
                EXPECT_TRUE(found.contains({int(std::floor(box.left + 0.5)), int(std::floor(box.bottom + 0.5))}));
            }
        }
    }
}

TEST(TileLattice, WorkIsBoundedByTheTarget) {
    const YRipRect target{0, 30, 30, 0};
    // Stepping 1e-20 at a time across 30 would never end, yet each of the 900 pixels must get its
    // tile.
    const Positions dense = tilesOf({.box = {0, 1, 1, 0}, .xStep = 1e-20F, .yStep = 0.3F}, target);
    for (int pixel = 0; pixel < 30 * 30; ++pixel) ASSERT_TRUE(dense.contains({pixel % 30, pixel / 30})) << pixel;

    // A step of 0 gives a single column instead of endless tiles in one place.
    EXPECT_EQ(tilesOf({.box = {0, 5, 5, 0}, .xStep = 0, .yStep = 20}, target), (Positions{{0, 0}, {0, 20}}));

    const YRipPatternCellDesc hostile[] = {
        {.box = {-1e30F, 1e30F, 1e30F, -1e30F}, .xStep = 1, .yStep = 1},
        {.box = {0, 1, 1, 0}, .xStep = 1, .yStep = 1, .matrix = {1, 1, 1, 1.000001F}},
        {.box = {0, NAN, 1, 0}, .xStep = NAN, .yStep = INFINITY},
    };
    for (const auto& desc : hostile) EXPECT_LT(TileLattice(desc, desc.matrix, target).count(), 100000);
}

TEST(TileLattice, NeededPartOfALargeCell) {
    const YRipPatternCellDesc desc{.box = {0, 100, 100, 0}, .xStep = 200, .yStep = 200};
    // The area spans 230 to 250 across and -110 to -60 upwards. One step right and one down, that
    // is 30 to 50 and 90 to 140 in the cell, cut off at its top of 100.
    EXPECT_EQ(YRipCellNeededRect(desc.box, desc, YRipIRect::at(230, -110, 20, 50)), (YRipRect{30, 100, 50, 90}));
    // From 120 to 140 lies in the empty space between the cells, which end at 100 and start again
    // at 200.
    EXPECT_LE(YRipCellNeededRect(desc.box, desc, YRipIRect::at(120, 0, 20, 20)).width(), 0);
}

}  // namespace
}  // namespace nimbrel::test
