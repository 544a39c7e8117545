#pragma once

#include "geometry/rect.h"
#include "raster/surfaces/raster_memory.h"

#include <cstddef>
#include <cstdint>

namespace nimbrel {

/// Owned rows of pixels with one byte per component: what pixel buffers and alpha planes have in common.
/// Row 0 is the first in memory. The origin says where pixel (0, 0) lies in its user's coordinates.
struct ByteRaster {
    int32_t components = 0;
    int32_t width = 0;
    int32_t height = 0;
    int32_t stride = 0;  ///< bytes per row, a multiple of 4
    int32_t originX = 0;
    int32_t originY = 0;
    RasterBlock bytes;

    /// Allocates rows whose content is undefined. Raises "out of memory" for a size that does not fit.
    void allocate(int32_t componentCount, int32_t columns, int32_t rows);

    void fill(uint8_t value);
    /// Sets every byte of `area`, which must lie within bounds().
    void fill(const YRipIRect& area, uint8_t value);

    bool empty() const { return !bytes; }
    size_t size() const { return static_cast<size_t>(stride) * static_cast<size_t>(height); }
    YRipIRect bounds() const { return {originX, originY + height, originX + width, originY}; }

    /// The start of a row, whatever the origin.
    uint8_t* row(int32_t index) { return bytes.get() + static_cast<ptrdiff_t>(index) * stride; }
    const uint8_t* row(int32_t index) const { return bytes.get() + static_cast<ptrdiff_t>(index) * stride; }

    /// The pixel at a position within bounds().
    uint8_t* at(int32_t x, int32_t y) { return row(y - originY) + (x - originX) * components; }
    const uint8_t* at(int32_t x, int32_t y) const { return row(y - originY) + (x - originX) * components; }
};

/// Sets `count` pixels of `components` bytes each to `pixel`.
void fillPixels(uint8_t* out, const uint8_t* pixel, int32_t components, int32_t count);

}  // namespace nimbrel
