/*
 * Fills a paint's source with the repeated cell of a pattern. A request either runs the content
 * again for each tile that shows, over just the visible part, or renders the cell once, keeps it
 * in the draw's cache and copies it to each lattice position. The choice rests on the size of the
 * cell, on how much of the pattern the area spans and on how often the same key has been used.
 * Both ways end in the same copy step, where painted pixels of a later tile replace those of an
 * earlier one.
 */
#include "render/backends/tiling.h"

#include <cstring>

#include "raster/surfaces/component_count.h"
#include "render/backends/cell_renderer.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

// Entries count against this even when they hold no tile yet and serve only to count uses.
constexpr size_t maxCachedCells = 64;
// 64 MiB of colour and alpha together, checked after a tile has been added, so the total can pass
// it for a moment.
constexpr size_t maxCachedBytes = size_t{64} << 20;

/// After this many small paints, rendering the whole cell once is cheaper than going on with its parts.
constexpr int32_t usesBeforeWholeCell = 4;

/// Tiles that overlap more than this lattice size implies are not run one by one.
constexpr int64_t maxLatticeOfParts = 64;

/// Copies the pixels that the tile has painted.
void copyPainted(const uint8_t* from, const uint8_t* alphas, int32_t count, int32_t componentCount, uint8_t* to) {
    withComponentCount(size_t(componentCount), [=](auto components) {
        for (size_t i = 0; i < size_t(count); ++i)
            if (alphas[i] != 0) std::memcpy(to + i * components, from + i * components, components);
    });
}

/// Lays a tile, with its first pixel at (x, y), over what the source holds.
void YRipTileCopy(const YRipTileRecord& tile, int32_t x, int32_t y, PaintSource& source) {
    const YRipIRect area = YRipIRectIntersect(offsetRect(tile.alpha.bounds(), x, y), source.alpha.bounds());
    if (YRipIRectIsEmpty(area)) return;
    const int32_t count = area.width();
    checkTime();
    // Zero turns the colour copy off: an uncoloured cell, or one whose component count differs
    // from the source's, contributes its alpha alone.
    const int32_t components = tile.pixels.components == source.pixels.components ? tile.pixels.components : 0;

    for (int32_t row = area.bottom; row < area.top; ++row) {
        const uint8_t* alphas = tile.alpha.at(area.left - x, row - y);
        uint8_t* alphasOut = source.alpha.at(area.left, row);
        // Alpha is replaced, not blended: 128 over 255 gives 128, while 0 over 255 leaves 255.
        for (int32_t i = 0; i < count; ++i) alphasOut[i] = alphas[i] != 0 ? alphas[i] : alphasOut[i];
        if (components == 0) continue;

        const uint8_t* from = tile.pixels.at(area.left - x, row - y);
        uint8_t* to = source.pixels.at(area.left, row);
        if (tile.opaque)
            std::copy_n(from, count * components, to);
        else
            copyPainted(from, alphas, count, components, to);
    }
}

TileLattice latticeOver(const PaintPattern& pattern, const PaintSource& source) {
    return {pattern.desc, pattern.matrix, YRipIRectToFloat(source.alpha.bounds())};
}

/// Whether the area spans at most one step of the pattern in both directions.
bool hasFewTiles(const PaintPattern& pattern, const YRipIRect& area) {
    // Measured in pattern space, where the steps are defined. Under a matrix that scales by 3, an
    // area 25 pixels wide spans 8.33 units and fits an xStep of 10. It may still straddle a
    // boundary, so more than one tile can show.
    const YRipRect extent = YRipMatrixTransformRect(YRipIRectToFloat(area), YRipMatrixInvert(pattern.matrix));
    return extent.width() <= pattern.desc.xStep && extent.height() <= pattern.desc.yStep;
}

/// Null when the content did not run to its end.
std::shared_ptr<const YRipTileRecord> runCell(const PixelScope& scope, const PaintPattern& pattern,
                                              const CellRegion& region, bool snapRects) {
    CellRenderer cell(scope, pattern.desc, region);
    cell.snapRects = snapRects;
    return pattern.run(cell) ? cell.takeTile() : nullptr;
}

