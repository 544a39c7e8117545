#include "geometry/polygon_sweep.h"

#include <numeric>
#include <queue>

#include "geometry/cubic.h"
#include "support/call_bounds.h"
#include "support/error.h"

namespace nimbrel {
namespace {

/// What one combination may take: a few seconds, and a few million vertices.
constexpr int64_t mostSteps = 200'000'000;
constexpr int64_t stepsOfCrossing = 100;

constinit thread_local int64_t stepsLeft = INT64_MAX;

void takeSteps(int64_t count) {
    checkTime();
    stepsLeft -= count;
    require(stepsLeft >= 0, error::TooComplex);
}

// ---- Edges ----

void addLine(std::vector<PolygonEdge>& edges, FloatPoint from, FloatPoint to, PathOperand operand) {
    // The sweep draws what is level by itself.
    if (from.y < to.y) edges.push_back({from, to, operand, 1});
    if (from.y > to.y) edges.push_back({to, from, operand, -1});
}

/// How often a curve is halved before its pieces pass for straight. Each time brings them four times closer.
int halvingsOf(const CubicCurve& curve) {
    constexpr int most = 10;
    const FloatPoint first = curve.p0 - 2 * curve.p1 + curve.p2;
    const FloatPoint second = curve.p1 - 2 * curve.p2 + curve.p3;
    const double bend =
        std::max(std::abs(first.x), std::abs(second.x)) + std::max(std::abs(first.y), std::abs(second.y));
    int count = 0;
    for (double pieces = std::floor(0.75 * bend + 1); pieces > 1 && count < most; ++count)
        pieces = std::floor((pieces + 3) / 4);
    return count;
}

void addCurve(std::vector<PolygonEdge>& edges, const CubicCurve& curve, int halvings, PathOperand operand) {
    if (halvings == 0) return addLine(edges, curve.p0, curve.p3, operand);
    const auto [first, second] = YRipBezierHalve(curve);
    addCurve(edges, first, halvings - 1, operand);
    addCurve(edges, second, halvings - 1, operand);
}

// ---- The sweep ----

/// How often the outlines of each operand wind around a place.
struct Windings {
    int32_t first = 0;
    int32_t second = 0;

    bool operator==(const Windings&) const = default;
    friend Windings operator+(Windings a, Windings b) { return {a.first + b.first, a.second + b.second}; }
};

/// Says which windings are inside the result.
struct InsideTest {
    PathOperation operation;
    int32_t firstMask;

    bool operator()(Windings windings) const {
        const bool first = (windings.first & firstMask) != 0;
        const bool second = (windings.second & 1) != 0;
        switch (operation) {
            case PathOperation::Intersection: return first && second;
            case PathOperation::Union: return first || second;
            case PathOperation::Difference: return first && !second;
            case PathOperation::ReverseDifference: return second && !first;
        }
        return false;
    }
};

/// The vertices of the result. Each knows the next along its outline, which keeps the inside on its left.
class Outlines {
public:
    size_t add(FloatPoint point) {
        vertices_.push_back({point, unset});
        return vertices_.size() - 1;
    }
    void connect(size_t from, size_t to) { vertices_[from].next = to; }

    YRipPath path() {
        YRipPath path;
        for (size_t start = 0; start < vertices_.size(); ++start) write(path, start);
        return path;
    }

private:
    static constexpr size_t unset = SIZE_MAX;
    struct Vertex {
        FloatPoint point;
        size_t next;
    };
    struct Corner {
        float x, y;
        bool operator==(const Corner&) const = default;
    };

    /// Writes the outline through a vertex, unless that is done.
    void write(YRipPath& path, size_t start) {
        corners_.clear();
        for (size_t at = start; vertices_[at].next != unset;) {
            const auto [point, next] = vertices_[at];
            const Corner corner{static_cast<float>(point.x), static_cast<float>(point.y)};
            if (corners_.empty() || corner != corners_.back()) corners_.push_back(corner);
            vertices_[at].next = unset;
            at = next;
        }
        while (corners_.size() > 1 && corners_.back() == corners_.front()) corners_.pop_back();
        if (corners_.size() < 3) return;
        YRipPathMoveTo(path, corners_.front().x, corners_.front().y);
        for (const Corner corner : std::span(corners_).subspan(1)) YRipPathLineTo(path, corner.x, corner.y);
    }

    std::vector<Vertex> vertices_;
    std::vector<Corner> corners_;
};

/// An edge between two heights without an end of any edge in between. Edges that lie on each other there are one
/// strand.
struct Strand {
    const PolygonEdge* edge;
    double x;  ///< at the lower height
    double topX;
    Windings change;  ///< from its left to its right
    Windings left;
    bool onOutline = false;
    bool runsUp = false;  ///< the outline does, as the inside is to its left
    size_t vertex = 0;    ///< the newest of its end of the outline

