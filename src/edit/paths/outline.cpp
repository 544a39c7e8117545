/*
 * Translates between a path's flat segment list and the outline that the geometry code works on,
 * and cuts subpaths into single lines and curves. Reading maps each point by a matrix and reduces
 * rectangles and shortened curves to plain lines and curves. Writing back therefore yields moves,
 * lines, full curves and closes, not the segments the path once had.
 */
#include "edit/paths/outline.h"

namespace nimbrel {
namespace {

// The number of points has to fit the code, with two coordinates to a point, because readers find
// the next code by that count alone.
void addMapped(QDEPathRec& path, uint32_t code, const Affine& matrix, std::initializer_list<FloatPoint> points) {
    std::vector<float> coordinates;
    for (const FloatPoint point : points) {
        const FloatPoint mapped = matrix.map(point);
        coordinates.insert(coordinates.end(), {float(mapped.x), float(mapped.y)});
    }
    path.add(code, coordinates);
}

}  // namespace

void addPolygon(YRipPath& outline, const Quad& corners) {
    startPathAt(outline, corners[0]);
    for (const FloatPoint& corner : std::span(corners).subspan(1)) appendPathElement(outline, {corner});
    YRipPathClose(outline);
}

YRipPath QDEPathDataToRipPath(const QDEPathRec& path, const Affine& matrix) {
    YRipPath outline;
    path.forEachSegment([&](const PathSegment& segment) {
        const auto xy = segment.coordinates;
        const auto point = [&](size_t index) { return matrix.map(FloatPoint{xy[2 * index], xy[2 * index + 1]}); };
        const auto curve = [&](FloatPoint first, FloatPoint second, FloatPoint end) {
            appendPathElement(outline, YRipPathElem::curve(first, second, end));
        };
        switch (segment.code) {
            case QDEMoveTo: return startPathAt(outline, point(0));
            case QDELineTo: return appendPathElement(outline, {point(0)});
            case QDECurveTo: return curve(point(0), point(1), point(2));
            case QDECurveToV: {
                // The first control point of this form is the current point, so the segment holds
                // only the second one and the end.
                const FloatPoint control = point(0), end = point(1);
                return YRipPathCurveToV(outline, float(control.x), float(control.y), float(end.x), float(end.y));
            }
            case QDECurveToY: return curve(point(0), point(1), point(1));
            // Mapping the corners and not a box keeps a rotated rectangle in shape. The values 10,
            // 20, 30, 40 span (10, 20) to (40, 60) before the matrix applies.
            case QDERect:
                return addPolygon(
                    outline, matrix.map(rectangleCorners(xy[0], xy[1], double(xy[0]) + xy[2], double(xy[1]) + xy[3])));
            case QDEClosePath: return YRipPathClose(outline);
            default: return;
        }
    });
    return outline;
}

void QDEPathDataFromRipPath(QDEPathRec& path, const YRipPath& outline, const Affine& matrix) {
    path.segments.clear();
    for (const YRipSubpath& subpath : outline.subpaths) {
        const auto elements = outline.elementsOf(subpath);
        // The first element only holds the start point, so a subpath must have at least one
        // element.
        addMapped(path, QDEMoveTo, matrix, {elements.front().end});
        for (const YRipPathElem& element : elements.subspan(1)) {
            if (element.isCurve)
                addMapped(path, QDECurveTo, matrix, {element.control1, element.control2, element.end});
            else
                addMapped(path, QDELineTo, matrix, {element.end});
        }
        // A lone point has no element that would write a line. This one leads back to the start,
        // so the dot survives in the path.
        if (subpath.dupPoint && elements.size() == 1) addMapped(path, QDELineTo, matrix, {elements.front().end});
        if (subpath.closed) path.add(QDEClosePath);
    }
}

// A closed triangle with two drawn sides gives three pieces; one that already returns to its start
// gets no extra line.
std::vector<OutlinePiece> piecesOf(const YRipPath& outline, const YRipSubpath& subpath, bool asArea) {
    const auto elements = outline.elementsOf(subpath);
    const FloatPoint start = elements.front().end;
    FloatPoint current = start;
    std::vector<OutlinePiece> pieces;
    for (const YRipPathElem& element : elements.subspan(1)) {
        pieces.push_back(element.isCurve ? OutlinePiece{CubicCurve::of(current, element), false}
                                         : OutlinePiece::line(current, element.end));
        current = element.end;
    }
    // Without pieces the current point still equals the start, so a dot needs its own test to get
    // its line of no length.
    const bool isDot = pieces.empty() && (subpath.dupPoint || subpath.closed);
    if (isDot || ((subpath.closed || asArea) && current != start)) pieces.push_back(OutlinePiece::line(current, start));
    return pieces;
}

}  // namespace nimbrel
