// Painting on a printer with pixels, where it cannot draw a shape by itself: images, and areas filled with a pattern.
#pragma once

#include "raster/surfaces/bit_mask.h"
#include "raster/surfaces/vector_device.h"
#include "render/backends/paint_source.h"
#include "render/backends/pixel_scope.h"
#include "render/frontend/shared_operations.h"
#include "support/call_bounds.h"

namespace nimbrel {

/// Calls `visit(band)` for strips that together make up `area`, each small enough for a buffer.
template <class Visit>
void forEachBand(const YRipIRect& area, Visit visit) {
    constexpr int32_t mostPixels = 1 << 21;
    if (YRipIRectIsEmpty(area)) return;
    forEachStrip(area, std::max(1, mostPixels / area.width()), [&](const YRipIRect& band) {
        checkTime();
        visit(band);
    });
}

/// Where an image lies. One along the device's axes covers every pixel that it touches.
Quad cornersOf(const ImageGrid& grid);

inline YRipIRect magnified(const YRipIRect& area, ResolutionFactors factors) {
    return {area.left * factors.x, area.top * factors.y, area.right * factors.x, area.bottom * factors.y};
}

/// The printer's view of a mask whose set bits paint.
inline DeviceMask deviceMask(const YRipBitMask& mask) {
    return {{mask.bits.data(), mask.stride, mask.width, mask.height}, /*paintedBit=*/true};
}

/// The printer's view of a buffer with red, green and blue.
inline DeviceImage deviceImage(const ByteRaster& pixels) {
    return {.rows = {pixels.bytes.get(), pixels.stride, pixels.width, pixels.height}};
}

/// Sets the bits, from column `x` on, whose byte is not zero.
void YRipBitMaskFromRow(YRipBitMask& mask, int32_t x, int32_t row, std::span<const uint8_t> bytes);

/// Fills `spans` with the pattern of a paint.
void YRipDeviceFillSpansWithPattern(const PixelScope& scope, VectorDevice& device, const YRipPaint& paint,
                                    const YRipSpanList& spans);

/// Draws what `spans` leave of an image that has been read whole, on a device that is clipped to the image. A stencil
/// is painted with `paint`.
void YRipDeviceDrawImage(const PixelScope& scope, VectorDevice& device, const YRipImageState& image,
                         const YRipSpanList& spans, const YRipPaint& paint, ResolutionFactors factors = {});

}  // namespace nimbrel
