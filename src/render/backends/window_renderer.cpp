/*
 * Draws into a 24-bit surface the size of the band's bounds and copies only the band's rectangles
 * to the window. The surface starts white, or with the window's present pixels if the parameters
 * ask for a backdrop. A flush leaves the surface as it is, so drawing can go on and be flushed
 * again.
 */
#include "render/backends/window_renderer.h"

#include "support/error.h"

namespace nimbrel {
namespace {

SurfacePtr whiteSurfaceOver(const YRipIRect& area) {
    SurfacePtr surface = YRipSurfaceCreateRGB24Owned(area.width(), area.height());
    require(surface != nullptr, error::OutOfMemory);
    constexpr DeviceColor white{fullComponent, fullComponent, fullComponent};
    surface->fillRect(surface->bounds(), surface->colorToPixel(white));
    return surface;
}

}  // namespace

WindowRenderer::WindowRenderer(YRipDevice& window, const QDDrawParams& drawParams, QCColorContext* context, Band band)
    : WindowRenderer(whiteSurfaceOver(band.bounds), window, drawParams, context, band) {}

// The base class needs the surface before any member exists, so it comes in as an argument. Moving
// the pointer afterwards does not move the surface itself. `band` is a reference so that its
// bounds can be read before it is moved.
WindowRenderer::WindowRenderer(SurfacePtr surface, YRipDevice& window, const QDDrawParams& drawParams,
                               QCColorContext* context, Band& band)
    : DirectRenderer(window, *surface, shiftedTo(drawParams, band.bounds), context),
      surface_(std::move(surface)),
      band_(std::move(band)) {
    if (params.backdrop) window.readArea(band_.bounds, surface_->mutableRowsAt(0, 0));
}

void WindowRenderer::flush() {
    for (const YRipIRect& rect : band_.rects)
        device->putRows(rect, surface_->rowsAt(rect.left - band_.bounds.left, rect.bottom - band_.bounds.bottom));
}

}  // namespace nimbrel
