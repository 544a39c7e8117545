#include "raster/scan/edge_set.h"

#include "geometry/cubic.h"

namespace nimbrel {
namespace {

/// How often a curve must be halved for its chords to stay within `flatness` pixels. Each halving quarters the error.
int YRipCubicFlattenDepth(const CubicCurve& curve, double flatness) {
    constexpr double smallCurve = 16;  // given
    const auto extent = [&](double FloatPoint::*axis) { return std::abs(curve.p3.*axis - curve.p0.*axis); };
    const auto secondDifference = [&](double FloatPoint::*axis) {
        const auto [p0, p1, p2, p3] = curve.values(axis);
        return std::max(std::abs(p0 - 2 * p1 + p2), std::abs(p1 - 2 * p2 + p3));
    };
    const bool isSmall = extent(&FloatPoint::x) < smallCurve && extent(&FloatPoint::y) < smallCurve;
    const double error = 0.75 * (secondDifference(&FloatPoint::x) + secondDifference(&FloatPoint::y));
    int depth = 0;
    for (double tolerance = isSmall ? flatness / 2 : flatness; tolerance < error; tolerance *= 4) ++depth;
    return depth;
}

/// Gathers segments into chains.
class ChainBuilder {
public:
    explicit ChainBuilder(YRipEdgeSet& edges) : edges_(edges), firstChain_(edges.chains.size()) {}

    /// Makes the next segment start a chain.
    void breakChain(bool closingEdge) {
        lastDirection_ = noDirection;
        closingEdge_ = closingEdge;
    }

    void addLine(FloatPoint from, FloatPoint to) { YRipEdgeSetAddSegment(FixedPoint::of(from), FixedPoint::of(to)); }

    /// Turns the falling chains round.
    void finish() {
        for (const YRipEdgeChain& chain : std::span(edges_.chains).subspan(firstChain_))
            if (chain.direction < 0)
                std::ranges::reverse(std::span(edges_.points).subspan(chain.firstPoint, chain.pointCount));
    }

private:
    static constexpr int noDirection = 2;

    void YRipEdgeSetAddSegment(FixedPoint from, FixedPoint to) {
        const int direction = (to.y > from.y) - (to.y < from.y);
        if (direction == 0 && to.x < from.x) std::swap(from, to);
        auto& points = edges_.points;
        if (direction != lastDirection_) {
            lastDirection_ = direction;
            edges_.chains.push_back(
                {static_cast<uint32_t>(points.size()), 2, static_cast<int8_t>(direction), closingEdge_});
            points.push_back(from);
            points.push_back(to);
        } else if (direction != 0) {
            points.push_back(to);
            ++edges_.chains.back().pointCount;
        } else {
            FixedPoint& left = points[points.size() - 2];
            left.x = std::min(left.x, from.x);
            points.back().x = std::max(points.back().x, to.x);
        }
    }

    YRipEdgeSet& edges_;
    size_t firstChain_;
    int lastDirection_ = noDirection;
    bool closingEdge_ = false;
};

/// Passes on the segments that reach the target's rows. They stay whole, so that they are the same for every target
/// that shows a part of them; only coordinates that are too large to scan are cut off.
class SegmentSource {
public:
    SegmentSource(int32_t bottom, int32_t top, int32_t flatness, ChainBuilder& chains)
        : bottom_(bottom),
          top_(top),
          flatness_(static_cast<double>(std::max(flatness, 1)) / fixedOne),
          chains_(chains) {}

    void addLine(FloatPoint from, FloatPoint to) {
        if (std::min(from.y, to.y) > top_ || std::max(from.y, to.y) < bottom_) return;
        if (isScannable(from) && isScannable(to))
            chains_.addLine(from, to);
        else
            YRipLineClipToBox(from, to);
    }

    /// Flattens the curve, after cutting it down to pieces of a size that can be scanned.
    void addCurve(const CubicCurve& curve) {
        if (isAboveOrBelow(curve)) return;
        const int depth = YRipCubicFlattenDepth(curve, flatness_);
        if (isScannable(curve.p0) && isScannable(curve.p1) && isScannable(curve.p2) && isScannable(curve.p3))
            return YRipCubicFlatten(curve, depth);
        if (depth == 0 || isBeside(curve)) return addLine(curve.p0, curve.p3);
        const auto [first, second] = YRipBezierHalve(curve);
        addCurve(first);
        addCurve(second);
    }

private:
    static constexpr double farthest = maxDeviceCoordinate;

