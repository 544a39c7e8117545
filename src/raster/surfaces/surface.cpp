/*
 * Works out where device row 0 starts and how rows step: bottom-up, 3 rows of stride 8 start at
 * byte 16 and step by -8.
 */
#include "raster/surfaces/surface.h"

namespace nimbrel {

void PixelSurface::attach(void* pixels, int32_t columns, int32_t rows, ptrdiff_t stride, bool topDown) {
    width = std::max(columns, 0);
    height = std::max(rows, 0);
    // With no rows, the offset would be -stride, outside the buffer.
    firstRow_ = static_cast<uint8_t*>(pixels) + (topDown || height == 0 ? 0 : (height - 1) * stride);
    rowStep_ = topDown ? stride : -stride;
}

void PixelSurface::adopt(std::unique_ptr<uint8_t[]> pixels, int32_t columns, int32_t rows, ptrdiff_t stride) {
    ownedPixels_ = std::move(pixels);
    attach(ownedPixels_.get(), columns, rows, stride);
}

}  // namespace nimbrel
