#include "geometry/rect.h"

#include <cmath>

#include "support/checked.h"

namespace nimbrel {

YRipRect QDFixedRectOutsetToInt(const YRipRect& box) {
    constexpr float hair = 0.01f;
    return {std::floor(box.left + hair), std::floor(box.top + 0.5f), std::floor(box.right + 0.5f),
            std::floor(box.bottom + hair)};
}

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