    Windings right() const { return left + change; }
    void standRightOf(Windings before, const InsideTest& isInside) {
        left = before;
        runsUp = isInside(left);
        onOutline = runsUp != isInside(right());
    }
};

/// Where a strand that is on the outline meets a height, from below or from above.
struct StrandEnd {
    Strand* strand;
    double x;
    bool startsHere;

    /// Whether the outline comes to the height along the strand.
    bool arrives() const { return strand->runsUp != startsHere; }
};

class Sweep {
public:
    Sweep(std::vector<PolygonEdge> edges, InsideTest isInside) : edges_(std::move(edges)), isInside_(isInside) {}

    YRipPath run() {
        std::ranges::sort(edges_, {}, [](const PolygonEdge& edge) { return edge.bottom.y; });
        const std::vector<double> heights = heightsOfEnds();
        size_t started = 0;
        for (size_t i = 0; i < heights.size(); ++i) {
            std::erase_if(active_, [&](const ActiveEdge& active) { return active.edge->top.y == heights[i]; });
            const size_t before = active_.size();
            for (; started < edges_.size() && edges_[started].bottom.y == heights[i]; ++started)
                active_.push_back({&edges_[started], 0, edges_[started].bottom.x});
            takeSteps(static_cast<int64_t>(active_.size() + 1));
            const double next = i + 1 < heights.size() ? heights[i + 1] : heights[i];
            orderActive(before, next);
            makeStrands();
            joinAcross(heights[i]);
            bottomY_ = heights[i];
            crossStrands(heights[i], next);
        }
        return outlines_.path();
    }

private:
    struct ActiveEdge {
        const PolygonEdge* edge;
        double x;
        double topX;
    };
    /// Two neighbours of which the left one ends further right.
    struct Crossing {
        double y;
        double x;
        size_t left;
        size_t right;
        bool operator>(const Crossing& other) const { return y > other.y; }
    };

    std::vector<double> heightsOfEnds() const {
        std::vector<double> heights;
        heights.reserve(2 * edges_.size());
        for (const PolygonEdge& edge : edges_) heights.insert(heights.end(), {edge.bottom.y, edge.top.y});
        std::ranges::sort(heights);
        heights.erase(std::ranges::unique(heights).begin(), heights.end());
        return heights;
    }

    /// Takes the active edges, the last of which are new, from the height that they have reached to the next one,
    /// and puts them in order from left to right.
    void orderActive(size_t newFrom, double next) {
        for (ActiveEdge& active : active_) active = {active.edge, active.topX, active.edge->xAt(next)};
        const auto middle = active_.begin() + static_cast<ptrdiff_t>(newFrom);
        const auto comesFirst = [](const ActiveEdge& a, const ActiveEdge& b) {
            return a.x < b.x || (a.x == b.x && a.topX < b.topX);
        };
        // After a height most edges are as they were.
        if (!std::is_sorted(active_.begin(), middle, comesFirst)) std::sort(active_.begin(), middle, comesFirst);
        std::sort(middle, active_.end(), comesFirst);
        std::inplace_merge(active_.begin(), middle, active_.end(), comesFirst);
    }

    void makeStrands() {
        std::swap(strands_, below_);
        strands_.clear();
        for (const auto& [edge, x, topX] : active_) {
            const Windings change =
                edge->operand == PathOperand::First ? Windings{edge->direction, 0} : Windings{0, edge->direction};
            if (!strands_.empty() && strands_.back().x == x && strands_.back().topX == topX) {
                strands_.back().change = strands_.back().change + change;
            } else {
                strands_.push_back({edge, x, topX, change, {}});
            }
        }
        Windings windings;
        for (Strand& strand : strands_) {
            strand.standRightOf(windings, isInside_);
            windings = strand.right();
        }
    }

    /// Ends the strands below a height and starts those above it. Seen from the left, the result is the same on both
    /// sides of the height up to the first end, and again after every second one; in between lies a level edge.
    void joinAcross(double y) {
        ends_.clear();
        for (Strand& strand : below_)
            if (strand.onOutline) ends_.push_back({&strand, strand.topX, false});
        const auto middle = static_cast<ptrdiff_t>(ends_.size());
        for (Strand& strand : strands_)
            if (strand.onOutline) ends_.push_back({&strand, strand.x, true});
        std::inplace_merge(ends_.begin(), ends_.begin() + middle, ends_.end(),
                           [](const StrandEnd& a, const StrandEnd& b) { return a.x < b.x; });
        joinPairs(ends_, y);
    }

    void joinPairs(std::span<const StrandEnd> ends, double y) {
        for (size_t i = 0; i + 1 < ends.size(); i += 2) {
            const StrandEnd &first = ends[i], &second = ends[i + 1];
            const bool continues = first.strand->edge == second.strand->edge && first.x == second.x;
            if (continues && !first.startsHere && second.startsHere) {
                second.strand->vertex = first.strand->vertex;
                continue;
            }
            const size_t from = reach(first, y);
            if (first.x == second.x) {
                reach(second, from);
                continue;
            }
            const size_t to = reach(second, y);
            first.arrives() ? outlines_.connect(from, to) : outlines_.connect(to, from);
        }
    }

