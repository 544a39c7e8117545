/*
 * Allocates and fills rows of byte components. Rows are padded to a multiple of four bytes; a fill
 * of the whole raster covers the padding too, while a fill of an area leaves it alone. Repeated
 * pixels are written by a separate routine that needs no raster.
 */
#include "raster/surfaces/byte_raster.h"

#include "platform/system.h"
#include "support/checked.h"

#include <algorithm>
#include <cstring>

namespace nimbrel {

void ByteRaster::allocate(int32_t componentCount, int32_t columns, int32_t rows) {
    columns = std::max(columns, 0);
    rows = std::max(rows, 0);
    const size_t rowBytes = (checkedSize(componentCount, columns) + 3) & ~size_t{3};
    // Both sizes are checked before a member changes, so a failure here leaves the raster as it
    // was.
    const size_t total = checkedSize(rowBytes, rows);
    bytes = allocateRasterBlock(total);
    preferHugePages(bytes.get(), total);
    components = componentCount;
    width = columns;
    height = rows;
    stride = static_cast<int32_t>(rowBytes);
}

void ByteRaster::fill(uint8_t value) { std::fill_n(bytes.get(), size(), value); }

void ByteRaster::fill(const YRipIRect& area, uint8_t value) {
    if (empty()) return;
    for (int32_t y = area.bottom; y < area.top; ++y) std::fill_n(at(area.left, y), area.width() * components, value);
}

void fillPixels(uint8_t* out, const uint8_t* pixel, int32_t components, int32_t count) {
    constexpr int32_t seedPixels = 16;
    const auto pixelSize = static_cast<size_t>(components);
    const size_t total = pixelSize * static_cast<size_t>(count);
    if (total == 0) return;
    // Equal neighbours mean that all bytes are the same, as in grey or one-component pixels.
    if (std::equal(pixel + 1, pixel + pixelSize, pixel)) {
        std::memset(out, pixel[0], total);
        return;
    }

    // A few pixels are written one by one; what is there is then doubled by block copies.
    size_t done = 0;
    for (int32_t i = std::min(count, seedPixels); i > 0; --i)
        for (size_t k = 0; k < pixelSize; ++k) out[done++] = pixel[k];
    // For 300 bytes, 48 are seeded, then 48, 96 and the last 108 are copied.
    for (; done < total; done *= 2) std::memcpy(out + done, out, std::min(done, total - done));
}

}  // namespace nimbrel
