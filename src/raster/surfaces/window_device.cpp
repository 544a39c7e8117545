/*
 * Presents the clip box of a device context as a raster device. Both ways of painting end in
 * paintPart, which cuts the blit to a limit and then draws its rows as an image or fills a
 * rectangle. No pixels are kept here, so reading goes back to the context, which must outlive the
 * device.
 */
#include "raster/surfaces/window_device.h"

#include "raster/surfaces/context_units.h"

namespace nimbrel {
namespace {

constexpr int bytesPerPixel = 3;

class WindowDevice final : public YRipDevice {
public:
    explicit WindowDevice(DeviceContext& context) : context_(context) {
        // The clip box is read once, so a later change to the context's clip does not move the
        // device.
        const YRipIRect clip = toRaster(context.clipBox());
        originX = clip.left;
        originY = clip.bottom;
        width = clip.width();
        height = clip.height();
    }

    PackedPixel colorToPixel(std::span<const uint16_t> color) const override { return contextPixel(color); }
    DeviceColor pixelToColor(PackedPixel pixel) const override { return componentsOf(pixel); }

    void paint(const Blit& blit) override { paintPart(blit, bounds()); }

    void paintSpans(const Blit& blit, const YRipSpanList& spans, bool blend) override {
        if (blend) return;
        // The blit keeps its own area and only the limit shrinks to the span, so its source rows
        // need no shifting.
        for (const YRipSpan& span : spans.spans)
            paintPart(blit, YRipIRectIntersect({span.xStart, span.y + 1, span.xEnd, span.y}, bounds()));
    }

    bool readArea(const YRipIRect& area, const MutablePixelRows& out) const override {
        const YRipIRect part = partMetBy(YRipIRectIntersect(area, bounds()), area, out);
        if (!YRipIRectIsEmpty(part))
            context_.readPixels(toContext(part), bytesAt(out, area, part.left, part.bottom, bytesPerPixel), out.stride);
        return true;
    }

private:
    void paintPart(const Blit& blit, const YRipIRect& limit) {
        const YRipIRect part = paintedArea(blit, limit);
        if (YRipIRectIsEmpty(part) || blit.mask1 || blit.mask8 || blit.mask24 || blit.opacity) return;
        if (blit.source)
            context_.drawImage(toContext(part), {.rows = rowsOver(part, blit.area, blit.source)});
        else
            context_.fillRect(toContext(part), contextColor(blit.pixel));
    }

    DeviceContext& context_;
};

}  // namespace

std::unique_ptr<YRipDevice> YRipWindowDeviceCreate(DeviceContext& context) {
    return std::make_unique<WindowDevice>(context);
}

}  // namespace nimbrel
