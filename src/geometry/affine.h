// Rectangles and matrices in doubles, for placing images and shadings on the device.
#pragma once

#include <array>
#include <optional>
#include <span>

#include "geometry/matrix.h"

namespace nimbrel {

/// A rectangle of real numbers. It is empty until it is given a point.
struct Extent {
    YRipPoint min{HUGE_VAL, HUGE_VAL};
    YRipPoint max{-HUGE_VAL, -HUGE_VAL};

    static Extent of(std::span<const YRipPoint> points) {
        Extent extent;
        for (const YRipPoint point : points) extent.include(point);
        return extent;
    }

    void include(YRipPoint point) {
        min = {std::min(min.x, point.x), std::min(min.y, point.y)};
        max = {std::max(max.x, point.x), std::max(max.y, point.y)};
    }

    /// The smallest rectangle of whole pixels around it.
    YRipIRect roundedOut() const {
        return {YRipClampToPixel(std::floor(min.x)), YRipClampToPixel(std::ceil(max.y)),
                YRipClampToPixel(std::ceil(max.x)), YRipClampToPixel(std::floor(min.y))};
    }
};

/// The corners of a convex quadrilateral, in order around it.
using Quad = std::array<YRipPoint, 4>;

inline Quad rectangleCorners(double x0, double y0, double x1, double y1) {
    return {{{x0, y0}, {x1, y0}, {x1, y1}, {x0, y1}}};
}

/// A matrix in double precision: single precision cannot place a sample of a large image, or a pixel of a shading
/// that is magnified many times.
struct Affine {
    double a = 1, b = 0, c = 0, d = 1, e = 0, f = 0;

    static Affine from(const YRipMatrix& m) { return {m.a, m.b, m.c, m.d, m.e, m.f}; }

    YRipPoint mapVector(YRipPoint v) const { return {a * v.x + c * v.y, b * v.x + d * v.y}; }
    YRipPoint map(YRipPoint point) const { return mapVector(point) + YRipPoint{e, f}; }
    Quad map(const Quad& quad) const { return {map(quad[0]), map(quad[1]), map(quad[2]), map(quad[3])}; }

    double xScale() const { return std::sqrt(a * a + b * b); }
    double yScale() const { return std::sqrt(c * c + d * d); }

    /// The matrix that applies this one and then `next`.
    Affine then(const Affine& next) const {
        const YRipPoint x = next.mapVector({a, b});
        const YRipPoint y = next.mapVector({c, d});
        const YRipPoint origin = next.map(YRipPoint{e, f});
        return {x.x, x.y, y.x, y.y, origin.x, origin.y};
    }

    /// None for a matrix that is singular or not finite.
    std::optional<Affine> inverse() const {
        const double det = a * d - b * c;
        if (!std::isnormal(det) || !std::isfinite(e + f)) return std::nullopt;
        return Affine{d / det, -b / det, -c / det, a / det, (c * f - d * e) / det, (b * e - a * f) / det};
    }
};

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
Crossing crossingOf(std::span<const YRipPoint> polygon, double low, double high);

}  // namespace nimbrel
