// The outline of one stroked subpath while it is being built.
#pragma once

#include <utility>

#include "geometry/path.h"

namespace nimbrel {

/// Seen in the direction of travel.
enum class EdgeSide { Left, Right };

inline EdgeSide opposite(EdgeSide side) { return side == EdgeSide::Left ? EdgeSide::Right : EdgeSide::Left; }

/// The vector of length `distance` that points from a unit direction to one side.
inline FloatPoint offsetVector(FloatPoint direction, double distance, EdgeSide side) {
    return (side == EdgeSide::Left ? distance : -distance) * leftNormal(direction);
}

/// An outline runs out along the left side and back along the right. Both sides are given in the order of travel,
/// so an element of the right side is one that leads backwards, from the element added after it.
class YRipStrokeSides {
public:
    explicit YRipStrokeSides(YRipPath& outline) : outline_(outline) {
        constexpr size_t usualElements = 16;
        right_.reserve(usualElements);
    }

    void append(EdgeSide side, FloatPoint point) { append(side, YRipPathElem{point}); }

    void append(EdgeSide side, const YRipPathElem& element) {
        if (side == EdgeSide::Right)
            right_.push_back(element);
        else if (std::exchange(started_, true))
            appendPathElement(outline_, element);
        else
            startPathAt(outline_, element.end);
    }

    /// Adds to the left side the half circle that leads around `centre` from the left to the right.
    void YRipRoundCapArcs(FloatPoint centre, FloatPoint direction, double radius) {
        constexpr double quarterCircleArm = 0.552285;
        const FloatPoint ahead = radius * direction;
        const FloatPoint left = leftNormal(ahead);
        const FloatPoint tip = centre + ahead;
        const FloatPoint armAhead = quarterCircleArm * ahead;
        const FloatPoint armLeft = quarterCircleArm * left;
        append(EdgeSide::Left, centre + left);
        append(EdgeSide::Left, YRipPathElem::curve(centre + left + armAhead, tip + armLeft, tip));
        append(EdgeSide::Left, YRipPathElem::curve(tip - armLeft, centre - left + armAhead, centre - left));
    }

    /// Rounds a point at which the path turns back, which makes the sides change places.
    void appendReversal(FloatPoint centre, FloatPoint direction, double radius) {
        YRipRoundCapArcs(centre, direction, radius);
        append(EdgeSide::Right, centre + offsetVector(direction, radius, EdgeSide::Right));
        append(EdgeSide::Right, centre + offsetVector(direction, radius, EdgeSide::Left));
    }

    /// Ends the outline, which is left open for the fill to close. The next element starts another.
    void YRipStrokeEmitOutline() {
        for (auto element = right_.rbegin(); element != right_.rend(); ++element) appendPathElement(outline_, *element);
        right_.clear();
        started_ = false;
    }

private:
    YRipPath& outline_;
    YRipElemArray right_;
    bool started_ = false;
};

}  // namespace nimbrel
