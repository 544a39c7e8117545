#pragma once

#include <nimbrel/platform.h>

/// What a QUDeviceContext points to. Every call is cut to the clip box. Rows of pixels are blue, green and red bytes,
/// the top row first, and start at the left top corner of the rectangle that comes with them.
struct QUDeviceContextRec {
    struct alignas(4) Color {
        uint8_t red = 0;
        uint8_t green = 0;
        uint8_t blue = 0;
        uint8_t unused = 0;
    };

    virtual ~QUDeviceContextRec() = default;

    virtual QUDeviceRect clipBox() const = 0;
    virtual void fillRect(const QUDeviceRect& rect, Color color) = 0;
    virtual void putImage(const QUDeviceRect& rect, const uint8_t* rows, ptrdiff_t stride) = 0;
    virtual void readPixels(const QUDeviceRect& rect, uint8_t* rows, ptrdiff_t stride) const = 0;

    int32_t resolution = 0;  ///< dots per inch
};

namespace nimbrel {

using DeviceContext = QUDeviceContextRec;

}  // namespace nimbrel
