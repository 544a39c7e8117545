#include "raster/scan/edge_set.h"

#include "geometry/cubic.h"

namespace nimbrel {
namespace {

using FixedCubic = std::array<FixedPoint, 4>;

FixedPoint midpoint(FixedPoint a, FixedPoint b) {
    const auto average = [](int64_t first, int64_t second) { return static_cast<int32_t>((first + second + 1) >> 1); };
    return {average(a.x, b.x), average(a.y, b.y)};
}

/// How often a curve must be halved for its chords to stay within `flatness`. Each halving quarters the error.
int YRipCubicFlattenDepth(const FixedCubic& p, int32_t flatness) {
    constexpr int64_t smallCurve = 16 * fixedOne;
    const auto extent = [&p](int32_t FixedPoint::*axis) { return std::abs(int64_t{p[3].*axis} - p[0].*axis); };
    const auto secondDifference = [&p](int32_t FixedPoint::*axis) {
        return std::max(std::abs(p[0].*axis - int64_t{2} * p[1].*axis + p[2].*axis),
                        std::abs(p[1].*axis - int64_t{2} * p[2].*axis + p[3].*axis));
    };
    const bool isSmall = extent(&FixedPoint::x) < smallCurve && extent(&FixedPoint::y) < smallCurve;
    const int64_t curvature = secondDifference(&FixedPoint::x) + secondDifference(&FixedPoint::y);
    const int64_t error = curvature - curvature / 4;
    int depth = 0;
    for (int64_t tolerance = std::max(isSmall ? flatness / 2 : flatness, 1); tolerance < error; tolerance *= 4) ++depth;
    return depth;
}

/// Gathers segments into chains.
class ChainBuilder {
public:
    ChainBuilder(YRipEdgeSet& edges, int32_t flatness)
        : edges_(edges), firstChain_(edges.chains.size()), flatness_(flatness) {}

    /// Makes the next segment start a chain.
    void breakChain(bool closingEdge) {
        lastDirection_ = noDirection;
        closingEdge_ = closingEdge;
    }

    void addLine(FloatPoint from, FloatPoint to) { YRipEdgeSetAddSegment(FixedPoint::of(from), FixedPoint::of(to)); }

    void YRipCubicFlatten(const CubicCurve& curve) {
        const FixedCubic fixed{FixedPoint::of(curve.p0), FixedPoint::of(curve.p1), FixedPoint::of(curve.p2),
                               FixedPoint::of(curve.p3)};
        YRipCubicFlattenFixed(fixed, YRipCubicFlattenDepth(fixed, flatness_));
    }

    /// Turns the falling chains round.
    void finish() {
        for (const YRipEdgeChain& chain : std::span(edges_.chains).subspan(firstChain_))
            if (chain.direction < 0)
                std::ranges::reverse(std::span(edges_.points).subspan(chain.firstPoint, chain.pointCount));
    }

private:
    static constexpr int noDirection = 2;

    void YRipCubicFlattenFixed(const FixedCubic& p, int depth) {
        if (depth == 0) return YRipEdgeSetAddSegment(p[0], p[3]);
        const FixedPoint q1 = midpoint(p[0], p[1]);
        const FixedPoint q2 = midpoint(p[1], p[2]);
        const FixedPoint q3 = midpoint(p[2], p[3]);
        const FixedPoint r1 = midpoint(q1, q2);
        const FixedPoint r2 = midpoint(q2, q3);
        const FixedPoint cut = midpoint(r1, r2);
        YRipCubicFlattenFixed({p[0], q1, r1, cut}, depth - 1);
        YRipCubicFlattenFixed({cut, r2, q3, p[3]}, depth - 1);
    }

    void YRipEdgeSetAddSegment(FixedPoint from, FixedPoint to) {
        const int direction = (to.y > from.y) - (to.y < from.y);
        if (direction == 0 && to.x < from.x) std::swap(from, to);
        std::vector<FixedPoint>& points = edges_.points;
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
    int32_t flatness_;
    int lastDirection_ = noDirection;
    bool closingEdge_ = false;
};

/// Passes on what lies in a box, and the shadow that the rest casts on the box's left and right borders.
class BoxClipper {
public:
    BoxClipper(const YRipIRect& box, ChainBuilder& chains)
        : left_(box.left), top_(box.top), right_(box.right), bottom_(box.bottom), chains_(chains) {}

    void YRipLineClipToBox(FloatPoint from, FloatPoint to) {
        if (contains(from) && contains(to)) return chains_.addLine(from, to);
        if (std::min(from.y, to.y) > top_ || std::max(from.y, to.y) < bottom_) return;

        const FloatPoint start = moveIntoRows(from, to);
        const FloatPoint end = moveIntoRows(to, from);
        FloatPoint current = ontoBox(start);
        const auto [low, high] = std::minmax(start.x, end.x);
        for (const double border : end.x > start.x ? std::array{left_, right_} : std::array{right_, left_}) {
            if (border <= low || border >= high) continue;
            const FloatPoint crossing =
                ontoBox({border, start.y + (border - start.x) * (end.y - start.y) / (end.x - start.x)});
            chains_.addLine(std::exchange(current, crossing), crossing);
        }
        chains_.addLine(current, ontoBox(end));
    }

