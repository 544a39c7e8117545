// Rendering the cell of a tiling pattern, or a part of it, into pixels.
#pragma once

#include "render/backends/compositing_renderer.h"

namespace nimbrel {

/// The part of a pattern's cell that is given pixels.
struct CellRegion {
    /// As much of the cell as any tile shows in `area`. `toDevice` maps pattern space to the pixels of that area.
    static CellRegion shownIn(const YRipPatternCellDesc& desc, const YRipMatrix& toDevice, const YRipIRect& area);

    /// The given pixels, counted from the corner of the cell's device box.
    static CellRegion part(const YRipPatternCellDesc& desc, const YRipMatrix& toDevice, const YRipIRect& pixels);

    YRipMatrix matrix;   ///< pattern space to the region's pixels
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
    CellRenderer(const RasterRenderer& parent, const YRipPatternCellDesc& desc, const CellRegion& region);

    /// Leaves the renderer without pixels: nothing may be painted afterwards.
    YRipPattern takeTile() override;

private:
    YRipPatternCellDesc desc_;
    CellRegion region_;
};

}  // namespace nimbrel
