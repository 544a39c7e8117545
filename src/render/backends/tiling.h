// Tiling patterns: finished cells, and how they are repeated over the area of a paint.
#pragma once

#include <deque>

#include "objects/access.h"
#include "render/backends/paint_source.h"

namespace nimbrel {

/// A finished cell, or the part of one that can show.
struct YRipTileRecord : PatternTile {
    YRipPixelBuffer pixels;  ///< straight colours; empty for an uncoloured cell
    YRipAlphaPlane alpha;
    int32_t cellOriginX = 0;  ///< from a tile's position to its first pixel
    int32_t cellOriginY = 0;
    bool cellLarge = false;  ///< drawn where it lies and not repeated; its position is the pattern's origin
    bool opaque = false;     ///< every alpha is 255
};

/// Repeats a tile over the rasters of `source`, which start transparent.
void YRipPaintSourceBuild(const PaintPattern& pattern, const YRipTileRecord& tile, PaintSource& source);

/// The same for a pattern whose content has yet to be run.
void YRipPatternSourceRun(const PixelScope& scope, const PaintPattern& pattern, PaintSource& source);

/// The cells that a draw has rendered lately, so that text in a pattern does not run the content for every glyph.
class CellCache {
public:
    /// All that a cell's pixels depend on. An uncoloured cell holds no colour.
    struct Key {
        ObjKey content;
        FloatMatrix matrix;
        YRipIRect area;
        const QCColorSpaceRec* colorSpace = nullptr;
        bool fewTiles = false;

        bool operator==(const Key&) const = default;
    };

    struct Entry {
        Key key;
        int32_t uses = 0;
        std::shared_ptr<const YRipTileRecord> tile;
    };

    /// Counts one more use of a cell, and tells what is known of it.
    Entry use(const Key& key);
    void keep(const Key& key, std::shared_ptr<const YRipTileRecord> tile);

private:
    Entry& entryFor(const Key& key);
    size_t bytesHeld() const;

    std::deque<Entry> entries_;  ///< the newest first
};

}  // namespace nimbrel
