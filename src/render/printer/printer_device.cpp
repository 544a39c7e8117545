/*
 * Passes the calls of a VectorDevice on to a DeviceContext, with colours and rectangles converted
 * to the context's own forms. Fills and clips are rounded to whole pixels on the way, while
 * strokes keep their exact points. The object counts its open saves, so that its destructor can
 * hand the context back in the state in which it came.
 */
#include "render/printer/printer_device.h"

#include <cmath>

#include "raster/surfaces/context_units.h"
#include "support/error.h"

namespace nimbrel {
namespace {

/// A context draws between whole pixels only.
DevicePath wholePixels(DevicePath path) {
    // Points that are whole already stay as they are, so rounding in YRipPathToDevice() first does
    // no harm.
    for (DevicePoint& point : path.points) point = {std::floor(point.x + 0.5), std::floor(point.y + 0.5)};
    return path;
}

class PrinterDevice final : public VectorDevice {
public:
    // This save belongs to the device itself and is the one that `saves_` starts with.
    explicit PrinterDevice(DeviceContext& context) : context_(context) {
        width = context.width;
        height = context.height;
        xResolution = yResolution = context.resolution;
        context_.save();
    }

    /// The clip belongs to the host again, who may print more on the same sheet. A draw that fails leaves saves open.
    ~PrinterDevice() override {
        while (saves_-- > 0) attempt([&] { context_.restore(); });
    }

    void save() override {
        context_.save();
        // Counted after the call, so that a save that throws is not undone later.
        ++saves_;
    }
    void restore() override {
        context_.restore();
        --saves_;
    }

    void clipPath(const DevicePath& path, DeviceFillRule rule) override { context_.clipPath(wholePixels(path), rule); }

    void fillPath(const DevicePath& path, DeviceFillRule rule, PackedPixel pixel) override {
        context_.fillPath(wholePixels(path), rule, contextColor(pixel));
    }

    // Not rounded here: YRipPathToDevice() has done so, except for ShapeUse::Curve, whose
    // fractions have to survive.
    void strokePath(const DevicePath& path, const DevicePen& pen, PackedPixel pixel) override {
        context_.strokePath(path, pen, contextColor(pixel));
    }

    void drawImage(const YRipIRect& target, const DeviceImage& image, const DeviceMask* mask) override {
        context_.drawImage(toContext(target), image, mask);
    }

    void drawStencil(const YRipIRect& target, const DeviceMask& mask, PackedPixel pixel) override {
        context_.drawStencil(toContext(target), mask, contextColor(pixel));
    }

private:
    void fillArea(const YRipIRect& area, PackedPixel pixel) override {
        context_.fillRect(toContext(area), contextColor(pixel));
    }

    DeviceContext& context_;
    int32_t saves_ = 1;
};

}  // namespace

std::unique_ptr<VectorDevice> YRipPrinterDeviceCreate(DeviceContext& context) {
    return std::make_unique<PrinterDevice>(context);
}

}  // namespace nimbrel
