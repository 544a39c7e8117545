/*
 * Finds how far a polygon reaches sideways within a band of heights, by clipping each edge to the
 * band.
 */
#include "geometry/affine.h"

namespace nimbrel {

Crossing crossingOf(std::span<const FloatPoint> polygon, double low, double high) {
    Crossing crossing;
    FloatPoint previous = polygon.back();
    for (const FloatPoint point : polygon) {
        // Lower end first, so neighbours that walk a shared edge in opposite directions compute
        // alike.
        const auto [from, to] = previous.y <= point.y ? std::pair(previous, point) : std::pair(point, previous);
        previous = point;
        if (to.y < low || from.y > high) continue;
        const auto xAt = [&](double y) { return from.x + (to.x - from.x) * ((y - from.y) / (to.y - from.y)); };
        crossing.include(from.y >= low ? from.x : xAt(low));
        crossing.include(to.y <= high ? to.x : xAt(high));
    }
    return crossing;
}

}  // namespace nimbrel
