// Combining two sets of polygons: their edges are swept upwards, and the outlines of the result are put together.
#pragma once

#include "geometry/path.h"

namespace nimbrel {

/// `Difference` is the first operand without the second, `ReverseDifference` the second without the first.
enum class PathOperation : uint8_t { Intersection = 0, Union = 1, Difference = 2, ReverseDifference = 3 };

enum class PathOperand : uint8_t { First, Second };

/// An edge of a polygon, from its lower end to its upper one.
struct PolygonEdge {
    FloatPoint bottom;
    FloatPoint top;
    PathOperand operand;
    int8_t direction;  ///< 1 when the outline runs up the edge, -1 when down

    double xAt(double y) const {
        return y == top.y ? top.x : bottom.x + (y - bottom.y) * ((top.x - bottom.x) / (top.y - bottom.y));
    }
};

/// Adds the edges of the subpaths whose boxes overlap `box`. Curves are flattened, and open subpaths closed.
void YRipClipAddSubpaths(std::vector<PolygonEdge>& edges, const YRipPath& path, PathOperand operand,
                         const YRipRect& box);

/// While one lives, the thread's combinations may take so many steps. They are counted rather than timed, because what
/// is too complex to combine is drawn in another way, and a page must come out the same on every machine.
class SweepLimit {
public:
    explicit SweepLimit(int64_t steps);
    ~SweepLimit();
    SweepLimit(const SweepLimit&) = delete;
    SweepLimit& operator=(const SweepLimit&) = delete;

    int64_t taken() const;

private:
    int64_t withheld_;  ///< what the enclosing limit has beyond this one
    int64_t before_;
};

/// The outlines of the result, with its inside on their left, so that either rule fills it. The second operand is
/// filled with the even-odd rule. Fails with error::TooComplex rather than run for long.
YRipPath YRipClipSweep(std::vector<PolygonEdge> edges, PathOperation operation, FillRule firstRule);

}  // namespace nimbrel
