#pragma once

#include "raster/surfaces/device.h"

namespace nimbrel {

/// The part of `area` that has a counterpart in `rows`: all of it, unless they start at a negative position.
template <class Byte>
YRipIRect partMetBy(YRipIRect part, const YRipIRect& area, const BasicPixelRows<Byte>& rows) {
    if (rows.x < 0) part.left = std::max(part.left, area.left - rows.x);
    if (rows.y < 0) part.bottom = std::max(part.bottom, area.bottom - rows.y);
    return part;
}

/// The pixels of a device that an operation can touch. The result may be inverted when there are none.
inline YRipIRect paintedArea(const Blit& blit, const YRipIRect& deviceBounds) {
    YRipIRect part = YRipIRectIntersect(blit.area, deviceBounds);
    for (const PixelRows* rows : {&blit.source, &blit.mask1, &blit.mask8, &blit.mask24})
        part = partMetBy(part, blit.area, *rows);
    return part;
}

/// The column of `rows` that lands on device column x when they are laid over `area`.
template <class Byte>
ptrdiff_t columnAt(const BasicPixelRows<Byte>& rows, const YRipIRect& area, int32_t x) {
    return ptrdiff_t{rows.x} + x - area.left;
}

/// The bytes of `rows` that land on device pixel (x, y).
template <class Byte>
Byte* bytesAt(const BasicPixelRows<Byte>& rows, const YRipIRect& area, int32_t x, int32_t y, int bytesPerPixel) {
    return rows.row(y - area.bottom) + bytesPerPixel * columnAt(rows, area, x);
}

}  // namespace nimbrel
