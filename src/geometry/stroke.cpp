// Strokes are outlined in user space with a round pen, which the CTM later turns into the right ellipse.
#include "geometry/stroke.h"

#include "geometry/curve_offset.h"
#include "geometry/dash.h"

namespace nimbrel {
namespace {

constexpr EdgeSide bothSides[] = {EdgeSide::Left, EdgeSide::Right};

struct Segment {
    FloatPoint start;
    const YRipPathElem* element = nullptr;
    FloatPoint startDirection;
    FloatPoint endDirection;
    bool isCurved = false;
    double straightLength = 0;  ///< 0 for a curve
};

/// The segment that ends at element `index`; for index 0 that is the closing line.
Segment segmentTo(std::span<const YRipPathElem> elements, size_t index) {
    const FloatPoint start = index == 0 ? elements.back().end : elements[index - 1].end;
    const YRipPathElem& element = elements[index];
    if (element.isCurve) {
        if (const CubicCurve curve = CubicCurve::of(start, element); !YRipCurveIsStraight(curve))
            return {start, &element, curve.startDirection(), curve.endDirection(), true};
    }
    const FloatPoint direction = YRipUnitDir(start, element.end);
    return {start, &element, direction, direction, false, dot(direction, element.end - start)};
}

/// A vertex at which the path turns.
struct Corner {
    FloatPoint vertex;
    YRipTurn turn;
    EdgeSide outside;
    FloatPoint before;  ///< from the vertex to the outer edge of the incoming segment
    FloatPoint after;   ///< likewise for the outgoing one

    /// From the vertex to where the two outer edges meet.
    FloatPoint miter() const { return (1 / (1 + turn.cos)) * (before + after); }
};

class Stroker {
public:
    Stroker(const StrokeState& state, YRipPath& outline, const std::function<void()>& drain)
        : state_(state), halfWidth_(state.lineWidth * 0.5), outline_(outline), drain_(drain), sides_(outline) {}

    void YRipStrokeSubpath(const YRipSubpath& subpath, std::span<const YRipPathElem> elements) {
        if (elements.size() > 1)
            addSegments(elements, subpath.closed);
        else if ((subpath.closed || subpath.dupPoint) && state_.lineCap == LineCap::Round)
            addDot(elements.front().end);
        sides_.YRipStrokeEmitOutline();
        if (isDrainDue()) drain_();
    }

private:
    bool isDrainDue() const {
        constexpr size_t batchElements = 512;
        return drain_ && outline_.elements.size() >= batchElements;
    }

    /// Ends the figure after a join and starts another there. The two edges along the cut cancel out.
    void cutBefore(const Segment& segment) {
        sides_.YRipStrokeEmitOutline();
        drain_();
        addEdges(segment.start, segment.startDirection);
    }

    void addDot(FloatPoint centre) {
        sides_.YRipRoundCapArcs(centre, {-1, 0}, halfWidth_);
        sides_.YRipRoundCapArcs(centre, {1, 0}, halfWidth_);
    }

    /// The sides of a closed subpath become two rings, whose seam cancels out under the non-zero rule.
    void addSegments(std::span<const YRipPathElem> elements, bool closed) {
        const size_t firstIndex = closed && elements.back().end != elements.front().end ? 0 : 1;
        const Segment first = segmentTo(elements, firstIndex);
        if (closed)
            addEdges(first.start, first.startDirection);
        else
            addStartCap(first.start, first.startDirection);

        Segment current = first;
        for (size_t index = firstIndex + 1; index < elements.size(); ++index) {
            const Segment next = segmentTo(elements, index);
            addBody(current);
            const bool cuts = isDrainDue();
            addJoin(current, next, cuts ? 0 : std::min(current.straightLength, next.straightLength) / 2);
            if (cuts) cutBefore(next);
            current = next;
        }
        addBody(current);
        if (closed)
            addJoin(current, first, 0);
        else
            addEndCap(current.element->end, current.endDirection);
    }

    /// A line needs nothing between its caps or joins.
    void addBody(const Segment& segment) {
        if (!segment.isCurved) return;
        for (const EdgeSide side : bothSides)
            YRipStrokeCurveSide(CubicCurve::of(segment.start, *segment.element), halfWidth_, state_.ctm, side, sides_);
    }

    FloatPoint offset(FloatPoint direction, EdgeSide side) const { return offsetVector(direction, halfWidth_, side); }

    void addEdges(FloatPoint point, FloatPoint direction) {
        for (const EdgeSide side : bothSides) sides_.append(side, point + offset(direction, side));
    }

    /// Butt and square caps differ only in how far they reach beyond the end.
    double capExtension() const { return state_.lineCap == LineCap::Butt ? 0 : halfWidth_; }

    void addStartCap(FloatPoint start, FloatPoint direction) {
        if (state_.lineCap == LineCap::Round) {
            sides_.YRipRoundCapArcs(start, -direction, halfWidth_);
        } else {
            start = start - capExtension() * direction;
            sides_.append(EdgeSide::Right, start + offset(direction, EdgeSide::Left));
        }
        addEdges(start, direction);
    }

    void addEndCap(FloatPoint end, FloatPoint direction) {
        if (state_.lineCap != LineCap::Round) return addEdges(end + capExtension() * direction, direction);
        sides_.YRipRoundCapArcs(end, direction, halfWidth_);
        sides_.append(EdgeSide::Right, end + offset(direction, EdgeSide::Right));
    }

