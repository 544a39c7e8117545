// What a renderer paints on, and the operations by which it does.
#pragma once

#include "geometry/rect.h"
#include "raster/scan/span_list.h"

#include <array>
#include <cstddef>
#include <optional>
#include <span>

namespace nimbrel {

/// A pixel in a device's own layout: its bytes in memory order, the first in the low byte.
using PackedPixel = uint32_t;

/// 16-bit components, 65535 standing for 1.0, in the order of the device's colour model.
using DeviceColor = std::array<uint16_t, 4>;

/// Which device colour space a target is in.
enum class ColorModel : uint8_t { Gray, RGB, CMYK };

/// Borrowed rows that are laid over a device rectangle. Device row y + r meets row `y` + r of these.
template <class Byte>
struct BasicPixelRows {
    Byte* data = nullptr;  ///< row 0; null for "none"
    ptrdiff_t stride = 0;  ///< may be zero or negative
    int32_t x = 0;         ///< the pixel that lands on the rectangle's first pixel. Where these are negative,
    int32_t y = 0;         ///< the device pixels without a counterpart are left alone.

    explicit operator bool() const { return data != nullptr; }
    Byte* row(int32_t offset) const { return data + (static_cast<ptrdiff_t>(y) + offset) * stride; }
};
using PixelRows = BasicPixelRows<const uint8_t>;
using MutablePixelRows = BasicPixelRows<uint8_t>;

/// One painting operation: `pixel`, or the samples of `source`, through any masks and an opacity. `mask8` and `mask24`
/// may act together.
///
/// A weight w moves a stored value d towards s by (s - d) w >> 8.
struct Blit {
    YRipIRect area;
    PackedPixel pixel = 0;
    PixelRows source{};  ///< R, G, B bytes, painted in place of `pixel`
    PixelRows mask1{};   ///< one bit per pixel, the high bit first; excludes the other masks
    PixelRows mask8{};   ///< one byte of coverage per pixel
    PixelRows mask24{};  ///< coverage for each of R, G and B; a device that cannot use all three takes their average
    std::optional<int32_t> opacity{};  ///< 0 to 255
};

/// A drawing target. Operations are cut to the device and never fail.
class YRipDevice {
public:
    YRipDevice(const YRipDevice&) = delete;
    YRipDevice& operator=(const YRipDevice&) = delete;
    virtual ~YRipDevice() = default;

    /// Components 0 to 2 of `color` are taken as red, green and blue on every device.
    virtual PackedPixel colorToPixel(std::span<const uint16_t> color) const = 0;
    virtual DeviceColor pixelToColor(PackedPixel pixel) const = 0;

    virtual void paint(const Blit& blit) = 0;

    /// Paints the parts of `blit.area` that `spans` cover. With `blend`, a span's coverage is its opacity;
    /// otherwise the coverage is ignored. Much faster than one paint() for each span.
    virtual void paintSpans(const Blit& blit, const YRipSpanList& spans, bool blend) = 0;

    /// Copies an area to `out` as R, G, B bytes. False, with `out` untouched, when the device cannot be read.
    virtual bool readArea(const YRipIRect& area, const MutablePixelRows& out) const = 0;

    void fillRect(const YRipIRect& area, PackedPixel pixel) { paint({.area = area, .pixel = pixel}); }
    void putRows(const YRipIRect& area, const PixelRows& source) { paint({.area = area, .source = source}); }

    YRipIRect bounds() const { return YRipIRect::at(originX, originY, width, height); }

    ColorModel colorModel = ColorModel::RGB;
    int32_t originX = 0;  ///< not zero only on a window
    int32_t originY = 0;
    int32_t width = 0;
    int32_t height = 0;
    bool isVector = false;
    bool isPostScript = false;
    bool isMask = false;  ///< records where paint falls, not its colour
    bool isMemory = false;
    bool hasThreeSamples = false;  ///< uses the three samples of `mask24` one by one
    double xResolution = 0;        ///< dots per inch; known for printers only
    double yResolution = 0;

protected:
    YRipDevice() = default;
};

}  // namespace nimbrel
