/*
 * Measures a flat path array by walking it with forEachPathOp: one function grows a box around its
 * points, the other gathers up to five corners and tests them.
 */
#include "content/display_list/path_ops.h"

#include <array>

namespace nimbrel {

YRipRect QDOpBufferBounds(std::span<const float> ops) {
    YRipRect bounds = emptyBox;
    forEachPathOp(ops, [&](PathOp op, std::span<const float> xy) {
        if (op == PathOp::Rect) {
            includePoint(bounds, xy[0], xy[1]);
            // Two opposite corners are enough, even with a negative size: 10 20 -5 30 adds (10,
            // 20) and (5, 50).
            includePoint(bounds, xy[0] + xy[2], xy[1] + xy[3]);
        } else {
            for (size_t i = 0; i < xy.size(); i += 2) includePoint(bounds, xy[i], xy[i + 1]);
        }
        return true;
    });
    return bounds;
}

bool QDPathOpBufferIsRect(std::span<const float> ops) {
    std::array<FloatPoint, 5> corners;
    size_t count = 0;
    const auto add = [&](FloatPoint point) {
        if (count == corners.size()) return false;
        corners[count++] = point;
        return true;
    };
    const bool straight = forEachPathOp(ops, [&](PathOp op, std::span<const float> xy) {
        switch (op) {
            case PathOp::MoveTo: return count == 0 && add({xy[0], xy[1]});
            case PathOp::LineTo: return add({xy[0], xy[1]});
            // Closing adds the start again, so a move, three lines and a close make the five
            // points needed. A sixth point fails.
            case PathOp::Close: return add(corners[0]);
            case PathOp::Rect: {
                const double left = xy[0], bottom = xy[1], right = left + xy[2], top = bottom + xy[3];
                corners = {{{left, bottom}, {right, bottom}, {right, top}, {left, top}, {left, bottom}}};
                // The rectangle must come first; it fills all five places, so any later point
                // fails.
                return std::exchange(count, corners.size()) == 0;
            }
            case PathOp::ClipNonZero:
            case PathOp::ClipEvenOdd: return true;
            default: return false;
        }
    });
    if (!straight || count != corners.size() || corners[4] != corners[0]) return false;

    // The comparison is exact. With corners 0 and 2 at (0, 0) and (10, 5), the others must be (10,
    // 0) and (0, 5), in either order.
    const FloatPoint across = {corners[2].x, corners[0].y}, up = {corners[0].x, corners[2].y};
    return (corners[1] == across && corners[3] == up) || (corners[1] == up && corners[3] == across);
}

}  // namespace nimbrel
