// What devices over a device context hand to it, in its own units.
#pragma once

#include <bit>

#include "platform/device_context.h"
#include "raster/surfaces/blit_area.h"
#include "raster/surfaces/samples.h"

namespace nimbrel {

// Both kinds of rectangle count rows the same way; they differ in which side they call the top.
inline QUDeviceRect toContext(const YRipIRect& rect) { return {rect.left, rect.bottom, rect.right, rect.top}; }
inline YRipIRect toRaster(const QUDeviceRect& rect) { return {rect.left, rect.bottom, rect.right, rect.top}; }

/// The pixel value of a colour is the colour itself, in the bytes of a context's colour.
inline PackedPixel contextPixel(std::span<const uint16_t> color) {
    return std::bit_cast<PackedPixel>(DeviceContext::Color{highByte(color[0]), highByte(color[1]), highByte(color[2])});
}

inline DeviceContext::Color contextColor(PackedPixel pixel) { return std::bit_cast<DeviceContext::Color>(pixel); }

inline DeviceColor componentsOf(PackedPixel pixel) {
    const DeviceContext::Color color = contextColor(pixel);
    return {widen(color.red), widen(color.green), widen(color.blue)};
}

/// The samples of `rows` that land on `part` when they are laid over `area`.
inline DeviceRows rowsOver(const YRipIRect& part, const YRipIRect& area, const PixelRows& rows) {
    return {.data = rows.row(part.bottom - area.bottom),
            .stride = rows.stride,
            .width = part.width(),
            .height = part.height(),
            .firstColumn = static_cast<int32_t>(columnAt(rows, area, part.left))};
}

}  // namespace nimbrel
