// Rendering the cell of a tiling pattern, or a part of it, into pixels.
#pragma once

#include "render/backends/compositing_renderer.h"
#include "render/backends/tiling.h"

namespace nimbrel {

/// The part of a pattern's cell that is given pixels.
struct CellRegion {
    /// As much of the cell as any tile shows in `area`. `toDevice` maps pattern space to the pixels of that area.
    static CellRegion shownIn(const YRipPatternCellDesc& desc, const FloatMatrix& toDevice, const YRipIRect& area);

    /// The given pixels, counted from the corner of the cell's device box.
    static CellRegion part(const YRipPatternCellDesc& desc, const FloatMatrix& toDevice, const YRipIRect& pixels);

    FloatMatrix matrix;  ///< pattern space to the region's pixels
    YRipIRect pixels;    ///< relative to a tile's position
    bool large = false;  ///< the region is the target's area itself, and is not repeated
};

/// The pixels of a whole cell with the given device box, from (0, 0) on.
YRipIRect cellPixels(const YRipRect& deviceBox);

/// Whether a cell is too large to be rendered whole.
bool isLargeCell(const YRipRect& deviceBox);

/// Receives the content of a tiling pattern. An uncoloured cell records only alpha.
class CellRenderer final : public CompositingRenderer {
public:
    CellRenderer(const PixelScope& parent, const YRipPatternCellDesc& desc, const CellRegion& region);

    /// Leaves the renderer without pixels: nothing may be painted afterwards.
    std::shared_ptr<const YRipTileRecord> takeTile();

private:
    CellRegion region_;
};

/// Gives a pattern with its finished tile, for which its content is run once. Nullopt when it is nested too deeply.
std::optional<PaintPattern> renderedPattern(const PixelScope& scope, const YRipPatternCellDesc& desc, QabObj content,
                                            const FormRunner& run);

}  // namespace nimbrel
