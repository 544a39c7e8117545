/*
 * Evaluates, splits and measures cubic curves, mostly by subdivision. Lengths come from halving a
 * curve until its chord and control polygon nearly agree. The parameter at a length comes from
 * splitting at a guess and going on in the part that holds the target, and zeros come from halving
 * the control values. These recursions carry their depth and settle for an approximate answer at a
 * fixed limit.
 */
#include "geometry/cubic.h"

namespace nimbrel {
namespace {

constexpr double lengthTolerance = 0.001;  // given

// Huge coordinates never meet the tolerances, so every search accepts what it has at some depth.
constexpr int maxLengthDepth = 8;
constexpr int maxLengthSearchDepth = 16;
constexpr int maxRootDepth = 64;

bool goesStraightOn(FloatPoint before, FloatPoint vertex, FloatPoint after) {
    const YRipTurn turn = YRipTurn::between(YRipUnitDir(before, vertex), YRipUnitDir(vertex, after));
    // A complete reversal has a sine of zero too, so the cosine must rule it out.
    return std::abs(turn.sin) <= negligible && turn.cos > 0;
}

/// The true length lies between that of the chord and that of the control polygon.
double lengthWithin(const CubicCurve& curve, double tolerance, int depth) {
    const double chord = YRipPointDistance(curve.p0, curve.p3);
    const double polygon = YRipPointDistance(curve.p0, curve.p1) + YRipPointDistance(curve.p1, curve.p2) +
                           YRipPointDistance(curve.p2, curve.p3);
    // The middle of the two bounds is off by at most half their difference.
    if (polygon - chord < tolerance || depth == maxLengthDepth) return (polygon + chord) / 2;
    const auto [first, second] = YRipBezierHalve(curve);
    // Each half gets half the tolerance, so the errors of the parts add up to no more than the
    // whole allows.
    return lengthWithin(first, tolerance / 2, depth + 1) + lengthWithin(second, tolerance / 2, depth + 1);
}

double paramAtLength(const CubicCurve& curve, double total, double target, int depth) {
    // This also keeps a curve of length zero from reaching the division below.
    if (target >= total) return 1;
    // The guess supposes an even speed along the curve; the recursion corrects it.
    const double t = target / total;
    const auto [first, second] = YRipBezierSplit(curve, t);
    const double reached = YRipCurveLength(first);
    if (std::abs(reached - target) < lengthTolerance || depth == maxLengthSearchDepth) return t;
    if (reached > target) return t * paramAtLength(first, reached, target, depth + 1);
    // An answer within a part is mapped back to the whole curve. After a cut at t = 0.5, an answer
    // of 0.4 means 0.2 in the first part and 0.5 + 0.5 * 0.4 = 0.7 in the second.
    return t + (1 - t) * paramAtLength(second, total - reached, target - reached, depth + 1);
}

// Zero counts as positive, so -1, 0, 2, -3 has two changes. A cubic has no more crossings than its
// control values have sign changes.
int YRipBezierSignChanges(const std::array<double, 4>& w) {
    return ((w[0] < 0) != (w[1] < 0)) + ((w[1] < 0) != (w[2] < 0)) + ((w[2] < 0) != (w[3] < 0));
}

/// Searches the piece from parameter `from` to `to`, whose control values are `w`, for zeros.
void YRipBezierFindRoots(const std::array<double, 4>& w, double from, double to, int depth, CurveRoots& roots) {
    const int signChanges = YRipBezierSignChanges(w);
    if (signChanges == 0 || roots.full()) return;
    const double middle = (from + to) / 2;
    if (depth == maxRootDepth) return roots.add(middle);
    // One sign change means that the end values differ in sign, so the divisor is not zero. The
    // zero is placed on the straight line between them: -0.25 and 0.75 on the piece from 0 to 1
    // give 0.25.
    if (signChanges == 1 && std::ranges::all_of(w, [](double value) { return std::abs(value) < 1; }))
        return roots.add(from - w[0] * (to - from) / (w[3] - w[0]));

    // The values travel as the x of points, so that the halving of curves serves here too.
    const auto [first, second] = YRipBezierHalve({{w[0]}, {w[1]}, {w[2]}, {w[3]}});
    // The earlier half goes first, which puts the roots in ascending order.
    YRipBezierFindRoots(first.values(&FloatPoint::x), from, middle, depth + 1, roots);
    YRipBezierFindRoots(second.values(&FloatPoint::x), middle, to, depth + 1, roots);
}

}  // namespace

FloatPoint CubicCurve::at(double t) const {
    const double u = 1 - t;
    return (u * u * u) * p0 + (3 * u * u * t) * p1 + (3 * u * t * t) * p2 + (t * t * t) * p3;
}

FloatPoint CubicCurve::startTangentPoint() const {
    // A control point on top of the end gives no direction, so the next one along the curve stands
    // in.
    if (!YRipPointsNear(p1, p0)) return p1;
    return YRipPointsNear(p2, p0) ? p3 : p2;
}

FloatPoint CubicCurve::endTangentPoint() const {
    if (!YRipPointsNear(p2, p3)) return p2;
    return YRipPointsNear(p1, p3) ? p0 : p1;
}

std::pair<CubicCurve, CubicCurve> YRipBezierSplit(const CubicCurve& curve, double t) {
    const FloatPoint q1 = interpolate(curve.p0, curve.p1, t);
    const FloatPoint q2 = interpolate(curve.p1, curve.p2, t);
    const FloatPoint q3 = interpolate(curve.p2, curve.p3, t);
    const FloatPoint r1 = interpolate(q1, q2, t);
    const FloatPoint r2 = interpolate(q2, q3, t);
    // Both parts receive this same point, so no gap can open between them.
    const FloatPoint cut = interpolate(r1, r2, t);
    return {{curve.p0, q1, r1, cut}, {cut, r2, q3, curve.p3}};
}

bool YRipCurveIsStraight(const CubicCurve& curve) {
    const auto& [p0, p1, p2, p3] = curve;
    const bool near01 = YRipPointsNear(p0, p1);
    const bool near12 = YRipPointsNear(p1, p2);
    const bool near23 = YRipPointsNear(p2, p3);
    // With two legs of no length, at most one direction is left and nothing can turn.
    if (near01 + near12 + near23 >= 2) return true;
    if (near01) return goesStraightOn(p0, p2, p3);
    // Legs of no length are left out, as they have no direction to compare.
    if (near12) return goesStraightOn(p0, p1, p3);
    return goesStraightOn(p0, p1, p2) && (near23 || goesStraightOn(p1, p2, p3));
}

double YRipCurveBend(const CubicCurve& curve) {
    const auto& [p0, p1, p2, p3] = curve;
    const FloatPoint middle = YRipUnitDir(p1, p2);
    const YRipTurn first = YRipPointsNear(p0, p1) ? YRipTurn{} : YRipTurn::between(YRipUnitDir(p0, p1), middle);
    const YRipTurn second = YRipPointsNear(p2, p3) ? YRipTurn{} : YRipTurn::between(middle, YRipUnitDir(p2, p3));
    const double sines = std::abs(first.sin) + std::abs(second.sin);
    // A negative cosine is a turn of more than a right angle, whose sine would shrink again and
    // make a sharp turn look slight.
    if (first.cos >= 0 && second.cos >= 0) return sines;
    return sines <= negligible ? 2 * bendTurningBack : bendTurningBack;
}

double YRipCurveLength(const CubicCurve& curve) { return lengthWithin(curve, lengthTolerance, 0); }

double YRipCurveParamAtLength(const CubicCurve& curve, double total, double target) {
    return paramAtLength(curve, total, target, 0);
}

CurveRoots YRipBezierSolve(double value, std::array<double, 4> controls) {
    // Shifting the controls turns the search for `value` into one for zeros.
    for (double& control : controls) control -= value;
    CurveRoots roots;
    YRipBezierFindRoots(controls, 0, 1, 0, roots);
    return roots;
}

}  // namespace nimbrel
