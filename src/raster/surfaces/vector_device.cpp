/*
 * Reduces blits to the three operations a printer offers: filling an area, stencilling a colour
 * through a one-bit mask, and drawing an image. Span painting cuts a blit into one-row blits and
 * sends each through paint, so both routes share the same tests.
 */
#include "raster/surfaces/vector_device.h"

#include "raster/surfaces/context_units.h"

namespace nimbrel {

PackedPixel VectorDevice::colorToPixel(std::span<const uint16_t> color) const { return contextPixel(color); }

DeviceColor VectorDevice::pixelToColor(PackedPixel pixel) const { return componentsOf(pixel); }

void VectorDevice::paint(const Blit& blit) {
    const YRipIRect part = paintedArea(blit, bounds());
    if (YRipIRectIsEmpty(part) || blit.mask8 || blit.mask24 || blit.opacity) return;
    if (!blit.source && !blit.mask1) return fillArea(part, blit.pixel);

    DeviceMask mask;
    if (blit.mask1) mask = {rowsOver(part, blit.area, blit.mask1), /*paintedBit=*/true};
    if (!blit.source) return drawStencil(part, mask, blit.pixel);
    drawImage(part, {.rows = rowsOver(part, blit.area, blit.source)}, blit.mask1 ? &mask : nullptr);
}

void VectorDevice::paintSpans(const Blit& blit, const YRipSpanList& spans, bool blend) {
    if (blend) return;
    forEachSpanWithin(spans, YRipIRectIntersect(blit.area, bounds()), [&](const YRipSpan& span) {
        Blit run = blit;
        run.area = {span.xStart, span.y + 1, span.xEnd, span.y};
        // The rows' x and y locate the area's corner in the source, so they must move with it: a
        // span that starts 5 columns right of blit.area.left adds 5 to x.
        for (PixelRows* rows : {&run.source, &run.mask1}) {
            rows->x += span.xStart - blit.area.left;
            rows->y += span.y - blit.area.bottom;
        }
        paint(run);
    });
}

bool VectorDevice::readArea(const YRipIRect& /*area*/, const MutablePixelRows& /*out*/) const { return false; }

}  // namespace nimbrel
