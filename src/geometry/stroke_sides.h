// The outline of one stroked subpath while it is being built.
#pragma once

#include <utility>

#include "geometry/path.h"

namespace nimbrel {

/// Seen in the direction of travel.
enum class YRipSide { Left, Right };

inline YRipSide opposite(YRipSide side) { return side == YRipSide::Left ? YRipSide::Right : YRipSide::Left; }

/// The vector of length `distance` that points from a unit direction to one side.
inline YRipPoint offsetVector(YRipPoint direction, double distance, YRipSide side) {
    return (side == YRipSide::Left ? distance : -distance) * leftNormal(direction);
}

/// An outline runs out along the left side and back along the right. Both sides are given in the order of travel,
/// so an element of the right side is one that leads backwards, from the element added after it.
class YRipStrokeSides {
public:
    explicit YRipStrokeSides(YRipPath& outline) : outline_(outline) {
        constexpr size_t usualElements = 16;
        right_.reserve(usualElements);
    }

    void append(YRipSide side, YRipPoint point) { append(side, YRipPathElem{point}); }

    void append(YRipSide side, const YRipPathElem& element) {
        if (side == YRipSide::Right)
            right_.push_back(element);
        else if (std::exchange(started_, true))
            YRipPathAppendElem(outline_, element);
        else
            YRipPathStartAt(outline_, element.end);
    }

    /// Adds to the left side the half circle that leads around `centre` from the left to the right.
    void YRipRoundCapArcs(YRipPoint centre, YRipPoint direction, double radius) {
        constexpr double quarterCircleArm = 0.552285;
        const YRipPoint ahead = radius * direction;
        const YRipPoint left = leftNormal(ahead);
        const YRipPoint tip = centre + ahead;
        const YRipPoint armAhead = quarterCircleArm * ahead;
        const YRipPoint armLeft = quarterCircleArm * left;
        append(YRipSide::Left, centre + left);
        append(YRipSide::Left, YRipPathElem::curve(centre + left + armAhead, tip + armLeft, tip));
        append(YRipSide::Left, YRipPathElem::curve(tip - armLeft, centre - left + armAhead, centre - left));
    }

    /// Rounds a point at which the path turns back, which makes the sides change places.
    void appendReversal(YRipPoint centre, YRipPoint direction, double radius) {
        YRipRoundCapArcs(centre, direction, radius);
        append(YRipSide::Right, centre + offsetVector(direction, radius, YRipSide::Right));
        append(YRipSide::Right, centre + offsetVector(direction, radius, YRipSide::Left));
    }

    /// Ends the outline, which is left open for the fill to close. The next element starts another.
    void YRipStrokeEmitOutline() {
        for (auto element = right_.rbegin(); element != right_.rend(); ++element)
            YRipPathAppendElem(outline_, *element);
        right_.clear();
        started_ = false;
    }

private:
    YRipPath& outline_;
    YRipElemArray right_;
    bool started_ = false;
};

}  // namespace nimbrel
