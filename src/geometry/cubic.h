// Cubic Bezier curves, for the stroker, the dasher and the scan converter.
#pragma once

#include <array>
#include <utility>

#include "geometry/path.h"

namespace nimbrel {

struct CubicCurve {
    FloatPoint p0, p1, p2, p3;

    static CubicCurve of(FloatPoint start, const YRipPathElem& curve) {
        return {start, curve.control1, curve.control2, curve.end};
    }
    YRipPathElem element() const { return YRipPathElem::curve(p1, p2, p3); }
    /// The element that leads from p3 back to p0.
    YRipPathElem reversedElement() const { return YRipPathElem::curve(p2, p1, p0); }

    /// One coordinate of the four points.
    std::array<double, 4> values(double FloatPoint::*axis) const { return {p0.*axis, p1.*axis, p2.*axis, p3.*axis}; }

    FloatPoint at(double t) const;

    // The nearest control points that differ from the ends, which give the tangents there.
    FloatPoint startTangentPoint() const;
    FloatPoint endTangentPoint() const;
    FloatPoint startDirection() const { return YRipUnitDir(p0, startTangentPoint()); }
    FloatPoint endDirection() const { return YRipUnitDir(endTangentPoint(), p3); }
};

/// The curves before and after parameter t.
std::pair<CubicCurve, CubicCurve> YRipBezierSplit(const CubicCurve& curve, double t);

inline std::pair<CubicCurve, CubicCurve> YRipBezierHalve(const CubicCurve& curve) {
    return YRipBezierSplit(curve, 0.5);
}

/// Whether the control points follow each other along one line.
bool YRipCurveIsStraight(const CubicCurve& curve);

/// The bend of a control polygon with a leg that turns back by more than a right angle.
inline constexpr double bendTurningBack = 2;

/// The sum of the sines of the control polygon's two turns; bendTurningBack, or twice that when it turns back along
/// one line.
double YRipCurveBend(const CubicCurve& curve);

double YRipCurveLength(const CubicCurve& curve);

/// The parameter at which the length from the start reaches `target`. `total` is the curve's whole length.
double YRipCurveParamAtLength(const CubicCurve& curve, double total, double target);

/// Up to three parameters, in ascending order.
class CurveRoots {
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
CurveRoots YRipBezierSolve(double value, std::array<double, 4> controls);

}  // namespace nimbrel
