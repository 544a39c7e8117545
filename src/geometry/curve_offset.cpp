// No cubic is the exact offset of another. Each side is approximated by a cubic that has the right ends, end
// tangents and midpoint, and the curve is halved until that is close enough in device space.
#include "geometry/curve_offset.h"

#include <optional>

namespace nimbrel {
namespace {

// In device pixels.
constexpr double deviationLimit = 0.5;       // given
constexpr double invisibleDeviation = 0.01;  // given

constexpr double slightBend = 0.08;   // given
constexpr double similarBends = 0.1;  // given
constexpr double sharpBend = 1.5;     // given

constexpr int maxCuspArcs = 2;  // given

// With huge coordinates no piece is ever close enough. A cusp needs depth, but few splits.
constexpr int maxDepth = 20;
constexpr int maxSplits = 256;

/// Where two segments cross, if they do.
std::optional<FloatPoint> YRipSegmentsIntersect(FloatPoint a0, FloatPoint a1, FloatPoint b0, FloatPoint b1) {
    const double denominator = cross(a1 - a0, b1 - b0);
    if (std::abs(denominator) <= negligible) return std::nullopt;
    const double alongA = cross(b0 - a0, b1 - b0) / denominator;
    const double alongB = cross(b0 - a0, a1 - a0) / denominator;
    const bool within = alongA >= 0 && alongA <= 1 && alongB >= 0 && alongB <= 1;
    return within ? std::optional(interpolate(a0, a1, alongA)) : std::nullopt;
}

/// The parameters at which an offset is checked, which are given. Its midpoint is exact by construction.
std::span<const double> samplesFor(double deviceChord) {
    static constexpr double samples[] = {0.25, 0.75, 0.1875, 0.3125, 0.6875, 0.8125, 0.125, 0.375, 0.625, 0.875};
    constexpr double longChord = 64;  // pixels
    if (deviceChord > longChord) return samples;
    return std::span(samples).first(deviceChord > longChord / 2 ? 6 : 2);
}

/// A curve with its YRipCurveBend.
struct BentCubic : CubicCurve {
    explicit BentCubic(const CubicCurve& curve) : CubicCurve(curve), bend(YRipCurveBend(curve)) {}

    double bend;
};

/// How a side runs along its curve.
enum class Course { Forwards, Backwards, Both };

class CurveSide {
public:
    CurveSide(double halfWidth, const FloatMatrix& ctm, EdgeSide side, YRipStrokeSides& sides)
        : halfWidth_(halfWidth), ctm_(ctm), side_(side), sides_(sides) {}

    void add(const CubicCurve& piece, int depth) {
        if (tryToAppend(BentCubic(piece), depth < maxDepth && splits_ < maxSplits)) return;
        ++splits_;
        const auto [first, second] = YRipBezierHalve(piece);
        add(first, depth + 1);
        add(second, depth + 1);
    }

private:
    bool tryToAppend(const BentCubic& piece, bool maySplit) {
        const bool isStraight =
            (piece.bend < negligible || piece.bend == bendTurningBack) && YRipCurveIsStraight(piece);
        const bool mayRefuse = maySplit && !isStraight;
        if (mayRefuse && piece.bend >= sharpBend) return false;

        const BentCubic offset = YRipOffsetCurve(piece);
        // The end normals cross where the pen is wider than the curve's radius on this side.
        const std::optional<FloatPoint> crossing = YRipSegmentsIntersect(piece.p0, offset.p0, piece.p3, offset.p3);
        if (mayRefuse && !isCloseEnough(piece, offset, crossing.has_value())) return false;
        const Course course = courseOf(piece);
        const bool isLoop = course == Course::Backwards && crossing;
        if (mayRefuse && course != Course::Forwards && !isLoop && !isTiny(piece, offset)) return false;

        YRipCuspArc(piece);
        if (crossing || course == Course::Backwards)
            appendLoop(offset, crossing.value_or(piece.p0));
        else
            sides_.append(side_, side_ == EdgeSide::Left ? offset.element() : offset.reversedElement());
        return true;
    }

    FloatPoint YRipOffsetPoint(FloatPoint point, FloatPoint direction) const {
        return point + offsetVector(direction, halfWidth_, side_);
    }

    FloatPoint trueOffsetAt(const CubicCurve& curve, double t) const {
        const auto [before, after] = YRipBezierSplit(curve, t);
        return YRipOffsetPoint(after.p0, YRipUnitDir(before.p2, after.p1));
    }

    double deviceDistance(FloatPoint a, FloatPoint b) const {
        const FloatPoint between = b - a;
        return YRipPointDistance(
            {}, YRipMatrixTransformVector(static_cast<float>(between.x), static_cast<float>(between.y), ctm_));
    }