    void YRipCubicClipToBox(const CubicCurve& curve) {
        if (contains(curve.p0) && contains(curve.p1) && contains(curve.p2) && contains(curve.p3))
            chains_.YRipCubicFlatten(curve);
        else
            YRipCubicClipStage(curve, 0);
    }

private:
    struct Border {
        double FloatPoint::*axis;
        double position;
        double outwards;  ///< the sign of the direction that leaves the box

        bool isBeyond(double value) const { return (value - position) * outwards > 0; }
    };

    bool contains(FloatPoint point) const {
        return point.x >= left_ && point.x <= right_ && point.y >= bottom_ && point.y <= top_;
    }

    FloatPoint ontoBox(FloatPoint point) const {
        return {std::clamp(point.x, left_, right_), std::clamp(point.y, bottom_, top_)};
    }

    /// Slides an end of a line along it until it is between the top and the bottom.
    FloatPoint moveIntoRows(FloatPoint end, FloatPoint other) const {
        const double y = std::clamp(end.y, bottom_, top_);
        if (y == end.y) return end;
        // Measured from the nearer end, since the other may be so far away that it swamps the sum.
        if (std::abs(other.y - y) < std::abs(end.y - y)) std::swap(end, other);
        return {end.x + (y - end.y) * (other.x - end.x) / (other.y - end.y), y};
    }

    /// Cuts the curve at one border after the other, and flattens what is left.
    void YRipCubicClipStage(const CubicCurve& curve, size_t stage) {
        const Border borders[] = {{&FloatPoint::y, top_, 1},
                                  {&FloatPoint::y, bottom_, -1},
                                  {&FloatPoint::x, left_, -1},
                                  {&FloatPoint::x, right_, 1}};
        if (stage == std::size(borders)) return chains_.YRipCubicFlatten(curve);
        const Border& border = borders[stage];
        const auto passOn = [&](const CubicCurve& piece) {
            if (!border.isBeyond(piece.at(0.5).*border.axis))
                YRipCubicClipStage(piece, stage + 1);
            else if (border.axis == &FloatPoint::x)
                YRipCubicProjectToBorder(piece, border.position);
            else
                chains_.breakChain(/*closingEdge=*/false);
        };

        CubicCurve rest = curve;
        double done = 0;
        for (const double root : YRipBezierSolve(border.position, curve.values(border.axis))) {
            if (root <= done || root >= 1) continue;
            const auto [piece, remainder] = YRipBezierSplit(rest, (root - done) / (1 - done));
            passOn(piece);
            rest = remainder;
            done = root;
        }
        passOn(rest);
    }

    void YRipCubicProjectToBorder(const CubicCurve& curve, double x) {
        const auto [y0, y1, y2, y3] = curve.values(&FloatPoint::y);
        FloatPoint current = ontoBox({x, y0});
        for (const double t : YRipSolveQuadratic(-y0 + 3 * y1 - 3 * y2 + y3, 2 * (y0 - 2 * y1 + y2), y1 - y0)) {
            const FloatPoint extreme = ontoBox({x, curve.at(t).y});
            chains_.addLine(std::exchange(current, extreme), extreme);
        }
        chains_.addLine(current, ontoBox({x, y3}));
    }

    double left_, top_, right_, bottom_;
    ChainBuilder& chains_;
};

/// Whether no point of the path overflows under the matrix.
bool staysFinite(const YRipPath& path, const FloatMatrix& matrix) {
    const YRipRect& box = path.bbox;
    return path.finite && YRipMatrixTransformPointD(matrix, {box.left, box.top}).isFinite() &&
           YRipMatrixTransformPointD(matrix, {box.right, box.bottom}).isFinite();
}

}  // namespace

void YRipPathToEdges(const YRipPath& path, const FloatMatrix& matrix, const YRipIRect& box, int32_t flatness,
                     YRipEdgeSet& edges) {
    if (!staysFinite(path, matrix)) return;

    ChainBuilder chains(edges, flatness);
    BoxClipper clipper(box, chains);
    const auto toDevice = [&matrix](FloatPoint point) { return YRipMatrixTransformPointD(matrix, point); };
    for (const YRipSubpath& subpath : path.subpaths) {
        const auto elements = path.elementsOf(subpath);
        const FloatPoint start = toDevice(elements.front().end);
        FloatPoint current = start;
        chains.breakChain(/*closingEdge=*/false);
        for (const YRipPathElem& element : elements.subspan(1)) {
            const FloatPoint end = toDevice(element.end);
            if (element.isCurve)
                clipper.YRipCubicClipToBox({current, toDevice(element.control1), toDevice(element.control2), end});
            else
                clipper.YRipLineClipToBox(current, end);
            current = end;
        }
        const bool isLonePoint = elements.size() == 1;
        if (isLonePoint && !subpath.closed && !subpath.dupPoint) continue;
        if (!isLonePoint && !subpath.closed) chains.breakChain(/*closingEdge=*/true);
        clipper.YRipLineClipToBox(current, start);
    }
    chains.finish();
}

}  // namespace nimbrel
