// Taking what lies in a quadrilateral out of a path.
#include "edit/paths/outline.h"
#include "geometry/path_boolean.h"

namespace nimbrel {
namespace {

// ---- Areas ----

/// The operations on regions make lines of curves, with an error of less than a unit.
constexpr double unitsPerPoint = 32;

void QDEPathSubQuadFill(QDEPathRec& path, const Quad& quad) {
    constexpr Affine enlarge = {unitsPerPoint, 0, 0, unitsPerPoint, 0, 0};
    const Affine matrix = path.exactMatrix().then(enlarge);
    const auto inverse = matrix.inverse();
    const YRipPath outline = QDEPathDataToRipPath(path, matrix);
    YRipPath hole;
    addPolygon(hole, enlarge.map(quad));
    if (!inverse || YRipPathIsEmpty(outline) || !YRipRectsOverlap(outline.bbox, hole.bbox)) return;

    // Everything around the path but the hole.
    const YRipRect box = united(outline.bbox, hole.bbox);
    YRipPath around;
    addPolygon(around, rectangleCorners(box.left - 1, box.bottom - 1, box.right + 1, box.top + 1));
    YRipPathAppendPath(around, hole);
    const FillRule rule = path.paintOp & QDEPathFill ? FillRule::NonZero : FillRule::EvenOdd;
    YRipPath rest = YRipPathClipToPath(outline, {}, rule, around);
    // If the path has a line too, that goes all around.
    for (YRipSubpath& subpath : rest.subpaths) subpath.closed = true;
    QDEPathDataFromRipPath(path, rest, *inverse);
    path.paintOp = (path.paintOp & ~QDEPathFill) | QDEPathEvenOddFill;
}

// ---- Lines ----

/// A matrix under which the quadrilateral is a rectangle along the axes, if its sides are parallel. The roots of curves
/// are found to within a unit, so it has many to the point. None when the quadrilateral has no area.
std::optional<Affine> QDEQuadFrame(const Quad& quad) {
    constexpr double fineness = 1024, shortest = 1.0 / 131072;
    const FloatPoint origin = quad[0], right = quad[1] - origin, up = quad[3] - origin;
    const double width = YRipPointDistance({}, right), height = YRipPointDistance({}, up);
    if (width < shortest || height < shortest) return std::nullopt;
    const FloatPoint u = 1 / (width * fineness) * right, v = 1 / (height * fineness) * up;
    return Affine{u.x, u.y, v.x, v.y, origin.x, origin.y}.inverse();
}

struct Interval {
    double from, to;
};

CubicCurve sectionOf(const CubicCurve& curve, const Interval& interval) {
    const CubicCurve start = interval.to < 1 ? YRipBezierSplit(curve, interval.to).first : curve;
    return interval.from > 0 ? YRipBezierSplit(start, interval.from / interval.to).second : start;
}

/// The parameters between which a curve runs outside of a rectangle.
std::vector<Interval> partsOutside(const CubicCurve& curve, const Extent& rectangle) {
    std::vector<double> cuts = {0, 1};
    const auto& [min, max] = rectangle;
    for (const double x : {min.x, max.x})
        std::ranges::copy(YRipBezierSolve(x, curve.values(&FloatPoint::x)), std::back_inserter(cuts));
    for (const double y : {min.y, max.y})
        std::ranges::copy(YRipBezierSolve(y, curve.values(&FloatPoint::y)), std::back_inserter(cuts));
    std::ranges::sort(cuts);
    // A curve through a corner crosses two sides there.
    constexpr double same = 1e-9;
    cuts.erase(std::ranges::unique(cuts, [](double a, double b) { return b - a < same; }).begin(), cuts.end());
    cuts.back() = 1;

    std::vector<Interval> outside;
    for (size_t i = 0; i + 1 < cuts.size(); ++i) {
        if (contains(rectangle, curve.at((cuts[i] + cuts[i + 1]) / 2))) continue;
        if (outside.empty() || outside.back().to != cuts[i]) outside.push_back({cuts[i], cuts[i]});
        outside.back().to = cuts[i + 1];
    }
    return outside;
}

/// Adds what of a subpath is outside of a rectangle, which lies where `toFrame` maps the outline.
void addOutside(YRipPath& rest, const YRipPath& outline, const YRipSubpath& subpath, const Affine& toFrame,
                const Extent& rectangle) {
    std::vector<YRipElemArray> runs;  // Each begins with its start point.
    bool connected = false;
    for (const auto& [curve, isLine] : piecesOf(outline, subpath)) {
        const auto& [p0, p1, p2, p3] = curve;
        const auto outside =
            partsOutside({toFrame.map(p0), toFrame.map(p1), toFrame.map(p2), toFrame.map(p3)}, rectangle);
        for (const Interval& interval : outside) {
            const CubicCurve part = sectionOf(curve, interval);
            if (!connected || interval.from > 0) runs.push_back({{part.p0}});
            runs.back().push_back(isLine ? YRipPathElem{part.p3} : part.element());
        }
        connected = !outside.empty() && outside.back().to == 1;
    }

    const FloatPoint start = outline.elements[subpath.first].end;
    const bool goesRound = subpath.closed && connected && runs.front().front().end == start;
    const bool isWhole = goesRound && runs.size() == 1;
    if (goesRound && !isWhole) {
        runs.back().insert(runs.back().end(), runs.front().begin() + 1, runs.front().end());
        runs.erase(runs.begin());
    }
    for (const YRipElemArray& run : runs) {
        startPathAt(rest, run.front().end);
        for (const YRipPathElem& element : std::span(run).subspan(1)) appendPathElement(rest, element);
    }
    if (isWhole) YRipPathClose(rest);
}

void QDEPathSubQuadStroke(QDEPathRec& path, const Quad& quad) {
    const auto frame = QDEQuadFrame(quad);
    if (!frame) return;
    const Affine toFrame = path.exactMatrix().then(*frame);
    const Extent rectangle = Extent::of(frame->map(quad));
    const YRipPath outline = QDEPathDataToRipPath(path);
    YRipPath rest;
    for (const YRipSubpath& subpath : outline.subpaths) addOutside(rest, outline, subpath, toFrame, rectangle);
    QDEPathDataFromRipPath(path, rest);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDEPathSubQuad(QDEPath path, const QUFixedQuad* quad) {
    if (!path || !quad) return;
    guarded([&] {
        auto& record = checked<QDEPathRec>(path);
        const bool isArea = record.paintOp & (QDEPathFill | QDEPathEvenOddFill);
        (isArea ? QDEPathSubQuadFill : QDEPathSubQuadStroke)(record, cornersAround(*quad));
    });
}
