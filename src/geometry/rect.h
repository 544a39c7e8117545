// The renderer's rectangles, in floats and in whole pixels.
#pragma once

#include <algorithm>
#include <cstdint>

namespace nimbrel {

/// A rectangle whose top is the larger y.
struct YRipRect {
    float left = 0;
    float top = 0;
    float right = 0;
    float bottom = 0;

    float width() const { return right - left; }
    float height() const { return top - bottom; }
    bool operator==(const YRipRect&) const = default;
};

/// The pixels of columns left to right - 1 and rows bottom to top - 1.
struct YRipIRect {
    int32_t left = 0;
    int32_t top = 0;
    int32_t right = 0;
    int32_t bottom = 0;

    /// The rectangle whose first pixel is (x, y).
    static constexpr YRipIRect at(int32_t x, int32_t y, int32_t width, int32_t height) {
        return {x, y + height, x + width, y};
    }

    int32_t width() const { return right - left; }
    int32_t height() const { return top - bottom; }
    bool operator==(const YRipIRect&) const = default;
};

/// Whether the interiors meet: rectangles that only touch do not overlap.
inline bool YRipRectsOverlap(const YRipRect& a, const YRipRect& b) {
    return b.left < a.right && a.left < b.right && b.bottom < a.top && a.bottom < b.top;
}

/// Writes the common part and tells whether there is one. A zero width or height still counts.
inline bool YRipRectIntersect(YRipRect& out, const YRipRect& a, const YRipRect& b) {
    out = {std::max(a.left, b.left), std::min(a.top, b.top), std::min(a.right, b.right), std::max(a.bottom, b.bottom)};
    return out.left <= out.right && out.bottom <= out.top;
}

inline YRipRect YRipRectUnion(const YRipRect& a, const YRipRect& b) {
    return {std::min(a.left, b.left), std::max(a.top, b.top), std::max(a.right, b.right), std::min(a.bottom, b.bottom)};
}

inline YRipRect YRipRectWiden(const YRipRect& rect, float dx, float dy) {
    return {rect.left - dx, rect.top + dy, rect.right + dx, rect.bottom - dy};
}

/// The common part. An empty one has zero width or height, and is never inverted.
inline YRipIRect YRipIRectIntersect(const YRipIRect& a, const YRipIRect& b) {
    const int32_t left = std::max(a.left, b.left);
    const int32_t bottom = std::max(a.bottom, b.bottom);
    return {left, std::max(std::min(a.top, b.top), bottom), std::max(std::min(a.right, b.right), left), bottom};
}

/// The enclosing rectangle. Empty inputs count like any other.
inline YRipIRect YRipIRectUnion(const YRipIRect& a, const YRipIRect& b) {
    return {std::min(a.left, b.left), std::max(a.top, b.top), std::max(a.right, b.right), std::min(a.bottom, b.bottom)};
}

inline bool YRipIRectIsEmpty(const YRipIRect& rect) { return rect.top <= rect.bottom || rect.right <= rect.left; }

inline bool YRipIRectContains(const YRipIRect& outer, const YRipIRect& inner) {
    return outer.left <= inner.left && inner.right <= outer.right && outer.bottom <= inner.bottom &&
           inner.top <= outer.top;
}

inline YRipIRect YRipIRectOffset(const YRipIRect& rect, int32_t dx, int32_t dy) {
    return {rect.left + dx, rect.top + dy, rect.right + dx, rect.bottom + dy};
}

inline YRipRect YRipIRectToFloat(const YRipIRect& rect) {
    return {static_cast<float>(rect.left), static_cast<float>(rect.top), static_cast<float>(rect.right),
            static_cast<float>(rect.bottom)};
}

/// Truncates a coordinate of any size to a pixel number that can be added to another without overflow.
/// NaN gives 0.
int32_t YRipClampToPixel(double value);

/// The nearest pixel border, clamped like YRipClampToPixel. Halves go up.
int32_t YRipRoundToPixel(double value);

/// The smallest pixel rectangle around `rect`, clamped like YRipClampToPixel.
YRipIRect YRipRectRoundOut(const YRipRect& rect);

}  // namespace nimbrel
