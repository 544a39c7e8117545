// The fixed-point geometry of text on a page. Results are held inside the range of QUFixed; distances are wider.
#pragma once

#include <nimbrel/geometry.h>

#include <algorithm>
#include <cstdlib>
#include <span>

#include "geometry/public_types.h"
#include "geometry/rect.h"

constexpr bool operator==(QUFixedPoint first, QUFixedPoint second) {
    return first.h == second.h && first.v == second.v;
}

namespace nimbrel {

constexpr QUFixed clampToFixed(int64_t value) { return QUFixed(std::clamp<int64_t>(value, -INT32_MAX, INT32_MAX)); }
constexpr QUFixed fixedOf(double value) { return QUFixed(value * QUFixedOne + 0.5); }
constexpr int64_t wideProduct(QUFixed x, QUFixed y) { return int64_t(x) * y / QUFixedOne; }
inline int64_t distance(int64_t x, int64_t y) { return std::abs(x - y); }

inline QUFixedPoint mapPoint(const QUFixedMatrix& m, QUFixed x, QUFixed y = 0) {
    return {clampToFixed(wideProduct(m.a, x) + wideProduct(m.c, y) + m.h),
            clampToFixed(wideProduct(m.b, x) + wideProduct(m.d, y) + m.v)};
}

/// The steps along both axes from one point to the other.
inline int64_t gridDistance(QUFixedPoint from, QUFixedPoint to) {
    return distance(from.h, to.h) + distance(from.v, to.v);
}

/// The point turned clockwise about the origin.
inline QUFixedPoint turned(QUFixedPoint point, int quarterTurns) {
    switch (quarterTurns) {
        case 1: return {point.v, -point.h};
        case 2: return {-point.h, -point.v};
        case 3: return {-point.v, point.h};
        default: return point;
    }
}

/// A number that orders points from top to bottom, and then from left to right.
inline uint64_t topDownKey(QUFixedPoint point) {
    return uint64_t(int64_t(INT32_MAX) - point.v) << 32 | uint64_t(int64_t(point.h) - INT32_MIN);
}

/// The coordinates along a line of text and across it, for code that serves lines in both directions.
struct Axes {
    QUFixed QUFixedPoint::*along;
    QUFixed QUFixedPoint::*across;
};
inline constexpr Axes horizontalAxes = {&QUFixedPoint::h, &QUFixedPoint::v};
inline constexpr Axes verticalAxes = {&QUFixedPoint::v, &QUFixedPoint::h};

// Matrices

/// The direction of a vector in whole degrees, from 0 to 359.
int QDMatrixAngle(QUFixed a, QUFixed b);
constexpr bool runsVertically(int angle) { return angle % 180 > 45 && angle % 180 < 135; }

inline bool isAxisAligned(const QUFixedMatrix& m) { return m.b == 0 && m.c == 0 && m.a != 0 && m.d != 0; }
inline bool isQuarterTurn(const QUFixedMatrix& m) { return m.a == 0 && m.d == 0 && m.b != 0 && m.c != 0; }
inline bool isOblique(const QUFixedMatrix& m) { return !isAxisAligned(m) && !isQuarterTurn(m); }

/// The axes of the lines of two matrices that face the same way, along an axis of the page; else null.
const Axes* sharedAxes(const QUFixedMatrix& first, const QUFixedMatrix& second);

// Quads

enum QuadCorner { TopStart, TopEnd, BottomStart, BottomEnd };

inline QUFixedRect boundsOf(std::span<const QUFixedQuad> quads) {
    QUFixedRect bounds = noBox;
    for (const QUFixedQuad& quad : quads)
        for (const auto [x, y] : quad.points) bounds = united(bounds, {x, y, x, y});
    return bounds;
}
inline QUFixedRect boundsOf(const QUFixedQuad& quad) { return boundsOf({&quad, 1}); }

/// Rectangles that only touch do meet.
inline bool meet(const QUFixedRect& a, const QUFixedRect& b) {
    return a.right >= b.left && a.left <= b.right && a.bottom <= b.top && a.top >= b.bottom;
}

inline bool hasLevelBase(const QUFixedQuad& quad) { return quad.points[BottomStart].v == quad.points[BottomEnd].v; }

}  // namespace nimbrel
