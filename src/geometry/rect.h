// The renderer's rectangles, in floats and in whole pixels.
#pragma once

#include <algorithm>
#include <cstdint>
#include <span>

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

/// The enclosing rectangle, of any kind. Empty inputs count like any other.
template <class Rect>
constexpr Rect united(const Rect& a, const Rect& b) {
    return {std::min(a.left, b.left), std::max(a.top, b.top), std::max(a.right, b.right), std::min(a.bottom, b.bottom)};
}

/// What both cover. Its sides are the wrong way round when they are apart.
template <class Rect>
constexpr Rect common(const Rect& a, const Rect& b) {
    return {std::max(a.left, b.left), std::min(a.top, b.top), std::min(a.right, b.right), std::max(a.bottom, b.bottom)};
}

/// Writes the common part and tells whether there is one. A zero width or height still counts.
template <class Rect>
bool YRipRectIntersect(Rect& out, const Rect& a, const Rect& b) {
    out = common(a, b);
    return out.left <= out.right && out.bottom <= out.top;
}

/// Whether `inner` lies inside `outer` or on its sides.
template <class Rect>
constexpr bool YRipBoxContains(const Rect& outer, const Rect& inner) {
    return outer.left <= inner.left && inner.right <= outer.right && outer.bottom <= inner.bottom &&
           inner.top <= outer.top;
}

inline YRipRect widenRect(const YRipRect& rect, float dx, float dy) {
    return {rect.left - dx, rect.top + dy, rect.right + dx, rect.bottom - dy};
}

/// The common part. An empty one has zero width or height, and is never inverted.
inline YRipIRect YRipIRectIntersect(const YRipIRect& a, const YRipIRect& b) {
    const YRipIRect part = common(a, b);
    return {part.left, std::max(part.top, part.bottom), std::max(part.right, part.left), part.bottom};
}

inline YRipIRect YRipIRectUnion(const YRipIRect& a, const YRipIRect& b) { return united(a, b); }

inline bool YRipIRectIsEmpty(const YRipIRect& rect) { return rect.top <= rect.bottom || rect.right <= rect.left; }

inline YRipIRect offsetRect(const YRipIRect& rect, int32_t dx, int32_t dy) {
    return {rect.left + dx, rect.top + dy, rect.right + dx, rect.bottom + dy};
}

inline YRipRect YRipIRectToFloat(const YRipIRect& rect) {
    return {static_cast<float>(rect.left), static_cast<float>(rect.top), static_cast<float>(rect.right),
            static_cast<float>(rect.bottom)};
}

inline constexpr YRipRect unitSquare = {0, 1, 1, 0};

inline constexpr float farAway = 1e12f;
/// Any union replaces it.
inline constexpr YRipRect emptyBox = {farAway, -farAway, -farAway, farAway};
inline constexpr YRipRect unboundedBox = {-farAway, farAway, farAway, -farAway};

inline bool isEmptyBox(const YRipRect& box) { return box.left > box.right || box.bottom > box.top; }

inline void includePoint(YRipRect& box, float x, float y) { box = united(box, {x, y, x, y}); }

/// Whether the box comes near one of the rectangles of a region. An empty list stands for the whole plane.
inline bool QDRegionTouchesBox(std::span<const YRipRect> region, const YRipRect& box) {
    constexpr float slack = 5;
    for (const YRipRect& rect : region) {
        const bool apart = rect.left - slack > box.right || rect.right + slack < box.left ||
                           box.top < rect.bottom - slack || rect.top + slack < box.bottom;
        if (!apart) return true;
    }
    return region.empty();
}

/// Moves the sides to whole units: left and bottom down, unless they are a hair below one, the others to the nearest.
YRipRect QDFixedRectOutsetToInt(const YRipRect& box);

/// Truncates a coordinate of any size to a pixel number that can be added to another without overflow.
/// NaN gives 0.
int32_t clampToPixel(double value);

/// The nearest pixel border, clamped like clampToPixel. Halves go up.
int32_t roundToPixel(double value);

/// The smallest pixel rectangle around `rect`, clamped like clampToPixel.
YRipIRect roundRectOut(const YRipRect& rect);

}  // namespace nimbrel
