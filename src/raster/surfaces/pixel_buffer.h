#pragma once

#include "raster/surfaces/byte_raster.h"

namespace nimbrel {

struct QCColorSpaceRec;

/// An image in memory with 8-bit components, 255 standing for 1.0.
struct YRipPixelBuffer : ByteRaster {
    const QCColorSpaceRec* colorSpace = nullptr;  ///< borrowed from the colour context
};

/// Gives the buffer `width` x `height` pixels of `colorSpace`, which has `components` components, all
/// white. Raises "out of memory".
void YRipPixelBufferInit(YRipPixelBuffer& buffer, const QCColorSpaceRec* colorSpace, int32_t components, int32_t width,
                         int32_t height);

}  // namespace nimbrel