    size_t reach(const StrandEnd& end, double y) {
        const size_t vertex = outlines_.add({end.x, y});
        reach(end, vertex);
        return vertex;
    }
    void reach(const StrandEnd& end, size_t vertex) {
        if (!end.startsHere)
            end.strand->runsUp ? outlines_.connect(end.strand->vertex, vertex)
                               : outlines_.connect(vertex, end.strand->vertex);
        end.strand->vertex = vertex;
    }

    /// Brings the strands into the order that they have at the next height, by exchanging neighbours from the lowest
    /// crossing to the highest. Rounding may displace a crossing, but never leaves one out.
    void crossStrands(double y, double next) {
        const size_t count = strands_.size();
        places_.resize(count);
        std::iota(places_.begin(), places_.end(), 0);
        order_ = places_;
        for (size_t place = 0; place + 1 < count; ++place) expectCrossing(place, y, next);
        if (crossings_.empty()) return;

        while (!crossings_.empty()) {
            const Crossing crossing = crossings_.top();
            crossings_.pop();
            const size_t place = places_[crossing.left];
            if (places_[crossing.right] != place + 1) continue;
            takeSteps(stepsOfCrossing);
            std::swap(order_[place], order_[place + 1]);
            std::swap(places_[crossing.left], places_[crossing.right]);
            exchange(strands_[crossing.left], strands_[crossing.right], crossing);
            if (place > 0) expectCrossing(place - 1, crossing.y, next);
            if (place + 2 < count) expectCrossing(place + 1, crossing.y, next);
        }
        std::vector<Strand> reordered;
        reordered.reserve(count);
        for (const size_t index : order_) reordered.push_back(strands_[index]);
        strands_ = std::move(reordered);
    }

    void expectCrossing(size_t place, double y, double next) {
        const size_t leftIndex = order_[place], rightIndex = order_[place + 1];
        const Strand &left = strands_[leftIndex], &right = strands_[rightIndex];
        if (left.topX <= right.topX) return;
        const double gap = right.x - left.x;
        const double share = std::clamp(gap / (gap + left.topX - right.topX), 0.0, 1.0);
        const double crossingY = bottomY_ + share * (next - bottomY_);
        crossings_.push({std::clamp(crossingY, y, next), left.x + share * (left.topX - left.x), leftIndex, rightIndex});
    }

    void exchange(Strand& left, Strand& right, const Crossing& crossing) {
        Strand oldLeft = left, oldRight = right;
        right.standRightOf(oldLeft.left, isInside_);
        left.standRightOf(right.right(), isInside_);
        ends_.clear();
        if (oldLeft.onOutline) ends_.push_back({&oldLeft, crossing.x, false});
        if (oldRight.onOutline) ends_.push_back({&oldRight, crossing.x, false});
        if (right.onOutline) ends_.push_back({&right, crossing.x, true});
        if (left.onOutline) ends_.push_back({&left, crossing.x, true});
        joinPairs(ends_, crossing.y);
    }

    std::vector<PolygonEdge> edges_;
    InsideTest isInside_;
    std::vector<ActiveEdge> active_;
    std::vector<Strand> strands_;
    std::vector<Strand> below_;  ///< the strands under the current height
    std::vector<StrandEnd> ends_;
    std::priority_queue<Crossing, std::vector<Crossing>, std::greater<>> crossings_;
    std::vector<size_t> order_;   ///< the strands from left to right
    std::vector<size_t> places_;  ///< of the strands in that order
    double bottomY_ = 0;
    Outlines outlines_;
};

}  // namespace

void YRipClipAddSubpaths(std::vector<PolygonEdge>& edges, const YRipPath& path, PathOperand operand,
                         const YRipRect& box) {
    for (const YRipSubpath& subpath : path.subpaths) {
        const std::span<const YRipPathElem> elements = path.elementsOf(subpath);
        if (elements.size() < 2 || !YRipRectsOverlap(boundsOf(elements), box)) continue;
        FloatPoint current = elements.front().end;
        for (const YRipPathElem& element : elements.subspan(1)) {
            const CubicCurve curve = CubicCurve::of(current, element);
            element.isCurve ? addCurve(edges, curve, halvingsOf(curve), operand)
                            : addLine(edges, current, element.end, operand);
            current = element.end;
        }
        addLine(edges, current, elements.front().end, operand);
    }
}

SweepLimit::SweepLimit(int64_t steps)
    : withheld_(std::max<int64_t>(stepsLeft - steps, 0)), before_(stepsLeft - withheld_) {
    stepsLeft = before_;
}

SweepLimit::~SweepLimit() { stepsLeft += withheld_; }

int64_t SweepLimit::taken() const { return before_ - stepsLeft; }

YRipPath YRipClipSweep(std::vector<PolygonEdge> edges, PathOperation operation, FillRule firstRule) {
    const SweepLimit limit(mostSteps);
    return Sweep(std::move(edges), {operation, firstRule == FillRule::NonZero ? -1 : 1}).run();
}

}  // namespace nimbrel
