#pragma once

#include "raster/surfaces/alpha_plane.h"
#include "raster/surfaces/pixel_buffer.h"
#include "render/frontend/state.h"

namespace nimbrel {

class PixelScope;

/// What one painting operation takes its colour from. The rasters are placed by their origins.
struct PaintSource {
    QCColorValue color;      ///< after the transfer functions; it counts where there are no pixels
    YRipPixelBuffer pixels;  ///< the straight colours of a coloured pattern; otherwise empty
    YRipAlphaPlane alpha;    ///< where a pattern paints; empty for a solid colour
};

/// Makes a paint ready for `area`, which is not empty: a pattern is rendered over it.
PaintSource YRipPaintSourcePrepare(const PixelScope& scope, const YRipIRect& area, const YRipPaint& paint);

/// Calls `visit(strip)` for strips of so many rows that together make up `area`.
template <class Visit>
void forEachStrip(const YRipIRect& area, int32_t rows, Visit visit) {
    for (int32_t bottom = area.bottom; bottom < area.top; bottom += rows)
        visit(YRipIRect{area.left, std::min(bottom + rows, area.top), area.right, bottom});
}

/// Cuts the area of a shading into strips, whose buffers stay small enough for the processor's cache. There are only a
/// few, because a mesh is walked once for each.
template <class Visit>
void forEachShadingStrip(const YRipIRect& area, Visit visit) {
    constexpr int32_t leastPixels = 1 << 16;
    constexpr int32_t mostStrips = 16;
    forEachStrip(area, 1 + std::max(leastPixels / area.width(), area.height() / mostStrips), visit);
}

/// Calls `visit(source, part)` for parts that together make up `area`, which is not empty.
template <class Visit>
void forEachPaintSource(const PixelScope& scope, const YRipIRect& area, const YRipPaint& paint, Visit visit) {
    const auto visitPart = [&](const YRipIRect& part) { visit(YRipPaintSourcePrepare(scope, part, paint), part); };
    if (paint.pattern && paint.pattern->kind == PatternKind::Shading)
        forEachShadingStrip(area, visitPart);
    else
        visitPart(area);
}

}  // namespace nimbrel
