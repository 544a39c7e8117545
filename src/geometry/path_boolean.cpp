/*
 * Combines two filled paths, or cuts one by a clip, settling plain cases from boxes and rectangles
 * before any edge is swept. The rest goes through a sweep that takes edges only from subpaths near
 * the other operand; a union or difference then adds the subpaths it passed over. Clipping maps
 * its path first, so that both operands share the clip's coordinates.
 */
#include "geometry/path_boolean.h"

namespace nimbrel {
namespace {

// Sweeping a path that lies inside the clip only makes lines of its curves; a large one is spared that.
constexpr size_t mostSubpathsToFlatten = 1000;

/// A path with a coordinate that is no number covers nothing.
bool coversNothing(const YRipPath& path) { return YRipPathIsEmpty(path) || !path.finite; }

// Each operand is filtered by the other's box, so a subpath outside that box is missing from the
// result, and a caller that keeps it must add it back.
YRipPath sweep(const YRipPath& first, const YRipPath& second, PathOperation operation, FillRule firstRule) {
    std::vector<PolygonEdge> edges;
    YRipClipAddSubpaths(edges, first, PathOperand::First, second.bbox);
    YRipClipAddSubpaths(edges, second, PathOperand::Second, first.bbox);
    return YRipClipSweep(std::move(edges), operation, firstRule);
}

// Takes both by value, because appending moves the subpaths out of its source.
YRipPath joined(YRipPath first, YRipPath second) {
    YRipPathAppendPath(first, second);
    return first;
}

bool keepsFirst(PathOperation operation) {
    return operation == PathOperation::Union || operation == PathOperation::Difference;
}
bool keepsSecond(PathOperation operation) {
    return operation == PathOperation::Union || operation == PathOperation::ReverseDifference;
}

}  // namespace

YRipPath YRipPathBoolean(const YRipPath& first, const YRipPath& second, PathOperation operation) {
    using enum PathOperation;
    // The box of an empty path is meaningless, so the boxes are compared last.
    const bool apart = coversNothing(first) || coversNothing(second) || !YRipRectsOverlap(first.bbox, second.bbox);
    if (apart) {
        return joined(keepsFirst(operation) && !coversNothing(first) ? first : YRipPath(),
                      keepsSecond(operation) && !coversNothing(second) ? second : YRipPath());
    }
    // A rectangle around the other path settles three operations; cutting the inner path out of it
    // leaves a hole, which takes the sweep.
    if (YRipPathIsRectContaining(first, second)) {
        if (operation == Intersection) return second;
        if (operation == Union) return first;
        if (operation == ReverseDifference) return {};
    } else if (YRipPathIsRectContaining(second, first)) {
        if (operation == Intersection) return first;
        if (operation == Union) return second;
        if (operation == Difference) return {};
    }
    if ((operation == Difference || operation == ReverseDifference) && YRipPathEqual(first, second)) return {};

    YRipPath result = sweep(first, second, operation, FillRule::EvenOdd);
    // These are the boxes that filtered the sweep, so a subpath is either swept or copied, not
    // both.
    if (keepsFirst(operation)) YRipPathCopyOutside(result, first, second.bbox);
    if (keepsSecond(operation)) YRipPathCopyOutside(result, second, first.bbox);
    return result;
}

YRipPath YRipPathClipToPath(const YRipPath& path, const FloatMatrix& ctm, FillRule rule, const YRipPath& clip) {
    if (coversNothing(path) || coversNothing(clip)) return {};
    YRipPath mapped = YRipPathTransformCopy(path, ctm);
    // Mapping can overflow finite coordinates, hence the second test.
    if (!mapped.finite || !YRipRectsOverlap(mapped.bbox, clip.bbox)) return {};
    if (pathIsRectangle(mapped) && pathIsRectangle(clip)) {
        if (YRipBoxContains(mapped.bbox, clip.bbox)) return clip;
        if (YRipBoxContains(clip.bbox, mapped.bbox)) return mapped;
    }
    // The result is filled with the even-odd rule, which overlapping subpaths would not survive under the other.
    if (rule == FillRule::EvenOdd && mapped.subpaths.size() > mostSubpathsToFlatten &&
        YRipPathIsRectContaining(clip, mapped))
        return mapped;
    // A place that the mapped path winds around twice is inside under NonZero but outside under
    // EvenOdd, as 2 & 1 is 0.
    return sweep(mapped, clip, PathOperation::Intersection, rule);
}

YRipPath YRipPathTransformCopy(const YRipPath& path, const FloatMatrix& matrix) {
    YRipPath mapped = path;
    for (YRipPathElem& element : mapped.elements) {
        for (FloatPoint* point : {&element.end, &element.control1, &element.control2})
            *point = YRipMatrixTransformPointD(matrix, *point);
        // Starts from the source's value and can only turn false.
        mapped.finite &= element.end.isFinite() && element.control1.isFinite() && element.control2.isFinite();
    }
    mapped.bbox = YRipMatrixTransformRect(path.bbox, matrix);
    return mapped;
}

bool YRipPathIsRectContaining(const YRipPath& path, const YRipPath& other) {
    return pathIsRectangle(path) && YRipBoxContains(path.bbox, other.bbox);
}

}  // namespace nimbrel
