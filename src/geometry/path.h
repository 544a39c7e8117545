// Paths of lines and cubic curves: building them, and recognising the simple ones.
#pragma once

#include "geometry/point.h"
#include "geometry/rect.h"
#include "support/counted_memory.h"

#include <span>
#include <vector>

namespace nimbrel {

enum class FillRule : uint8_t { EvenOdd = 0, NonZero = 1 };

/// A line or a cubic curve from the end of the element before it.
struct YRipPathElem {
    FloatPoint end;
    FloatPoint control1{};  ///< curves only
    FloatPoint control2{};  ///< curves only
    bool isCurve = false;

    static YRipPathElem curve(FloatPoint control1, FloatPoint control2, FloatPoint end) {
        return {end, control1, control2, true};
    }
    bool operator==(const YRipPathElem&) const = default;
};

using YRipElemArray = CountedVector<YRipPathElem>;

/// A run of a path's elements. The first one only gives the start point.
struct YRipSubpath {
    size_t first = 0;
    size_t count = 0;
    bool closed = false;    ///< no closing element is stored
    bool dupPoint = false;  ///< a segment of no length was left out, so a lone point is drawn as a dot
};

/// A path in single-precision coordinates. Change it through the functions below.
struct YRipPath {
    YRipElemArray elements;
    CountedVector<YRipSubpath> subpaths;
    YRipRect bbox;       ///< of all points and control points; meaningless without subpaths
    bool finite = true;  ///< a path with an infinite or NaN coordinate paints nothing

    std::span<const YRipPathElem> elementsOf(const YRipSubpath& subpath) const {
        return {elements.data() + subpath.first, subpath.count};
    }
};

void YRipPathMoveTo(YRipPath& path, float x, float y);

// A segment without a current point only starts a subpath at its end. After a closed subpath, it starts a new
// one at that subpath's start.
void YRipPathLineTo(YRipPath& path, float x, float y);
void YRipPathCurveTo(YRipPath& path, float x1, float y1, float x2, float y2, float x3, float y3);
/// A curve whose first control point is the current point.
void YRipPathCurveToV(YRipPath& path, float x2, float y2, float x3, float y3);
/// A curve whose second control point is its end.
void YRipPathCurveToY(YRipPath& path, float x1, float y1, float x3, float y3);

void YRipPathClose(YRipPath& path);

/// YRipPathMoveTo for a point that is rounded to single precision first.
void startPathAt(YRipPath& path, FloatPoint point);
/// YRipPathLineTo or YRipPathCurveTo for an element that is rounded to single precision first.
void appendPathElement(YRipPath& path, const YRipPathElem& element);

/// Adds an open subpath through the corners of `rect`, from its top left towards its top right.
void addCorners(YRipPath& path, const YRipRect& rect);

/// Empties the path, which keeps its storage for the next use.
void YRipPathFree(YRipPath& path);

/// Takes a subpath out. The box stays as it is.
void removeSubpath(YRipPath& path, size_t index);

/// Adds copies of the subpaths of `source` whose boxes do not overlap `box`.
void YRipPathCopyOutside(YRipPath& path, const YRipPath& source, const YRipRect& box);

/// The box around all points and control points of at least one element.
YRipRect boundsOf(std::span<const YRipPathElem> elements);

/// Moves all subpaths of `source` to the end of `path`.
void YRipPathAppendPath(YRipPath& path, YRipPath& source);

inline bool YRipPathIsEmpty(const YRipPath& path) { return path.subpaths.empty(); }

/// Whether the paths have exactly the same segments.
bool YRipPathEqual(const YRipPath& a, const YRipPath& b);

inline bool YRipPathIsSinglePoint(const YRipPath& path) { return path.elements.size() == 1; }

/// Whether the path has subpaths and every stored segment is a horizontal or vertical line.
bool YRipPathIsRectilinear(const YRipPath& path);

/// Whether the path is one subpath around a rectangle with sides along the axes.
bool pathIsRectangle(const YRipPath& path);

}  // namespace nimbrel
