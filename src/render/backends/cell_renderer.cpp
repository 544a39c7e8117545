/*
 * Renders a pattern cell into a tile record that can be cached and repeated. On a cache miss,
 * renderedPattern chooses a CellRegion, runs the content into a CellRenderer of that size and
 * takes the tile from it once. The region's matrix places the content in the layer, while its
 * pixel rectangle travels with the tile to say where those pixels belong in the cell.
 */
#include "render/backends/cell_renderer.h"

#include "render/backends/tiling.h"
#include "render/compose/pixel_math.h"
#include "render/frontend/front.h"

namespace nimbrel {
namespace {

// A plane without pixels counts as opaque.
bool YRipAlphaPlaneIsOpaque(const YRipAlphaPlane& plane) {
    for (int32_t y = 0; y < plane.height; ++y)
        if (std::any_of(plane.row(y), plane.row(y) + plane.width, [](uint8_t alpha) { return alpha != 255; }))
            return false;
    return true;
}

void unpremultiply(YRipPixelBuffer& pixels, const YRipAlphaPlane& alpha) {
    for (int32_t y = 0; y < pixels.height; ++y) {
        uint8_t* component = pixels.row(y);
        for (int32_t x = 0; x < pixels.width; ++x)
            for (int32_t k = 0; k < pixels.components; ++k, ++component)
                *component = pixel::unpremultiply(*component, alpha.row(y)[x]);
    }
}

/// The pixels of the cell that some tile shows in `area`; at least one.
YRipIRect neededPixels(YRipPatternCellDesc desc, const FloatMatrix& toDevice, YRipRect deviceBox,
                       const YRipIRect& area) {
    // A box 0.3 pixels wide is treated as the columns from 0 to 1, so that a very thin cell still
    // takes up a pixel.
    if (deviceBox.width() < 1) deviceBox = {0, deviceBox.top, 1, deviceBox.bottom};
    if (deviceBox.height() < 1) deviceBox = {deviceBox.left, 1, deviceBox.right, 0};
    // desc is a copy, so its matrix can be replaced by the one that reaches the pixels in which
    // deviceBox and area are given.
    desc.matrix = toDevice;
    const YRipIRect needed = roundRectOut(YRipCellNeededRect(deviceBox, desc, area));
    // When no tile needs a pixel, a single one is returned, since the caller makes a layer of this
    // size.
    return YRipIRectIsEmpty(needed) ? YRipIRect::at(0, 0, 1, 1) : needed;
}

}  // namespace

YRipIRect cellPixels(const YRipRect& deviceBox) { return roundRectOut({0, deviceBox.height(), deviceBox.width(), 0}); }

// Each side counts as at least one pixel, so a box of 0.1 by 5,000,000 is large, although its true
// area is only 500,000.
bool isLargeCell(const YRipRect& deviceBox) {
    constexpr float largeArea = 4'000'000;  // given
    return std::max(deviceBox.width(), 1.0F) * std::max(deviceBox.height(), 1.0F) >= largeArea;
}

CellRegion CellRegion::shownIn(const YRipPatternCellDesc& desc, const FloatMatrix& toDevice, const YRipIRect& area) {
    const YRipRect box = YRipMatrixTransformRect(desc.box, toDevice);
    // A large cell keeps toDevice as it is, and its pixels are the area counted from the pattern's
    // origin: an area starting at 120 with toDevice.e at 100 gives a left edge of 20.
    if (isLargeCell(box))
        return {toDevice, offsetRect(area, -roundToPixel(toDevice.e), -roundToPixel(toDevice.f)), true};

    const YRipIRect whole = cellPixels(box);
    // One side is enough: in an area of 200 by 100, a cell of 50 by 30 is rendered whole, but one
    // of 250 by 30 only as far as tiles show it.
    const bool exceedsArea = whole.width() > area.width() || whole.height() > area.height();
    return part(desc, toDevice, exceedsArea ? neededPixels(desc, toDevice, box, area) : whole);
}

CellRegion CellRegion::part(const YRipPatternCellDesc& desc, const FloatMatrix& toDevice, const YRipIRect& pixels) {
    const YRipRect box = YRipMatrixTransformRect(desc.box, toDevice);
    const YRipRect offset = YRipIRectToFloat(pixels);
    // Moves the region's corner to (0, 0): with box.left at 40 and pixels.left at 10, everything
    // shifts left by 50.
    return {offsetMatrix(toDevice, -(box.left + offset.left), -(box.bottom + offset.bottom)), pixels};
}

CellRenderer::CellRenderer(const PixelScope& parent, const YRipPatternCellDesc& desc, const CellRegion& region)
    : CompositingRenderer(parent, paramsOutsideText(parent.renderer(), region.matrix),
                          Layer(layerFormat(parent.format().storage, parent.renderer().params.colorSpace,
                                            desc.paintType == PaintType::Colored),
                                region.pixels.width(), region.pixels.height())),
      region_(region) {
    state.transfer = nullptr;  // The finished tile is taken through the functions that are in force where it paints.
    if (!region.large) clipToBox(*this, desc.box);
}

std::shared_ptr<const YRipTileRecord> CellRenderer::takeTile() {
    // Painting prepares just the areas it touches, so the rest of the layer is made ready before
    // its buffers are moved out.
    layer_.prepare(layer_.bounds());
    auto tile = std::make_shared<YRipTileRecord>();
    tile->pixels = std::move(layer_.buffer);
    tile->alpha = std::move(layer_.alpha);
    tile->cellOriginX = region_.pixels.left;
    tile->cellOriginY = region_.pixels.bottom;
    tile->cellLarge = region_.large;
    tile->opaque = YRipAlphaPlaneIsOpaque(tile->alpha);
    // At alpha 255 premultiplied and straight components are equal, so an opaque tile skips the
    // division.
    if (layer_.isPremultiplied() && !tile->opaque) unpremultiply(tile->pixels, tile->alpha);
    return tile;
}

std::optional<PaintPattern> renderedPattern(const PixelScope& scope, const YRipPatternCellDesc& desc, QabObj content,
                                            const FormRunner& run) {
    if (!scope.canNest()) return std::nullopt;
    const FloatMatrix toDevice = desc.matrix.then(scope.renderer().params.baseMatrix);
    // The scope's bounds belong to the key because shownIn may render only the part of the cell
    // that this area shows.
    const CellCache::Key key{ObjKey(content), toDevice, scope.bounds(), scope.renderer().params.colorSpace,
                             /*fewTiles=*/true};
    std::shared_ptr<const YRipTileRecord> tile = scope.cellCache().use(key).tile;
    if (!tile) {
        CellRenderer cell(scope, desc, CellRegion::shownIn(desc, toDevice, scope.bounds()));
        run(cell);
        tile = cell.takeTile();
        scope.cellCache().keep(key, tile);
    }
    return PaintPattern{.desc = desc, .tile = std::move(tile)};
}

}  // namespace nimbrel
