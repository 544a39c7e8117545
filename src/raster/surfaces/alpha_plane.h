#pragma once

#include "raster/surfaces/byte_raster.h"

namespace nimbrel {

/// One byte of alpha, shape or mask value per pixel, 255 standing for full.
struct YRipAlphaPlane : ByteRaster {};

/// Gives the plane `width` x `height` bytes of `value`. Raises "out of memory".
inline void YRipAlphaPlaneInit(YRipAlphaPlane& plane, int32_t width, int32_t height, uint8_t value = 0) {
    plane.allocate(1, width, height);
    plane.fill(value);
}

}  // namespace nimbrel
