// The device context over a host's bitmap.
#include <algorithm>
#include <cstring>
#include <new>

#include "platform/device_context.h"

namespace nimbrel {
namespace {

constexpr ptrdiff_t bytesPerPixel = 3;

/// Never inverted.
QUDeviceRect intersection(const QUDeviceRect& a, const QUDeviceRect& b) {
    // Rectangles that do not meet give an empty one: if `a` ends at 10 and `b` starts at 20, left
    // and right both become 20.
    const int32_t left = std::max(a.left, b.left);
    const int32_t top = std::max(a.top, b.top);
    return {left, top, std::max(left, std::min(a.right, b.right)), std::max(top, std::min(a.bottom, b.bottom))};
}

// Draws straight into the host's memory, which it neither copies nor frees, so the pixels must
// outlive the context. Every access to them goes through `forEachRow`, which is where clipping
// happens.
class BitmapContext final : public DeviceContext {
public:
    BitmapContext(void* pixels, ptrdiff_t stride, const QUDeviceRect& clipBox, int32_t dotsPerInch)
        : pixels_(static_cast<uint8_t*>(pixels)), stride_(stride), clipBox_(clipBox) {
        resolution = dotsPerInch;
    }

    QUDeviceRect clipBox() const override { return clipBox_; }

    void fillRect(const QUDeviceRect& rect, Color color) override {
        // The bitmap stores blue first.
        const uint8_t pixel[] = {color.blue, color.green, color.red};
        forEachRow(rect, 0, [&](uint8_t* row, ptrdiff_t, size_t size) {
            for (size_t offset = 0; offset < size; offset += sizeof pixel)
                std::memcpy(row + offset, pixel, sizeof pixel);
        });
    }

    void putImage(const QUDeviceRect& rect, const uint8_t* rows, ptrdiff_t stride) override {
        forEachRow(rect, stride,
                   [&](uint8_t* row, ptrdiff_t offset, size_t size) { std::memcpy(row, rows + offset, size); });
    }

    void readPixels(const QUDeviceRect& rect, uint8_t* rows, ptrdiff_t stride) const override {
        forEachRow(rect, stride,
                   [&](uint8_t* row, ptrdiff_t offset, size_t size) { std::memcpy(rows + offset, row, size); });
    }

private:
    /// Gives `visit` each clipped row of `rect`: its bytes in the bitmap, their offset in the caller's rows, their
    /// number.
    template <class Visit>
    void forEachRow(const QUDeviceRect& rect, ptrdiff_t callerStride, Visit visit) const {
        // `rect` may reach beyond the clip box on any side; only the common part is visited, and
        // none of it if that is empty.
        const QUDeviceRect part = intersection(rect, clipBox_);
        const auto size = static_cast<size_t>((part.right - part.left) * bytesPerPixel);
        for (ptrdiff_t y = part.top; y < part.bottom && size > 0; ++y) {
            // The caller's rows begin at the corner of the unclipped `rect`. If that is at (10,
            // 5), the clip box starts at (12, 6) and the caller's stride is 300, the first offset
            // is 300 + 2 * 3 = 306.
            visit(pixels_ + y * stride_ + part.left * bytesPerPixel,
                  (y - rect.top) * callerStride + (ptrdiff_t{part.left} - rect.left) * bytesPerPixel, size);
        }
    }

    uint8_t* pixels_;
    ptrdiff_t stride_;
    QUDeviceRect clipBox_;
};

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

// Cutting the clip box to the bitmap is what keeps later drawing inside the host's memory. A null
// `clipBox` means the whole bitmap. The result is null for bad arguments, such as a stride below
// 300 for a width of 100, and also when memory runs out.
QUDeviceContext QUBitmapContextCreate(void* pixels, int32_t width, int32_t height, int32_t stride, int32_t resolution,
                                      const QUDeviceRect* clipBox) {
    if (!pixels || width < 0 || height < 0 || stride < width * bytesPerPixel) return nullptr;
    const QUDeviceRect bitmap{0, 0, width, height};
    return new (std::nothrow)
        BitmapContext(pixels, stride, clipBox ? intersection(*clipBox, bitmap) : bitmap, resolution);
}

void QUDeviceContextDelete(QUDeviceContext context) { delete context; }
