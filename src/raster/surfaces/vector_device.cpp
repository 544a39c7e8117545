#include "raster/surfaces/vector_device.h"

#include "raster/surfaces/context_units.h"

namespace nimbrel {

YRipPixel VectorDevice::colorToPixel(std::span<const uint16_t> color) const { return contextPixel(color); }

YRipDeviceColor VectorDevice::pixelToColor(YRipPixel pixel) const { return componentsOf(pixel); }

void VectorDevice::paint(const YRipBlit& blit) {
    const YRipIRect part = paintedArea(blit, bounds());
    if (YRipIRectIsEmpty(part) || blit.mask8 || blit.mask24 || blit.opacity) return;
    if (!blit.source && !blit.mask1) return fillArea(part, blit.pixel);

    DeviceMask mask;
    if (blit.mask1) mask = {rowsOver(part, blit.area, blit.mask1), blit.polarity};
    if (!blit.source) return drawStencil(part, mask, blit.pixel);
    drawImage(part, {.rows = rowsOver(part, blit.area, blit.source)}, blit.mask1 ? &mask : nullptr,
              ImageQuality::Exact);
}

void VectorDevice::paintSpans(const YRipBlit& blit, const YRipSpanList& spans, bool blend) {
    if (blend) return;
    forEachSpanWithin(spans, YRipIRectIntersect(blit.area, bounds()), [&](const YRipSpan& span) {
        YRipBlit run = blit;
        run.area = {span.xStart, span.y + 1, span.xEnd, span.y};
        for (YRipRows* rows : {&run.source, &run.mask1}) {
            rows->x += span.xStart - blit.area.left;
            rows->y += span.y - blit.area.bottom;
        }
        paint(run);
    });
}

bool VectorDevice::readArea(const YRipIRect& /*area*/, const YRipMutableRows& /*out*/) const { return false; }

}  // namespace nimbrel