/// Runs the content once for each tile that shows, and only over the part that does.
void runVisibleParts(const PixelScope& scope, const PaintPattern& pattern, const TileLattice& lattice,
                     PaintSource& source) {
    const YRipIRect cell = cellPixels(lattice.cellBox());
    lattice.forEach([&](const TilePosition& tile) {
        // The source is moved into the tile's own coordinates. For a tile at x = 100, a source of
        // 0 to 120 becomes -100 to 20, and a cell of 0 to 50 has only 0 to 20 run. Adding the
        // tile's position puts the part back. A part whose content fails is left out and the
        // others still run.
        const YRipIRect part = YRipIRectIntersect(cell, offsetRect(source.alpha.bounds(), -tile.x, -tile.y));
        if (YRipIRectIsEmpty(part)) return;
        if (const auto pixels =
                runCell(scope, pattern, CellRegion::part(pattern.desc, pattern.matrix, part), /*snapRects=*/true))
            YRipTileCopy(*pixels, tile.x + part.left, tile.y + part.bottom, source);
    });
}

}  // namespace

void YRipPaintSourceBuild(const PaintPattern& pattern, const YRipTileRecord& tile, PaintSource& source) {
    const auto copyTo = [&](int32_t x, int32_t y) {
        YRipTileCopy(tile, x + tile.cellOriginX, y + tile.cellOriginY, source);
    };
    if (tile.cellLarge)
        copyTo(roundToPixel(pattern.matrix.e), roundToPixel(pattern.matrix.f));
    else
        latticeOver(pattern, source).forEach([&](const TilePosition& position) { copyTo(position.x, position.y); });
}

void YRipPatternSourceRun(const PixelScope& scope, const PaintPattern& pattern, PaintSource& source) {
    if (!pattern.run || !scope.canNest()) return;
    const bool fewTiles = hasFewTiles(pattern, source.alpha.bounds());
    // The scope's bounds belong to the key because they decide which region of the cell is
    // rendered, and `fewTiles` because it decides whether rectangles are snapped.
    const CellCache::Key key{ObjKey(pattern.content), pattern.matrix, scope.bounds(),
                             scope.renderer().params.colorSpace, fewTiles};
    CellCache::Entry known = scope.cellCache().use(key);

    const TileLattice lattice = latticeOver(pattern, source);
    // The present use is already counted, so with few tiles the first four paints go in parts and
    // the fifth renders the whole cell. A large cell prefers parts every time, but a lattice of
    // more than 64 overrules either preference.
    const bool prefersParts = isLargeCell(lattice.cellBox()) || (fewTiles && known.uses <= usesBeforeWholeCell);
    if (prefersParts && lattice.count() <= maxLatticeOfParts) return runVisibleParts(scope, pattern, lattice, source);

    if (!known.tile) {
        const CellRegion region = CellRegion::shownIn(pattern.desc, pattern.matrix, scope.bounds());
        known.tile = runCell(scope, pattern, region, fewTiles);
        // Nothing is kept after a failure, so the next paint with this key runs the content again.
        if (!known.tile) return;
        scope.cellCache().keep(key, known.tile);
    }
    YRipPaintSourceBuild(pattern, *known.tile, source);
}

CellCache::Entry CellCache::use(const Key& key) {
    Entry& entry = entryFor(key);
    ++entry.uses;
    // Returned as a copy, which stays valid if the entry is dropped before the caller has finished
    // with it.
    return entry;
}

void CellCache::keep(const Key& key, std::shared_ptr<const YRipTileRecord> tile) {
    // The entry is looked up anew, and made again if it has gone since `use`. One entry stays
    // however large it is. The loop may drop the tile just stored, which the caller can still
    // paint through its own shared pointer.
    entryFor(key).tile = std::move(tile);
    while (entries_.size() > 1 && bytesHeld() > maxCachedBytes) entries_.pop_back();
}

CellCache::Entry& CellCache::entryFor(const Key& key) {
    // A hit does not move the entry, so entries are dropped in the order they were made, not by
    // their last use.
    if (const auto found = std::ranges::find(entries_, key, &Entry::key); found != entries_.end()) return *found;
    if (entries_.size() == maxCachedCells) entries_.pop_back();
    return entries_.emplace_front(Entry{key});
}

size_t CellCache::bytesHeld() const {
    size_t bytes = 0;
    for (const Entry& entry : entries_)
        if (entry.tile) bytes += entry.tile->pixels.size() + entry.tile->alpha.size();
    return bytes;
}

}  // namespace nimbrel
