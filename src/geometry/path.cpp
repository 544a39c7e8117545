/*
 * Builds paths and edits, compares and classifies them. A path is one flat array of elements,
 * which the subpaths divide in order by their first index and count, so whatever inserts or
 * removes elements must shift those indices too. Lines and curves first pass through
 * prepareSegment, which makes sure that there is an open subpath, and then through appendSegment,
 * which stores them at its end. The bounding box and the finite flag are kept up to date as points
 * are added.
 */
#include "geometry/path.h"

namespace nimbrel {
namespace {

// The box must already hold a point, which YRipPathMoveTo sees to. Once false, the flag stays so
// until YRipPathFree.
void YRipPathExtendBBox(YRipPath& path, float x, float y) {
    path.bbox = united(path.bbox, {x, y, x, y});
    path.finite &= std::isfinite(x) && std::isfinite(y);
}

/// Makes sure that the last subpath can take a segment to (x, y). False when the segment only started the path.
bool prepareSegment(YRipPath& path, float x, float y) {
    // Without a current point, the end of the segment becomes the start of the path, and the
    // control points of a curve are dropped.
    if (YRipPathIsEmpty(path)) {
        YRipPathMoveTo(path, x, y);
        return false;
    }
    // After a close, drawing goes on from the start of the closed subpath, in a new one. The point
    // is passed by value, since the move may reallocate both arrays.
    if (const YRipSubpath& last = path.subpaths.back(); last.closed) startPathAt(path, path.elements[last.first].end);
    YRipPathExtendBBox(path, x, y);
    return true;
}

void appendSegment(YRipPath& path, const YRipPathElem& segment) {
    const FloatPoint current = path.elements.back().end;
    // A segment without extent is only noted in the flag. A curve that returns to its start is
    // kept if a control point lies elsewhere.
    if (segment.end == current && (!segment.isCurve || (segment.control1 == current && segment.control2 == current))) {
        path.subpaths.back().dupPoint = true;
        return;
    }
    path.elements.push_back(segment);
    ++path.subpaths.back().count;
}

}  // namespace

void YRipPathMoveTo(YRipPath& path, float x, float y) {
    // Replaces the box left over from before YRipPathFree, which does not reset it.
    if (YRipPathIsEmpty(path)) path.bbox = {x, y, x, y};
    YRipPathExtendBBox(path, x, y);
    path.elements.push_back({{x, y}});
    path.subpaths.push_back({.first = path.elements.size() - 1, .count = 1});
}

void YRipPathLineTo(YRipPath& path, float x, float y) {
    if (prepareSegment(path, x, y)) appendSegment(path, {{x, y}});
}

void YRipPathCurveTo(YRipPath& path, float x1, float y1, float x2, float y2, float x3, float y3) {
    if (!prepareSegment(path, x3, y3)) return;
    YRipPathExtendBBox(path, x1, y1);
    YRipPathExtendBBox(path, x2, y2);
    appendSegment(path, YRipPathElem::curve({x1, y1}, {x2, y2}, {x3, y3}));
}

void YRipPathCurveToV(YRipPath& path, float x2, float y2, float x3, float y3) {
    if (!prepareSegment(path, x3, y3)) return;
    YRipPathExtendBBox(path, x2, y2);
    // The current point is read only now, because prepareSegment may have moved it to the start of
    // a closed subpath.
    appendSegment(path, YRipPathElem::curve(path.elements.back().end, {x2, y2}, {x3, y3}));
}

void YRipPathCurveToY(YRipPath& path, float x1, float y1, float x3, float y3) {
    YRipPathCurveTo(path, x1, y1, x3, y3, x3, y3);
}

void YRipPathClose(YRipPath& path) {
    // Adds no element for the closing side. The flag makes prepareSegment begin a new subpath for
    // the next segment.
    if (!YRipPathIsEmpty(path)) path.subpaths.back().closed = true;
}

void startPathAt(YRipPath& path, FloatPoint point) {
    YRipPathMoveTo(path, static_cast<float>(point.x), static_cast<float>(point.y));
}

void appendPathElement(YRipPath& path, const YRipPathElem& element) {
    // Narrowing comes before the comparison in appendSegment, so a segment too short for single
    // precision counts as a repeated point.
    const auto x = static_cast<float>(element.end.x);
    const auto y = static_cast<float>(element.end.y);
    if (element.isCurve) {
        YRipPathCurveTo(path, static_cast<float>(element.control1.x), static_cast<float>(element.control1.y),
                        static_cast<float>(element.control2.x), static_cast<float>(element.control2.y), x, y);
    } else {
        YRipPathLineTo(path, x, y);
    }
}

// Leaves the subpath open. A rectangle without width or height yields fewer than four elements, as
// repeated points are not stored.
void addCorners(YRipPath& path, const YRipRect& rect) {
    YRipPathMoveTo(path, rect.left, rect.top);
    YRipPathLineTo(path, rect.right, rect.top);
    YRipPathLineTo(path, rect.right, rect.bottom);
    YRipPathLineTo(path, rect.left, rect.bottom);
}

void YRipPathFree(YRipPath& path) {
    path.elements.clear();
    path.subpaths.clear();
    path.finite = true;
}

void removeSubpath(YRipPath& path, size_t index) {
    const YRipSubpath removed = path.subpaths[index];
    const auto elements = path.elements.begin() + static_cast<ptrdiff_t>(removed.first);
    path.elements.erase(elements, elements + static_cast<ptrdiff_t>(removed.count));
    path.subpaths.erase(path.subpaths.begin() + static_cast<ptrdiff_t>(index));
    // With counts 3, 2 and 4, removing the second subpath moves the first index of the third from
    // 5 to 3. The bounding box is not shrunk.
    for (YRipSubpath& later : std::span(path.subpaths).subspan(index)) later.first -= removed.count;
}

void YRipPathAppendPath(YRipPath& path, YRipPath& source) {
    if (YRipPathIsEmpty(source)) return;
    path.bbox = YRipPathIsEmpty(path) ? source.bbox : united(path.bbox, source.bbox);
    path.finite &= source.finite;
    // Taken before the insertion: behind 4 existing elements, a source subpath that starts at 0
    // starts at 4.
    const size_t offset = path.elements.size();
    path.elements.insert(path.elements.end(), source.elements.begin(), source.elements.end());
    for (YRipSubpath subpath : source.subpaths) {
        subpath.first += offset;
        path.subpaths.push_back(subpath);
    }
    YRipPathFree(source);
}

void YRipPathCopyOutside(YRipPath& path, const YRipPath& source, const YRipRect& box) {
    for (YRipSubpath subpath : source.subpaths) {
        const std::span<const YRipPathElem> elements = source.elementsOf(subpath);
        const YRipRect bounds = boundsOf(elements);
        // Subpaths are kept or dropped whole, so one that overlaps the box only in part is left
        // out.
        if (YRipRectsOverlap(bounds, box)) continue;
        path.bbox = YRipPathIsEmpty(path) ? bounds : united(path.bbox, bounds);
        subpath.first = path.elements.size();
        path.elements.insert(path.elements.end(), elements.begin(), elements.end());
        path.subpaths.push_back(subpath);
    }
}

// Needs at least one element. Control points enclose their curve but may overshoot it: from (0, 0)
// by (0, 4) and (4, 4) to (4, 0), the box reaches y = 4 and the curve only 3.
YRipRect boundsOf(std::span<const YRipPathElem> elements) {
    const auto boxAt = [](FloatPoint point) {
        const auto x = static_cast<float>(point.x), y = static_cast<float>(point.y);
        return YRipRect{x, y, x, y};
    };
    YRipRect box = boxAt(elements.front().end);
    for (const YRipPathElem& element : elements) {
        box = united(box, boxAt(element.end));
        if (element.isCurve) box = united(united(box, boxAt(element.control1)), boxAt(element.control2));
    }
    return box;
}

bool YRipPathEqual(const YRipPath& a, const YRipPath& b) {
    // First indices follow from the counts and need no comparison. The closed flags are not
    // compared.
    return a.elements == b.elements &&
           std::ranges::equal(a.subpaths, b.subpaths, {}, &YRipSubpath::count, &YRipSubpath::count);
}

bool YRipPathIsRectilinear(const YRipPath& path) {
    const auto isSlanted = [](const YRipPathElem& from, const YRipPathElem& to) {
        return to.isCurve || (from.end.x != to.end.x && from.end.y != to.end.y);
    };
    return !YRipPathIsEmpty(path) && std::ranges::all_of(path.subpaths, [&](const YRipSubpath& subpath) {
        const auto elements = path.elementsOf(subpath);
        // Looks for a neighbouring pair that breaks the rule, so a lone point passes.
        return std::ranges::adjacent_find(elements, isSlanted) == elements.end();
    });
}

bool pathIsRectangle(const YRipPath& path) {
    const YRipElemArray& elements = path.elements;
    const bool hasFourCorners = elements.size() == 4 || (elements.size() == 5 && elements[4].end == elements[0].end);
    if (path.subpaths.size() != 1 || !hasFourCorners || std::ranges::any_of(elements, &YRipPathElem::isCurve))
        return false;
    const FloatPoint p0 = elements[0].end;
    const FloatPoint p1 = elements[1].end;
    const FloatPoint p2 = elements[2].end;
    const FloatPoint p3 = elements[3].end;
    // The sides must alternate, beginning with either direction: (0, 0), (4, 0), (4, 2), (0, 2)
    // starts level and passes with x = 4, y = 2 and x = 0. The comparisons are exact.
    if (p0.y == p1.y) return p1.x == p2.x && p2.y == p3.y && p3.x == p0.x;
    return p0.x == p1.x && p1.y == p2.y && p2.x == p3.x && p3.y == p0.y;
}

}  // namespace nimbrel
