#include "raster/surfaces/window_device.h"

#include <bit>

#include "raster/surfaces/blit_area.h"
#include "raster/surfaces/samples.h"

namespace nimbrel {
namespace {

constexpr int bytesPerPixel = 3;

/// Turns R, G, B into B, G, R, or back. The two rows may be the same.
void swapRedAndBlue(const uint8_t* in, uint8_t* out, int32_t count) {
    for (; count > 0; --count, in += bytesPerPixel, out += bytesPerPixel) {
        const uint8_t first = in[0];
        out[0] = in[2];
        out[1] = in[1];
        out[2] = first;
    }
}

/// Both count rows the same way; they differ in which side they call the top.
QUDeviceRect toContext(const YRipIRect& rect) { return {rect.left, rect.bottom, rect.right, rect.top}; }

QUDeviceRect rowOf(const YRipIRect& rect, int32_t y) { return {rect.left, y, rect.right, y + 1}; }

/// Its pixel values are the context's colours.
class WindowDevice final : public YRipDevice {
public:
    explicit WindowDevice(DeviceContext& context) : context_(context) {
        const QUDeviceRect clip = context.clipBox();
        originX = clip.left;
        originY = clip.top;
        width = clip.right - clip.left;
        height = clip.bottom - clip.top;
    }

    YRipPixel colorToPixel(std::span<const uint16_t> color) const override {
        return std::bit_cast<YRipPixel>(
            DeviceContext::Color{highByte(color[0]), highByte(color[1]), highByte(color[2])});
    }

    YRipDeviceColor pixelToColor(YRipPixel pixel) const override {
        const auto color = std::bit_cast<DeviceContext::Color>(pixel);
        return {widen(color.red), widen(color.green), widen(color.blue)};
    }

    void paint(const YRipBlit& blit) override { paintPart(blit, bounds()); }

    void paintSpans(const YRipBlit& blit, const YRipSpanList& spans, bool blend) override {
        if (blend) return;
        for (const YRipSpan& span : spans.spans)
            paintPart(blit, YRipIRectIntersect({span.xStart, span.y + 1, span.xEnd, span.y}, bounds()));
    }

    bool readArea(const YRipIRect& area, const YRipMutableRows& out) const override {
        const YRipIRect part = partMetBy(YRipIRectIntersect(area, bounds()), area, out);
        for (int32_t y = part.bottom; y < part.top && part.left < part.right; ++y) {
            uint8_t* row = bytesAt(out, area, part.left, y, bytesPerPixel);
            context_.readPixels(rowOf(part, y), row, 0);
            swapRedAndBlue(row, row, part.width());
        }
        return true;
    }

private:
    void paintPart(const YRipBlit& blit, const YRipIRect& limit) {
        const YRipIRect part = paintedArea(blit, limit);
        if (YRipIRectIsEmpty(part) || blit.mask1 || blit.mask8 || blit.mask24 || blit.opacity) return;
        if (!blit.source) return context_.fillRect(toContext(part), std::bit_cast<DeviceContext::Color>(blit.pixel));

        row_.resize(static_cast<size_t>(part.width()) * bytesPerPixel);
        for (int32_t y = part.bottom; y < part.top; ++y) {
            swapRedAndBlue(bytesAt(blit.source, blit.area, part.left, y, bytesPerPixel), row_.data(), part.width());
            context_.putImage(rowOf(part, y), row_.data(), 0);
        }
    }

    DeviceContext& context_;
    std::vector<uint8_t> row_;
};

}  // namespace

std::unique_ptr<YRipDevice> YRipWindowDeviceCreate(DeviceContext& context) {
    return std::make_unique<WindowDevice>(context);
}

}  // namespace nimbrel
