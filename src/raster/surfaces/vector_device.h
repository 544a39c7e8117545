#pragma once

#include "platform/device_context.h"
#include "raster/surfaces/device.h"

namespace nimbrel {

/// A printer, which takes shapes and images rather than pixels. Its pixel values are the colours of a device context,
/// and its coordinates and images are those of one too.
class VectorDevice : public YRipDevice {
public:
    virtual void save() = 0;
    virtual void restore() = 0;
    virtual void clipPath(const DevicePath& path, DeviceFillRule rule) = 0;

    virtual void fillPath(const DevicePath& path, DeviceFillRule rule, PackedPixel pixel) = 0;
    virtual void strokePath(const DevicePath& path, const DevicePen& pen, PackedPixel pixel) = 0;

    virtual void drawImage(const YRipIRect& target, const DeviceImage& image, const DeviceMask* mask) = 0;
    virtual void drawStencil(const YRipIRect& target, const DeviceMask& mask, PackedPixel pixel) = 0;

    PackedPixel colorToPixel(std::span<const uint16_t> color) const override;
    DeviceColor pixelToColor(PackedPixel pixel) const override;

    /// Paints a colour or an image, both through a one-bit mask if there is one. Coverage, opacity and reading back are
    /// beyond a printer.
    void paint(const Blit& blit) override;
    void paintSpans(const Blit& blit, const YRipSpanList& spans, bool blend) override;
    bool readArea(const YRipIRect& area, const MutablePixelRows& out) const override;

protected:
    VectorDevice() { isVector = true; }

    virtual void fillArea(const YRipIRect& area, PackedPixel pixel) = 0;
};

}  // namespace nimbrel
