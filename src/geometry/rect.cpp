#include "geometry/rect.h"

#include <cmath>

#include "support/checked.h"

namespace nimbrel {

int32_t YRipClampToPixel(double value) {
    constexpr int32_t farthest = 1 << 29;
    return std::clamp(saturate(value), -farthest, farthest);
}

int32_t YRipRoundToPixel(double value) { return YRipClampToPixel(std::floor(value + 0.5)); }

YRipIRect YRipRectRoundOut(const YRipRect& rect) {
    return {YRipClampToPixel(std::floor(rect.left)), YRipClampToPixel(std::ceil(rect.top)),
            YRipClampToPixel(std::ceil(rect.right)), YRipClampToPixel(std::floor(rect.bottom))};
}

}  // namespace nimbrel
