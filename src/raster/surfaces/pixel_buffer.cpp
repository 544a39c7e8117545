/*
 * Sizes an image and turns it white; the allocation comes first because the fill has to cover the
 * new memory.
 */
#include "raster/surfaces/pixel_buffer.h"

#include <algorithm>
#include <array>

namespace nimbrel {

void YRipPixelBufferInit(YRipPixelBuffer& buffer, const QCColorSpaceRec* colorSpace, int32_t components, int32_t width,
                         int32_t height) {
    buffer.allocate(components, width, height);
    buffer.colorSpace = colorSpace;
    constexpr uint8_t white = 0xFF;
    buffer.fill(white);
}

}  // namespace nimbrel
