/*
 * Sets up a pixel buffer with one value throughout, and fills rectangles of it with a colour.
 */
#include "render/surfaces/pixel_buffer.h"

#include <algorithm>
#include <array>

#include "render/surfaces/samples.h"

namespace nimbrel {

void YRipPixelBufferInit(YRipPixelBuffer& buffer, const QCColorSpaceRec* colorSpace, int32_t components, int32_t width,
                         int32_t height, uint8_t value) {
    // The storage must exist before it is filled, so allocate comes first.
    buffer.allocate(components, width, height);
    buffer.colorSpace = colorSpace;
    buffer.fill(value);
}

void YRipPixelBufferFillRect(YRipPixelBuffer& buffer, int32_t x, int32_t y, int32_t width, int32_t height,
                             const uint16_t* color) {
    const YRipIRect area = YRipIRectIntersect(YRipIRect::at(x, y, width, height), buffer.bounds());
    // The rectangle is cut to the buffer, so one that lies partly or wholly outside is allowed.
    if (buffer.empty() || YRipIRectIsEmpty(area)) return;

    std::array<uint8_t, 64> pixel;
    // `color` must hold one 16-bit value for each component of the buffer. They are reduced to
    // bytes once, not for each row.
    std::transform(color, color + buffer.components, pixel.begin(), highByte);
    for (int32_t row = area.bottom; row < area.top; ++row)
        fillPixels(buffer.at(area.left, row), pixel.data(), buffer.components, area.width());
}

}  // namespace nimbrel
