// Points and vectors in doubles, and their arithmetic.
#pragma once

#include <cmath>

namespace nimbrel {

/// A point or a vector.
struct FloatPoint {
    double x = 0;
    double y = 0;

    bool operator==(const FloatPoint&) const = default;

    friend FloatPoint operator+(FloatPoint a, FloatPoint b) { return {a.x + b.x, a.y + b.y}; }
    friend FloatPoint operator-(FloatPoint a, FloatPoint b) { return {a.x - b.x, a.y - b.y}; }
    friend FloatPoint operator-(FloatPoint a) { return {-a.x, -a.y}; }
    friend FloatPoint operator*(double factor, FloatPoint a) { return {factor * a.x, factor * a.y}; }

    friend double dot(FloatPoint a, FloatPoint b) { return a.x * b.x + a.y * b.y; }
    /// Positive when b points to the left of a.
    friend double cross(FloatPoint a, FloatPoint b) { return a.x * b.y - a.y * b.x; }
    /// The vector turned a quarter to the left.
    friend FloatPoint leftNormal(FloatPoint a) { return {-a.y, a.x}; }
    friend FloatPoint interpolate(FloatPoint a, FloatPoint b, double t) { return a + t * (b - a); }

    bool isFinite() const { return std::isfinite(x) && std::isfinite(y); }
};

/// Below this size, lengths and sines count as zero.
inline constexpr double negligible = 1e-5F;  // given

inline double YRipPointDistance(FloatPoint a, FloatPoint b) { return std::sqrt(dot(b - a, b - a)); }

inline bool YRipPointsNear(FloatPoint a, FloatPoint b) {
    return std::abs(a.x - b.x) < negligible && std::abs(a.y - b.y) < negligible;
}

/// The unit vector from one point to another; along the x axis when they are the same.
inline FloatPoint YRipUnitDir(FloatPoint from, FloatPoint to) {
    const double length = YRipPointDistance(from, to);
    return length > 0 ? (1 / length) * (to - from) : FloatPoint{1, 0};
}

/// The angle between two unit vectors; the sine is positive for a turn to the left.
struct YRipTurn {
    double sin = 0;
    double cos = 1;

    static YRipTurn between(FloatPoint from, FloatPoint to) { return {cross(from, to), dot(from, to)}; }
};

}  // namespace nimbrel
