// Cubic Bezier curves, for the stroker, the dasher and the scan converter.
#pragma once

#include <array>
#include <utility>

#include "geometry/path.h"

namespace nimbrel {

struct YRipCubic {
    YRipPoint p0, p1, p2, p3;

    static YRipCubic of(YRipPoint start, const YRipPathElem& curve) {
        return {start, curve.control1, curve.control2, curve.end};
    }
    YRipPathElem element() const { return YRipPathElem::curve(p1, p2, p3); }
    /// The element that leads from p3 back to p0.
    YRipPathElem reversedElement() const { return YRipPathElem::curve(p2, p1, p0); }

    /// One coordinate of the four points.
    std::array<double, 4> values(double YRipPoint::*axis) const { return {p0.*axis, p1.*axis, p2.*axis, p3.*axis}; }

    YRipPoint at(double t) const;

    // The nearest control points that differ from the ends, which give the tangents there.
    YRipPoint startTangentPoint() const;
    YRipPoint endTangentPoint() const;
    YRipPoint startDirection() const { return YRipUnitDir(p0, startTangentPoint()); }
    YRipPoint endDirection() const { return YRipUnitDir(endTangentPoint(), p3); }
};

/// The curves before and after parameter t.
std::pair<YRipCubic, YRipCubic> YRipBezierSplit(const YRipCubic& curve, double t);

inline std::pair<YRipCubic, YRipCubic> YRipBezierHalve(const YRipCubic& curve) { return YRipBezierSplit(curve, 0.5); }

/// Whether the control points follow each other along one line.
bool YRipCurveIsStraight(const YRipCubic& curve);

/// The bend of a control polygon with a leg that turns back by more than a right angle.
inline constexpr double bendTurningBack = 2;

/// The sum of the sines of the control polygon's two turns; bendTurningBack, or twice that when it turns back along
/// one line.
double YRipCurveBend(const YRipCubic& curve);

double YRipCurveLength(const YRipCubic& curve);

/// The parameter at which the length from the start reaches `target`. `total` is the curve's whole length.
double YRipCurveParamAtLength(const YRipCubic& curve, double total, double target);

/// Up to three parameters, in ascending order.
class YRipRoots {
public:
    void add(double t) {
        if (!full()) values_[count_++] = t;
    }
    bool full() const { return count_ == values_.size(); }
    const double* begin() const { return values_.data(); }
    const double* end() const { return values_.data() + count_; }

private:
    std::array<double, 3> values_{};
    size_t count_ = 0;
};

/// The parameters at which a cubic with these control values passes through `value`, give or take one unit.
YRipRoots YRipBezierSolve(double value, std::array<double, 4> controls);

/// The roots of a t^2 + b t + c strictly between 0 and 1.
YRipRoots YRipSolveQuadratic(double a, double b, double c);

}  // namespace nimbrel
