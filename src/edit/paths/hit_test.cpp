#include "edit/paths/hit_test.h"

namespace nimbrel {
namespace {

/// A curve that is this close to its chord is taken for it.
constexpr double flatness = 0.001;

bool isFlat(const CubicCurve& curve) {
    const FloatPoint first = curve.p0 - 2 * curve.p1 + curve.p2, second = curve.p1 - 2 * curve.p2 + curve.p3;
    return std::max({std::abs(first.x), std::abs(first.y), std::abs(second.x), std::abs(second.y)}) <= flatness;
}

Extent boxOf(const CubicCurve& curve) { return Extent::of(std::array{curve.p0, curve.p1, curve.p2, curve.p3}); }

/// Asks `hits` about the parts of a curve in a box, as lines. Whatever leads past the box is passed to `skip` by its
/// ends.
template <class Hits, class Skip>
bool anyLineIn(const Extent& box, const CubicCurve& curve, Hits hits, Skip skip, int depth = 0) {
    constexpr int deepest = 32;
    if (!overlap(boxOf(curve), box)) {
        skip(curve.p0, curve.p3);
        return false;
    }
    if (depth == deepest || isFlat(curve)) return hits(curve.p0, curve.p3);
    const auto [first, second] = YRipBezierHalve(curve);
    return anyLineIn(box, first, hits, skip, depth + 1) || anyLineIn(box, second, hits, skip, depth + 1);
}

double distanceToLine(FloatPoint from, FloatPoint to, FloatPoint point) {
    const FloatPoint line = to - from;
    const double length = dot(line, line);
    const double t = length > 0 ? std::clamp(dot(point - from, line) / length, 0.0, 1.0) : 0;
    return YRipPointDistance(from + t * line, point);
}

/// Whether a line has a point in a rectangle.
bool crossesRect(FloatPoint from, FloatPoint to, const Extent& rect) {
    double start = 0, end = 1;
    for (const auto axis : {&FloatPoint::x, &FloatPoint::y}) {
        const double length = to.*axis - from.*axis;
        double enter = (rect.min.*axis - from.*axis) / length, leave = (rect.max.*axis - from.*axis) / length;
        if (length == 0) {
            if (from.*axis < rect.min.*axis || from.*axis > rect.max.*axis) return false;
            continue;
        }
        if (enter > leave) std::swap(enter, leave);
        start = std::max(start, enter);
        end = std::min(end, leave);
    }
    return start <= end;
}

}  // namespace

bool QDEPathHitTest(const YRipPath& outline, uint32_t paintOp, FloatPoint point, double reach) {
    const FloatPoint margin = {reach, reach};
    const Extent near = {point - margin, point + margin};
    // How the outline winds around the point, by what crosses the line that leads from it to the left.
    int winding = 0, crossings = 0;
    const auto count = [&](FloatPoint from, FloatPoint to) {
        if ((from.y <= point.y) == (to.y <= point.y)) return;
        const double x = from.x + (point.y - from.y) / (to.y - from.y) * (to.x - from.x);
        if (x >= point.x) return;
        winding += to.y > from.y ? 1 : -1;
        ++crossings;
    };
    const auto hits = [&](FloatPoint from, FloatPoint to) {
        count(from, to);
        return distanceToLine(from, to, point) < reach;
    };
    const bool isArea = paintOp & (QDEPathFill | QDEPathEvenOddFill);
    for (const YRipSubpath& subpath : outline.subpaths)
        for (const auto& [curve, isLine] : piecesOf(outline, subpath, isArea))
            if (isLine ? hits(curve.p0, curve.p3) : anyLineIn(near, curve, hits, count)) return true;
    return paintOp & QDEPathFill ? winding != 0 : paintOp & QDEPathEvenOddFill && crossings % 2 != 0;
}

bool touchesRect(const YRipPath& outline, uint32_t paintOp, const Extent& rect) {
    const auto crosses = [&](FloatPoint from, FloatPoint to) { return crossesRect(from, to, rect); };
    const bool isArea = paintOp & (QDEPathFill | QDEPathEvenOddFill);
    for (const YRipSubpath& subpath : outline.subpaths)
        for (const auto& [curve, isLine] : piecesOf(outline, subpath, isArea))
            if (isLine ? crosses(curve.p0, curve.p3) : anyLineIn(rect, curve, crosses, [](auto, auto) {})) return true;
    // The rectangle may still lie in the filled area.
    constexpr double reach = 1;
    return std::ranges::any_of(rectangleCorners(rect.min.x, rect.min.y, rect.max.x, rect.max.y),
                               [&](FloatPoint corner) { return QDEPathHitTest(outline, paintOp, corner, reach); });
}

}  // namespace nimbrel
