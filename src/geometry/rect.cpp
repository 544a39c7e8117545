/*
 * Brings float coordinates to whole units, rounding each side first and clamping it afterwards.
 */
#include "geometry/rect.h"

#include <cmath>

#include "support/checked.h"

namespace nimbrel {

YRipRect QDFixedRectOutsetToInt(const YRipRect& box) {
    // With this margin a left side of 2.995 becomes 3, while 2.98 becomes 2.
    constexpr float hair = 0.01f;  // given
    return {std::floor(box.left + hair), std::floor(box.top + 0.5f), std::floor(box.right + 0.5f),
            std::floor(box.bottom + hair)};
}

int32_t clampToPixel(double value) {
    constexpr int32_t farthest = 1 << 29;
    return std::clamp(saturate(value), -farthest, farthest);
}

int32_t roundToPixel(double value) { return clampToPixel(std::floor(value + 0.5)); }

// Flooring precedes the truncating clamp, which alone would turn -0.5 into 0, not -1.
YRipIRect roundRectOut(const YRipRect& rect) {
    return {clampToPixel(std::floor(rect.left)), clampToPixel(std::ceil(rect.top)), clampToPixel(std::ceil(rect.right)),
            clampToPixel(std::floor(rect.bottom))};
}

}  // namespace nimbrel