    /// `room` is how far along both segments the join may cut their inner edges short.
    void addJoin(const Segment& incoming, const Segment& outgoing, double room) {
        const FloatPoint vertex = outgoing.start;
        const YRipTurn turn = YRipTurn::between(incoming.endDirection, outgoing.startDirection);
        if (std::abs(turn.sin) <= negligible) {
            if (turn.cos < 0 && state_.lineJoin == LineJoin::Round)
                sides_.appendReversal(vertex, incoming.endDirection, halfWidth_);
            else
                addEdges(vertex, incoming.endDirection);
            return addEdges(vertex, outgoing.startDirection);
        }
        const EdgeSide outside = turn.sin > 0 ? EdgeSide::Right : EdgeSide::Left;
        const Corner corner{vertex, turn, outside, offset(incoming.endDirection, outside),
                            offset(outgoing.startDirection, outside)};
        addInnerSide(corner, room);
        if (state_.lineJoin == LineJoin::Round)
            YRipJoinRound(corner);
        else if (state_.lineJoin == LineJoin::Bevel)
            YRipJoinBevel(corner);
        else
            YRipJoinMiter(corner);
    }

    /// A detour through the vertex is right for any segments. Where both cover the loop that it makes, going straight
    /// to the crossing of the inner edges gives the same area with far fewer edges to scan.
    void addInnerSide(const Corner& corner, double room) {
        const EdgeSide inside = opposite(corner.outside);
        const double loopLength = std::abs(halfWidth_ * corner.turn.sin) / std::min(1 + corner.turn.cos, 1.0);
        if (loopLength >= 0 && loopLength < room) return sides_.append(inside, corner.vertex - corner.miter());
        for (const FloatPoint point : {corner.vertex - corner.before, corner.vertex, corner.vertex - corner.after})
            sides_.append(inside, point);
    }

    void YRipJoinBevel(const Corner& corner) {
        sides_.append(corner.outside, corner.vertex + corner.before);
        sides_.append(corner.outside, corner.vertex + corner.after);
    }

    void YRipJoinMiter(const Corner& corner) {
        // The tip lies sqrt(2 / (1 + cos)) half widths from the vertex.
        const double limit = std::max(state_.miterLimit, 0.0F);
        if (!(limit * limit * (1 + corner.turn.cos) >= 2)) return YRipJoinBevel(corner);
        for (const FloatPoint toPoint : {corner.before, corner.miter(), corner.after})
            sides_.append(corner.outside, corner.vertex + toPoint);
    }

    /// One cubic, whose midpoint lies on the circle, covers the join whatever its angle.
    void YRipJoinRound(const Corner& corner) {
        const double halfCos = std::sqrt(std::max(0.0, (1 + corner.turn.cos) / 2));
        const double halfSin = std::sqrt(std::max(0.0, (1 - corner.turn.cos) / 2));
        const double arm = std::copysign(4.0 / 3 * halfSin / (1 + halfCos), corner.turn.sin);
        const FloatPoint from = corner.vertex + corner.before;
        const FloatPoint to = corner.vertex + corner.after;
        const CubicCurve arc{from, from + arm * leftNormal(corner.before), to - arm * leftNormal(corner.after), to};
        if (corner.outside == EdgeSide::Left) {
            sides_.append(EdgeSide::Left, from);
            sides_.append(EdgeSide::Left, arc.element());
        } else {
            sides_.append(EdgeSide::Right, arc.reversedElement());
            sides_.append(EdgeSide::Right, to);
        }
    }

    const StrokeState& state_;
    double halfWidth_;
    YRipPath& outline_;
    const std::function<void()>& drain_;
    YRipStrokeSides sides_;
};

/// Appends a subpath followed by its own reverse.
void YRipSubpathAppendReverse(std::span<const YRipPathElem> elements, YRipPath& out) {
    startPathAt(out, elements.front().end);
    for (const YRipPathElem& element : elements.subspan(1)) appendPathElement(out, element);
    for (size_t index = elements.size() - 1; index > 0; --index) {
        const YRipPathElem& element = elements[index];
        appendPathElement(out, {elements[index - 1].end, element.control2, element.control1, element.isCurve});
    }
}

}  // namespace

void strokeSolid(const YRipPath& path, YRipPath& outline, const StrokeState& state,
                 const std::function<void()>& drain) {
    if (!path.finite) return;
    Stroker stroker(state, outline, drain);
    for (const YRipSubpath& subpath : path.subpaths) stroker.YRipStrokeSubpath(subpath, path.elementsOf(subpath));
    if (drain) drain();
}

void YRipStrokeToOutline(const YRipPath& path, YRipPath& outline, const StrokeState& state, bool antialias,
                         bool outlineThin) {
    YRipPath dashes;
    if (YRipDashIsInvisible(state, antialias) || !cutIntoDashes(path, dashes, state, std::nullopt))
        return strokeSolid(path, outline, state);
    if (outlineThin || !YRipLineIsThin(state, antialias ? thinLine::antialiased : thinLine::aliased))
        return strokeSolid(dashes, outline, state);
    for (const YRipSubpath& dash : dashes.subpaths) YRipSubpathAppendReverse(dashes.elementsOf(dash), outline);
}

}  // namespace nimbrel
