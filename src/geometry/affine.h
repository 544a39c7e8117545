// Rectangles and quadrilaterals in doubles, for placing images and shadings on the device.
#pragma once

#include <span>

#include "geometry/matrix.h"

namespace nimbrel {

/// A rectangle of real numbers. It is empty until it is given a point.
struct Extent {
    FloatPoint min{HUGE_VAL, HUGE_VAL};
    FloatPoint max{-HUGE_VAL, -HUGE_VAL};

    static Extent of(std::span<const FloatPoint> points) {
        Extent extent;
        for (const FloatPoint point : points) extent.include(point);
        return extent;
    }

    void include(FloatPoint point) {
        min = {std::min(min.x, point.x), std::min(min.y, point.y)};
        max = {std::max(max.x, point.x), std::max(max.y, point.y)};
    }

    /// The smallest rectangle of whole pixels around it.
    YRipIRect roundedOut() const {
        return {clampToPixel(std::floor(min.x)), clampToPixel(std::ceil(max.y)), clampToPixel(std::ceil(max.x)),
                clampToPixel(std::floor(min.y))};
    }
};

inline Quad rectangleCorners(double x0, double y0, double x1, double y1) {
    return {{{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}}};
}

/// A range of x. It is empty until it is given a value.
struct Crossing {
    double left = HUGE_VAL;
    double right = -HUGE_VAL;

    bool empty() const { return !(left <= right); }

    void include(double x) {
        left = std::min(left, x);
        right = std::max(right, x);
    }
};

/// How far a convex polygon reaches to the left and right between the heights `low` and `high`, which may be equal.
/// Polygons that share an edge get exactly the same x from it.
Crossing crossingOf(std::span<const FloatPoint> polygon, double low, double high);

}  // namespace nimbrel
