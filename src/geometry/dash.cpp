#include "geometry/dash.h"

#include <numeric>

#include "geometry/cubic.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

// In user units. A dash of no length is drawn as a tiny segment, which gives its caps a direction.
constexpr double stubLength = 0.004;           // given
constexpr double segmentEndTolerance = 0.001;  // given

// A curve is halved in search of its visible parts, at a cost in steps of the pattern. What is still huge after so many
// halvings is beyond the precision of its coordinates.
constexpr int maxCullingDepth = 40;
constexpr int stepsPerHalving = 32;

/// The position in a dash pattern.
class YRipDashCursor {
public:
    YRipDashCursor(std::span<const float> entries, double phase)
        : remaining(entries[0]), entries_(entries), period_(2 * std::accumulate(entries.begin(), entries.end(), 0.0)) {
        skipEmptyPairs();
        if (phase < 0) phase = std::fmod(phase, period_) + period_;
        if (phase > 0) skip(phase);
    }

    /// Moves to the start of the next entry.
    void YRipDashStep() {
        index_ = (index_ + 1) % entries_.size();
        remaining = entries_[index_];
        on = !on;
        skipEmptyPairs();
    }

    /// Moves on by any length at a fixed cost.
    void skip(double length) {
        if (length >= remaining) {
            length = std::fmod(length - remaining, period_);
            YRipDashStep();
        }
        for (size_t steps = 0; length >= remaining && steps < 2 * entries_.size(); ++steps) {
            length -= remaining;
            YRipDashStep();
        }
        remaining = std::max(0.0, remaining - length);
    }

    double remaining;  ///< of the current entry
    bool on = true;

private:
    bool YRipDashNextIsZero() const {
        constexpr float zeroAsFixed = 0x1p-17F;
        return entries_[(index_ + 1) % entries_.size()] < zeroAsFixed;
    }

    void skipEmptyPairs() {
        for (size_t pairs = 0; remaining == 0 && YRipDashNextIsZero() && pairs < entries_.size(); ++pairs) {
            index_ = (index_ + 2) % entries_.size();
            remaining = entries_[index_];
        }
    }

    std::span<const float> entries_;
    double period_;  ///< twice the sum, since a pattern of odd length comes back inverted
    size_t index_ = 0;
};

/// The device rectangle outside of which a dash leaves no trace on the target.
class Reach {
public:
    Reach(const YRipRect& visible, const StrokeState& state) : toDevice_(Affine::from(state.ctm)) {
        constexpr double roomForScanning = 2;
        const auto margin = static_cast<float>(strokeReach(state) + roomForScanning);
        box_ = widenRect(visible, margin, margin);
    }

    /// The parameters between which a line is inside; the first is not below the second when it never is.
    std::pair<double, double> insidePart(FloatPoint from, FloatPoint to) const {
        const FloatPoint start = toDevice_.map(from);
        const FloatPoint delta = toDevice_.map(to) - start;
        double enter = 0;
        double leave = 1;
        const auto keepWithin = [&](double position, double speed, double low, double high) {
            if (speed == 0) {
                if (position < low || position > high) leave = 0;
                return;
            }
            enter = std::max(enter, ((speed > 0 ? low : high) - position) / speed);
            leave = std::min(leave, ((speed > 0 ? high : low) - position) / speed);
        };
        keepWithin(start.x, delta.x, box_.left, box_.right);
        keepWithin(start.y, delta.y, box_.bottom, box_.top);
        return {enter, leave};
    }

    enum class Place { Outside, Near, FarBeyond };

    Place placeOf(const CubicCurve& curve) const {
        const CubicCurve device{toDevice_.map(curve.p0), toDevice_.map(curve.p1), toDevice_.map(curve.p2),
                                toDevice_.map(curve.p3)};
        const auto [left, right] = std::ranges::minmax(device.values(&FloatPoint::x));
        const auto [bottom, top] = std::ranges::minmax(device.values(&FloatPoint::y));
        if (right < box_.left || left > box_.right || top < box_.bottom || bottom > box_.top) return Place::Outside;
        const double size = std::max(box_.width(), box_.height());
        return std::max(right - left, top - bottom) <= size ? Place::Near : Place::FarBeyond;
    }

private:
    Affine toDevice_;  ///< in double precision, as the ends of a huge line must still place its middle
    YRipRect box_;
};

/// How many entries of the pattern one path may walk through. A wide dash costs more to scan than a narrow one, and a
/// line may run on for ever where nothing tells which part of it can be seen.
int64_t mostSteps(const StrokeState& state, bool visiblePartIsKnown) {
    constexpr double stepsTimesWidth = 1 << 24, mostUnseen = 1 << 21, fewest = 1 << 12;
    const double affordable = stepsTimesWidth / std::max(1.0, YRipDeviceLineWidth(state, state.lineWidth));
    return static_cast<int64_t>(std::clamp(affordable, fewest, visiblePartIsKnown ? stepsTimesWidth : mostUnseen));
}

class Dasher {
public:
    Dasher(const StrokeState& state, const std::optional<YRipRect>& visible, YRipPath& dashes)
        : start_(state.dashPattern(), state.dashPhase),
          cursor_(start_),
          stepsLeft_(mostSteps(state, visible.has_value())),
          dashes_(dashes) {
        if (visible) reach_.emplace(*visible, state);
    }

    bool exhausted() const { return stepsLeft_ <= 0; }

