// Devices over a host's bitmaps: one for each pixel format.
#pragma once

#include "raster/surfaces/device.h"

#include <memory>

namespace nimbrel {

/// A device over a bitmap in memory. Device row 0 is the last row of the buffer, unless it is said otherwise.
class PixelSurface : public YRipDevice {
public:
    uint8_t* row(int32_t y) const { return firstRow_ + y * rowStep_; }

    /// The pixels from (x, y) on, as rows for another device. Meaningful for the R, G, B layout.
    PixelRows rowsAt(int32_t x, int32_t y) const { return {firstRow_, rowStep_, x, y}; }
    MutablePixelRows mutableRowsAt(int32_t x, int32_t y) { return {firstRow_, rowStep_, x, y}; }

    /// Attaches the caller's buffer, which must outlive the surface.
    void attach(void* pixels, int32_t columns, int32_t rows, ptrdiff_t stride, bool topDown = false);

    /// Attaches a buffer that the surface keeps.
    void adopt(std::unique_ptr<uint8_t[]> pixels, int32_t columns, int32_t rows, ptrdiff_t stride);

private:
    uint8_t* firstRow_ = nullptr;
    ptrdiff_t rowStep_ = 0;
    std::unique_ptr<uint8_t[]> ownedPixels_;
};

using SurfacePtr = std::unique_ptr<PixelSurface>;

/// The layout of a bitmap with red, green and blue in bit fields of a little-endian pixel.
struct BitFieldDesc {
    uint32_t width = 0;
    uint32_t height = 0;
    uint32_t bytesPerPixel = 0;  ///< 1 to 4
    uint32_t stride = 0;         ///< 0: rows padded to 4 bytes
    uint32_t redBits = 0;        ///< 1 to 8, like the other two
    uint32_t redShift = 0;
    uint32_t greenBits = 0;
    uint32_t greenShift = 0;
    uint32_t blueBits = 0;
    uint32_t blueShift = 0;
    uint16_t topDown = 0;  ///< not 0: device row 0 is the first in memory
};
static_assert(sizeof(BitFieldDesc) == 44);

// The creators answer null for a null buffer. A stride of 0 is taken as it is unless a default is named.

/// Bytes R, G, B. Default stride: rows padded to 4 bytes.
SurfacePtr YRipSurfaceCreateRGB24(void* buffer, int32_t width, int32_t height, int32_t stride);
/// The same over a black buffer of its own, and able to use three-sample coverage. Null when memory is short.
SurfacePtr YRipSurfaceCreateRGB24Owned(int32_t width, int32_t height);
/// Bytes B, G, R, able to use three-sample coverage. Default stride: rows padded to 4 bytes.
SurfacePtr YRipSurfaceCreateBGR24(void* buffer, int32_t width, int32_t height, int32_t stride);
/// Bytes C, M, Y, K: complemented R, G, B with no black. Default stride: 4 x width.
SurfacePtr YRipSurfaceCreateCMYK32(void* buffer, int32_t width, int32_t height, int32_t stride);
/// 16-bit pixels with five bits each of red (highest), green and blue.
SurfacePtr YRipSurfaceCreateRGB555(void* buffer, int32_t width, int32_t height, int32_t stride);
/// Null for a descriptor that breaks its own limits. Rows of 5-5-5 and 5-6-5 pixels are dithered.
SurfacePtr YRipSurfaceCreateBitField(void* buffer, const BitFieldDesc& desc);
/// One byte of gray.
SurfacePtr YRipSurfaceCreateGray8(void* buffer, int32_t width, int32_t height, int32_t stride);
/// One bit of dithered gray, set for white.
SurfacePtr YRipSurfaceCreateHalftone1(void* buffer, int32_t width, int32_t height, int32_t stride);
/// One bit, set where anything is painted. It reads unmasked source rows as a 1-bit bitmap.
SurfacePtr YRipSurfaceCreateMono1(void* buffer, int32_t width, int32_t height, int32_t stride);
/// One byte: the union of all coverage painted.
SurfacePtr YRipSurfaceCreateMask8(void* buffer, int32_t width, int32_t height, int32_t stride);

}  // namespace nimbrel
