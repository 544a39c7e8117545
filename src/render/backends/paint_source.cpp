/*
 * Turns a paint into something that can be composited over an area: a plain colour, or rasters
 * rendered from a pattern. The rasters start out clear, and then a shading, a prepared pattern or
 * a recorded tile is drawn into them according to the pattern's kind. Transfer functions are
 * applied on each of these routes, to the solid colour, to the finished pixels or inside the
 * shading renderer.
 */
#include "render/backends/paint_source.h"

#include "colour/shadings/shading.h"
#include "raster/surfaces/bit_mask.h"
#include "render/backends/pixel_scope.h"
#include "render/backends/tiling.h"
#include "render/frontend/front.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

void clearOver(ByteRaster& raster, const YRipIRect& area, int32_t components) {
    raster.allocate(components, area.width(), area.height());
    raster.fill(0);
    raster.originX = area.left;
    raster.originY = area.bottom;
}

void buildShading(const PixelScope& scope, const PaintPattern& pattern, const YRipIRect& area, PaintSource& source) {
    // Leaving here keeps the alpha at zero, so a shading that cannot be set up paints nothing.
    if (!pattern.shading || !YRipShadingInit(*pattern.shading)) return;
    YRipBitMask painted;
    const bool needsMask = !pattern.shading->coversEverything();
    if (needsMask) YRipBitMaskInit(painted, area.width(), area.height());
    // The pixels are empty when the scope records no colour; the shading then gives only its
    // shape.
    scope.renderShading(*pattern.shading, pattern.matrix, area, source.pixels.empty() ? nullptr : &source.pixels,
                        needsMask ? &painted : nullptr);
    YRipBitMaskToAlpha(painted, source.alpha);
}

void transferPixels(YRipPixelBuffer& pixels, const TransferTables& tables) {
    // Works on the used part of each row: 10 pixels of 3 components are 30 bytes, whatever the
    // stride.
    for (int32_t y = 0; y < pixels.height; ++y)
        applyTransfer(tables, pixels.components, {pixels.row(y), size_t(pixels.width * pixels.components)});
}

void buildPattern(const PixelScope& scope, const PaintPattern& pattern, const YRipIRect& area, PaintSource& source) {
    checkTime();
    // Zero alpha is the result wherever the pattern paints nothing, and also when no branch below
    // applies.
    clearOver(source.alpha, area, 1);
    if (pattern.isColored() && scope.recordsColor()) {
        clearOver(source.pixels, area, scope.format().components);
        source.pixels.colorSpace = scope.format().colorSpace;
    }

    // Returns before the transfer step, because `renderShading` already passes the transfer
    // functions on; going through it would apply them twice.
    if (pattern.kind == PatternKind::Shading) return buildShading(scope, pattern, area, source);

    if (pattern.kind == PatternKind::Prepared)
        YRipPatternSourceRun(scope, pattern, source);
    else if (const auto* tile = dynamic_cast<const YRipTileRecord*>(pattern.tile.get()))
        YRipPaintSourceBuild(pattern, *tile, source);
    if (scope.renderer().state.transfer) transferPixels(source.pixels, *scope.renderer().state.transfer);
}

}  // namespace

PaintSource YRipPaintSourcePrepare(const PixelScope& scope, const YRipIRect& area, const YRipPaint& paint) {
    PaintSource source{.color = paint.color};
    // Changes the copy in `source`, so the caller's paint can be prepared again for another strip.
    YRipApplyTransfer(scope.renderer(), scope.renderer().params.colorSpace, source.color);
    if (paint.pattern) buildPattern(scope, *paint.pattern, area, source);
    return source;
}

}  // namespace nimbrel
