// Painting a tiling pattern tile by tile.
#include "content/display_list/path_ops.h"
#include "content/draw/colours.h"
#include "content/draw/forms.h"
#include "content/draw/paths.h"
#include "geometry/stroke.h"

namespace nimbrel {
namespace {

/// Beyond these counts, one rendered cell is cheaper.
constexpr int64_t mostTilesOfSmallCells = 64, mostTilesOfLargeCells = 4096;
/// The same for all paints of a draw that share a pattern.
constexpr int64_t mostTilesOfPattern = 1024;

// Takes a box in device units; 2000 by 2000 is just large enough.
bool QDPatternCellIsLarge(const YRipRect& deviceBox) {
    constexpr float largeArea = 4e6f;  // given
    return deviceBox.width() * deviceBox.height() >= largeArea;
}

// A stroke stands out from its path, so the box grows by its reach on each side. Without that,
// tiles under the outer edge of the line would be missed.
YRipRect deviceBoxOf(const YRipRenderer& renderer, const PathElement& path, PaintSide side) {
    const float reach = side == PaintSide::Stroke ? float(strokeReach(renderer.state)) : 0;
    return widenRect(YRipMatrixTransformRect(QDOpBufferBounds(path.ops), YRipGetCTM(renderer)), reach, reach);
}

// Narrows the clip to what the path would have painted. The caller must have saved the renderer's
// state, because only clipsAsFills is put back here.
void clipToSide(YRipRenderer& renderer, const PathElement& path, PaintSide side) {
    const ScopeExit restore(
        [&, before = std::exchange(renderer.clipsAsFills, true)] { renderer.clipsAsFills = before; });
    loadPath(renderer, path);
    FillRule rule = path.paint.fillRule();
    if (side == PaintSide::Stroke) {
        if (YRipLineIsThin(renderer.state, thinLine::halfPixel)) YRipSetHalfPixelWidth(renderer.state);
        YRipPath outline;
        YRipStrokeToOutline(renderer.path, outline, renderer.state, renderer.params.antialias, /*outlineThin=*/true);
        if (YRipPathIsEmpty(outline)) YRipPathMoveTo(outline, 0, 0);  // An empty path would not clip at all.
        renderer.path = std::move(outline);
        // The rule of the path is meant for its interior. The outline of a stroke can overlap
        // itself, and even-odd would leave holes there.
        rule = FillRule::NonZero;
    }
    YRipSetClipRule(renderer, rule);
    YRipClip(renderer);
}

/// An uncoloured pattern strokes and fills in the colour that it was selected with.
QDContentGState stateInsideCell(const ContentColor& color, const YRipPatternCellDesc& desc) {
    // A coloured pattern keeps these defaults, so nothing of the invoking state leaks into its
    // cell.
    QDContentGState state;
    if (desc.paintType == PaintType::Uncolored) {
        state.fill = state.stroke = solidColorOf(color);
        state.glyphNoColor = true;
    }
    return state;
}

}  // namespace

// Returns false when the pattern should be painted another way. Each such exit comes before the
// renderer is changed, so the caller can start afresh; true means that this route has been taken,
// even if an abort cut it short.
bool QDDrawTilingPatternDirect(const Painter& painter, const QDContentGState& state, const PathElement& path,
                               PaintSide side) {
    YRipRenderer& renderer = painter.renderer;
    const ContentColor& color = colorOf(state, side);
    const YRipPatternCellDesc desc = QDPatternGetCellDesc(color);
    // A step that rounds to 0 in fixed point would never get from one tile to the next.
    if (FloatToQUFixed(desc.xStep) == 0 || FloatToQUFixed(desc.yStep) == 0) return false;

    const FloatMatrix patternToDevice = desc.matrix.then(YRipGetBaseMatrix(renderer));
    const TileLattice lattice(desc, patternToDevice, deviceBoxOf(renderer, path, side));
    const bool large = QDPatternCellIsLarge(lattice.cellBox());
    if (!large && painter.style.tileRoute == TileRoute::ForLargeCells) return false;
    if (lattice.count() > (large ? mostTilesOfLargeCells : mostTilesOfSmallCells)) return false;
    // The sum grows even when the paint is refused. With 1000 tiles run, a paint of 30 makes 1030
    // and is turned down, and so are later paints of small cells with this pattern.
    if (!large && (painter.session.tilesRun[ObjKey(color.pattern)] += lattice.count()) > mostTilesOfPattern)
        return false;

    const QDContentGState cellState = stateInsideCell(color, desc);
    // Must come before the clip, as it takes back the clip, the alpha and the CTM on return.
    const SavedRenderState saved(renderer);
    clipToSide(renderer, path, side);
    // The tiles stand in for the stroke, so the fill side takes over its opacity.
    if (side == PaintSide::Stroke) YRipSetAlpha(renderer, renderer.state.strokeAlpha, PaintSide::Fill);
    lattice.forEach([&](const TilePosition& tile) {
        if (painter.session.poll.askIfDue()) return;
        // The pattern's matrix already places the lattice's own cell, so a tile is moved only by
        // its distance from that one: a cell at left 100 and a tile at 150 give a shift of 50.
        renderer.state.ctm = offsetMatrix(patternToDevice, float(tile.exact.x - lattice.cellBox().left),
                                          float(tile.exact.y - lattice.cellBox().bottom));
        OpenGroup group(renderer, {.transparency = true, .isolated = true, .bbox = desc.box});
        if (group) QDContentRunForm(painter, color.pattern, group.renderer(), nullObj, &cellState);
        group.end();
    });
    return true;
}

}  // namespace nimbrel