    static bool isScannable(FloatPoint point) { return std::max(std::abs(point.x), std::abs(point.y)) <= farthest; }

    static FloatPoint ontoBox(FloatPoint point) {
        return {std::clamp(point.x, -farthest, farthest), std::clamp(point.y, -farthest, farthest)};
    }

    /// Slides an end of a line along it until it is between the top and the bottom.
    static FloatPoint moveIntoRows(FloatPoint end, FloatPoint other) {
        const double y = std::clamp(end.y, -farthest, farthest);
        if (y == end.y) return end;
        // Measured from the nearer end, since the other may be so far away that it swamps the sum.
        if (std::abs(other.y - y) < std::abs(end.y - y)) std::swap(end, other);
        return {end.x + (y - end.y) * (other.x - end.x) / (other.y - end.y), y};
    }

    /// What lies beside the box casts a shadow on its border, which keeps the winding inside.
    void YRipLineClipToBox(FloatPoint from, FloatPoint to) {
        const FloatPoint start = moveIntoRows(from, to);
        const FloatPoint end = moveIntoRows(to, from);
        FloatPoint current = ontoBox(start);
        const auto [low, high] = std::minmax(start.x, end.x);
        const double first = end.x > start.x ? -farthest : farthest;
        for (const double border : {first, -first}) {
            if (border <= low || border >= high) continue;
            const FloatPoint crossing =
                ontoBox({border, start.y + (border - start.x) * (end.y - start.y) / (end.x - start.x)});
            chains_.addLine(std::exchange(current, crossing), crossing);
        }
        chains_.addLine(current, ontoBox(end));
    }

    bool isAboveOrBelow(const CubicCurve& curve) const {
        const auto [lowest, highest] = std::ranges::minmax(curve.values(&FloatPoint::y));
        return lowest > top_ || highest < bottom_;
    }

    static bool isBeside(const CubicCurve& curve) {
        const auto [leftmost, rightmost] = std::ranges::minmax(curve.values(&FloatPoint::x));
        return leftmost > farthest || rightmost < -farthest;
    }

    void YRipCubicFlatten(const CubicCurve& curve, int depth) {
        if (depth == 0) return addLine(curve.p0, curve.p3);
        if (isAboveOrBelow(curve)) return;
        const auto [first, second] = YRipBezierHalve(curve);
        YRipCubicFlatten(first, depth - 1);
        YRipCubicFlatten(second, depth - 1);
    }

    double bottom_, top_;
    double flatness_;
    ChainBuilder& chains_;
};

/// Whether no point of the path overflows under the matrix.
bool staysFinite(const YRipPath& path, const FloatMatrix& matrix) {
    const YRipRect& box = path.bbox;
    return path.finite && YRipMatrixTransformPointD(matrix, {box.left, box.top}).isFinite() &&
           YRipMatrixTransformPointD(matrix, {box.right, box.bottom}).isFinite();
}

}  // namespace

void YRipPathToEdges(const YRipPath& path, const FloatMatrix& matrix, int32_t bottom, int32_t top, int32_t flatness,
                     YRipEdgeSet& edges) {
    if (!staysFinite(path, matrix)) return;

    ChainBuilder chains(edges);
    SegmentSource segments(bottom, top, flatness, chains);
    const auto toDevice = [&matrix](FloatPoint point) { return YRipMatrixTransformPointD(matrix, point); };
    for (const YRipSubpath& subpath : path.subpaths) {
        const auto elements = path.elementsOf(subpath);
        const FloatPoint start = toDevice(elements.front().end);
        FloatPoint current = start;
        chains.breakChain(/*closingEdge=*/false);
        for (const YRipPathElem& element : elements.subspan(1)) {
            const FloatPoint end = toDevice(element.end);
            if (element.isCurve)
                segments.addCurve({current, toDevice(element.control1), toDevice(element.control2), end});
            else
                segments.addLine(current, end);
            current = end;
        }
        const bool isLonePoint = elements.size() == 1;
        if (isLonePoint && !subpath.closed && !subpath.dupPoint) continue;
        if (!isLonePoint && !subpath.closed) chains.breakChain(/*closingEdge=*/true);
        segments.addLine(current, start);
    }
    chains.finish();
}

}  // namespace nimbrel