    void addSubpath(const YRipSubpath& subpath, std::span<const YRipPathElem> elements) {
        const FloatPoint start = elements.front().end;
        if (elements.size() == 1) return copyLonePoint(subpath, start);

        const size_t firstDash = dashes_.subpaths.size();
        cursor_ = start_;
        penDown_ = false;
        FloatPoint current = start;
        for (const YRipPathElem& element : elements.subspan(1)) {
            if (element.isCurve)
                addCurve(CubicCurve::of(current, element), 0);
            else
                addLine(current, element.end);
            current = element.end;
        }
        if (!subpath.closed) return dropDashAtEnd();
        if (current != start) addLine(current, start);
        if (penDown_) joinAcrossStart(firstDash);
    }

private:
    void copyLonePoint(const YRipSubpath& subpath, FloatPoint point) {
        startPathAt(dashes_, point);
        dashes_.subpaths.back().closed = subpath.closed;
        dashes_.subpaths.back().dupPoint = subpath.dupPoint;
    }

    /// Where an open subpath ends, only a dash that has no length anyway may start.
    void dropDashAtEnd() {
        if (penDown_ && startedAtVertex_) removeSubpath(dashes_, dashes_.subpaths.size() - 1);
    }

    /// Makes one dash of the last and the first of a closed subpath, if they meet.
    void joinAcrossStart(size_t firstDash) {
        const YRipSubpath first = dashes_.subpaths[firstDash];
        if (dashes_.elements[first.first].end != dashes_.elements.back().end) return;
        if (firstDash + 1 == dashes_.subpaths.size()) return YRipPathClose(dashes_);

        for (size_t index = 1; index < first.count; ++index)
            appendPathElement(dashes_, YRipPathElem(dashes_.elements[first.first + index]));
        removeSubpath(dashes_, firstDash);
    }

    void addLine(FloatPoint from, FloatPoint to) {
        const auto [enter, leave] = reach_ ? reach_->insidePart(from, to) : std::pair(0.0, 1.0);
        const double length = YRipPointDistance(from, to);
        if (!(enter < leave)) return skip(length);
        if (enter > 0) skip(enter * length);
        walkLine(interpolate(from, to, enter), leave < 1 ? interpolate(from, to, leave) : to);
        if (leave < 1) skip((1 - leave) * length);
    }

    void addCurve(const CubicCurve& curve, int depth) {
        if (exhausted()) return;
        const Reach::Place place = reach_ ? reach_->placeOf(curve) : Reach::Place::Near;
        if (place == Reach::Place::Near) return walkCurve(curve);
        if (place == Reach::Place::Outside || depth == maxCullingDepth) return skip(YRipCurveLength(curve));
        takeSteps(stepsPerHalving);
        const auto [first, second] = YRipBezierHalve(curve);
        addCurve(first, depth + 1);
        addCurve(second, depth + 1);
    }

    void walkLine(FloatPoint from, FloatPoint to) {
        const FloatPoint direction = YRipUnitDir(from, to);
        double length = YRipPointDistance(from, to);
        while (cursor_.remaining <= length + negligible && !exhausted()) {
            const FloatPoint end = from + cursor_.remaining * direction;
            draw(from, {cursor_.remaining == 0 ? from + stubLength * direction : end});
            from = end;
            length -= cursor_.remaining;
            nextEntry();
            if (length <= segmentEndTolerance) return startEntryAtEnd(to, direction);
        }
        draw(from, {to});
        cursor_.remaining -= length;
    }

    void walkCurve(CubicCurve curve) {
        double length = YRipCurveLength(curve);
        while (cursor_.remaining <= length + segmentEndTolerance && !exhausted()) {
            const auto [dash, rest] = YRipBezierSplit(curve, YRipCurveParamAtLength(curve, length, cursor_.remaining));
            draw(curve.p0, cursor_.remaining == 0 ? YRipPathElem{curve.p0 + stubLength * curve.startDirection()}
                                                  : dash.element());
            length -= cursor_.remaining;
            nextEntry();
            if (length <= segmentEndTolerance) return startEntryAtEnd(curve.p3, curve.endDirection());
            curve = rest;
        }
        draw(curve.p0, curve.element());
        cursor_.remaining -= length;
    }

    /// A dash that starts on a vertex takes the incoming direction, so that it gets the join there.
    void startEntryAtEnd(FloatPoint end, FloatPoint direction) {
        draw(end - stubLength * direction, {end});
        startedAtVertex_ = true;
        if (cursor_.remaining <= negligible) nextEntry();
    }

    void draw(FloatPoint from, const YRipPathElem& element) {
        if (!cursor_.on) return;
        if (!std::exchange(penDown_, true)) startPathAt(dashes_, from);
        startedAtVertex_ = false;
        appendPathElement(dashes_, element);
    }

    void nextEntry() {
        cursor_.YRipDashStep();
        penDown_ = false;
        takeSteps(1);
    }

    void takeSteps(int count) {
        checkTime();
        stepsLeft_ -= count;
    }

    void skip(double length) {
        cursor_.skip(length);
        penDown_ = false;
    }

    const YRipDashCursor start_;
    YRipDashCursor cursor_;
    std::optional<Reach> reach_;
    int64_t stepsLeft_;
    YRipPath& dashes_;
    bool penDown_ = false;          ///< the last subpath of `dashes_` is the dash being walked
    bool startedAtVertex_ = false;  ///< and has got no further yet
};

}  // namespace

bool cutIntoDashes(const YRipPath& path, YRipPath& dashes, const StrokeState& state,
                   const std::optional<YRipRect>& visible) {
    YRipPathFree(dashes);
    if (!path.finite || !std::ranges::all_of(state.dashPattern(), [](float entry) { return entry >= 0; })) return true;
    Dasher dasher(state, visible, dashes);
    for (const YRipSubpath& subpath : path.subpaths) {
        dasher.addSubpath(subpath, path.elementsOf(subpath));
        if (dasher.exhausted()) return false;
    }
    return true;
}

}  // namespace nimbrel