    BentCubic YRipOffsetCurve(const CubicCurve& curve) const {
        const FloatPoint forward = curve.startDirection();
        const FloatPoint backward = -curve.endDirection();
        const FloatPoint start = YRipOffsetPoint(curve.p0, forward);
        const FloatPoint end = YRipOffsetPoint(curve.p3, -backward);

        // The arms that make the midpoint exact cannot be solved for when the tangents are about parallel.
        constexpr double smallestDeterminant = 0.01;  // given
        double startArm = YRipPointDistance(curve.p0, curve.p1);
        double endArm = YRipPointDistance(curve.p2, curve.p3);
        if (const double determinant = 3 * cross(backward, forward); determinant >= smallestDeterminant) {
            const FloatPoint pull = 8 * trueOffsetAt(curve, 0.5) - 4 * (start + end);
            startArm = cross(backward, pull) / determinant;
            endArm = cross(pull, forward) / determinant;
        }
        const BentCubic fitted({start, start + startArm * forward, end + endArm * backward, end});
        if (fitted.bend != bendTurningBack) return fitted;

        constexpr double ratioOfClosedCurve = 0.3;  // given
        const double chord = YRipPointDistance(curve.p0, curve.p3);
        const double ratio = chord > 0 ? YRipPointDistance(start, end) / chord : ratioOfClosedCurve;
        const BentCubic scaled({start, start + ratio * (curve.startTangentPoint() - curve.p0),
                                end + ratio * (curve.endTangentPoint() - curve.p3), end});
        if (scaled.bend != bendTurningBack) return scaled;

        return BentCubic({start, interpolate(start, end, 1.0 / 3), interpolate(start, end, 2.0 / 3), end});
    }

    /// Where the pen is wider than the curve's radius, this side runs against the curve. Such a part needs a piece of
    /// its own, or else it takes away from the area that the rest of the stroke covers.
    Course courseOf(const CubicCurve& curve) const {
        const FloatPoint a = curve.p1 - curve.p0, b = curve.p2 - curve.p1, c = curve.p3 - curve.p2;
        const double toSide = side_ == EdgeSide::Left ? halfWidth_ : -halfWidth_;
        bool forwards = false, backwards = false;
        for (const double t : {0.0, 0.25, 0.5, 0.75, 1.0}) {
            const FloatPoint velocity = 3 * interpolate(interpolate(a, b, t), interpolate(b, c, t), t);
            const FloatPoint acceleration = 6 * interpolate(b - a, c - b, t);
            const double speed = std::sqrt(dot(velocity, velocity));
            (speed * speed * speed < toSide * cross(velocity, acceleration) ? backwards : forwards) = true;
        }
        return !backwards ? Course::Forwards : forwards ? Course::Both : Course::Backwards;
    }

    bool isTiny(const CubicCurve& piece, const CubicCurve& offset) const {
        return std::max(deviceDistance(piece.p0, piece.p3), deviceDistance(offset.p0, offset.p3)) < deviationLimit;
    }

    double YRipOffsetDeviation(const CubicCurve& curve, const CubicCurve& offset, double deviceChord) const {
        double worst = 0;
        for (const double t : samplesFor(deviceChord))
            worst = std::max(worst, deviceDistance(trueOffsetAt(curve, t), offset.at(t)));
        return worst;
    }

    bool isCloseEnough(const BentCubic& piece, const BentCubic& offset, bool normalsCross) const {
        if (normalsCross && piece.bend < slightBend && offset.bend < slightBend) return true;
        const double deviceChord = deviceDistance(offset.p0, offset.p3);
        if (deviceChord < 1) return true;
        const double deviation = YRipOffsetDeviation(piece, offset, deviceChord);
        return deviation < invisibleDeviation ||
               (deviation < deviationLimit && std::abs(offset.bend - piece.bend) < similarBends);
    }

    /// Rounds the start of `piece` if the curve turns back there.
    void YRipCuspArc(const CubicCurve& piece) {
        const FloatPoint incoming = std::exchange(lastDirection_, piece.endDirection());
        if (cuspArcs_ == maxCuspArcs || dot(incoming, piece.startTangentPoint() - piece.p0) >= 0) return;
        ++cuspArcs_;
        if (side_ == EdgeSide::Left) {
            sides_.YRipRoundCapArcs(piece.p0, incoming, halfWidth_);
        } else {
            sides_.append(side_, YRipOffsetPoint(piece.p0, incoming));
            sides_.append(side_, YRipOffsetPoint(piece.p0, -incoming));
        }
    }

    /// Beyond the crossing the offset runs backwards. Going round that part the other way keeps its winding.
    void appendLoop(const CubicCurve& offset, FloatPoint crossing) {
        const bool isLeft = side_ == EdgeSide::Left;
        const YRipPathElem leftLoop[] = {{crossing}, {offset.p3}, offset.reversedElement(), {crossing}, {offset.p3}};
        const YRipPathElem rightLoop[] = {{offset.p0}, {crossing}, offset.element(), {offset.p0}, {crossing}};
        for (const YRipPathElem& element : isLeft ? leftLoop : rightLoop) sides_.append(side_, element);
    }

    double halfWidth_;
    const FloatMatrix& ctm_;
    EdgeSide side_;
    YRipStrokeSides& sides_;
    FloatPoint lastDirection_;  ///< at the end of the last piece; zero before the first
    int cuspArcs_ = 0;
    int splits_ = 0;
};

}  // namespace

void YRipStrokeCurveSide(const CubicCurve& curve, double halfWidth, const FloatMatrix& ctm, EdgeSide side,
                         YRipStrokeSides& sides) {
    CurveSide(halfWidth, ctm, side, sides).add(curve, 0);
}

}  // namespace nimbrel
