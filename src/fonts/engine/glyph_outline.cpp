/*
 * Walks an outline contour by contour and writes each as a move, its edges and a close. The type
 * of the next point, or of the next two, decides between a line, a cubic and a conic curve, and
 * conics are rewritten as cubics because the path has only those. Points stay in FreeType's 64ths
 * of a pixel with y up until they are appended.
 */
#include "fonts/engine/glyph_outline.h"

#include "render/frontend/front.h"

namespace nimbrel {
namespace {

FT_Vector midpoint(FT_Vector a, FT_Vector b) { return {(a.x + b.x) >> 1, (a.y + b.y) >> 1}; }

void append(std::vector<float>& path, PathOp operation, std::initializer_list<FT_Vector> points = {}) {
    constexpr float unitsPerPixel = 64;
    path.push_back(float(operation));
    // The point (64, 128) becomes (1, -2).
    for (const FT_Vector point : points) path.insert(path.end(), {point.x / unitsPerPixel, -point.y / unitsPerPixel});
}

void QDGlyphPathCubicTo(std::vector<float>& path, FT_Vector first, FT_Vector second, FT_Vector end) {
    append(path, PathOp::CurveTo, {first, second, end});
}

void QDGlyphPathConicTo(std::vector<float>& path, FT_Vector start, FT_Vector control, FT_Vector end) {
    const auto thirdTowards = [&](FT_Vector point) {
        // A cubic equals the conic when its control points lie a third of the way from the conic's
        // control point to either end. On one axis, start 0, control 30 and end 90 give 20 and 50.
        return FT_Vector{control.x + (point.x - control.x) / 3, control.y + (point.y - control.y) / 3};
    };
    QDGlyphPathCubicTo(path, thirdTowards(start), thirdTowards(end), end);
}

/// The points of one contour. Indices wrap around.
struct Contour {
    const FT_Outline& outline;
    size_t first, size;

    FT_Vector point(size_t i) const { return outline.points[first + i % size]; }
    int tag(size_t i) const { return FT_CURVE_TAG(outline.tags[first + i % size]); }
    bool onCurve(size_t i) const { return tag(i) & FT_CURVE_TAG_ON; }
    bool isDot() const { return size == 1 || (size == 2 && point(0).x == point(1).x && point(0).y == point(1).y); }

    /// Where the curve is between points i and i + 1. Two control points imply a point of the curve halfway.
    FT_Vector pointOnCurveAfter(size_t i) const {
        return onCurve(i) ? point(i) : onCurve(i + 1) ? point(i + 1) : midpoint(point(i), point(i + 1));
    }
};

void appendContour(std::vector<float>& path, const Contour& contour) {
    append(path, PathOp::MoveTo, {contour.pointOnCurveAfter(0)});
    // The indices wrap, so the last step draws the edge back to the first point.
    for (size_t i = 0; i < contour.size; ++i) {
        if (contour.onCurve(i + 1)) {
            // After a control point there is nothing to add, since the curve before has already
            // ended at this point.
            if (contour.onCurve(i)) append(path, PathOp::LineTo, {contour.point(i + 1)});
        } else if (contour.tag(i + 1) == FT_CURVE_TAG_CUBIC && contour.tag(i + 2) == FT_CURVE_TAG_CUBIC) {
            QDGlyphPathCubicTo(path, contour.point(i + 1), contour.point(i + 2), contour.point(i + 3));
            // With the loop's own step this moves on by three, to the end of the cubic: from 0 to
            // 3.
            i += 2;
        } else {
            QDGlyphPathConicTo(path, contour.pointOnCurveAfter(i), contour.point(i + 1),
                               contour.pointOnCurveAfter(i + 1));
        }
    }
    append(path, PathOp::Close);
}

}  // namespace

std::vector<float> QDGlyphOutlineToPath(const FT_Outline& outline) {
    std::vector<float> path;
    int first = 0;
    for (const int last : std::span(outline.contours, std::max<int>(outline.n_contours, 0))) {
        // An end that runs backwards or past the last point would make a contour read outside the
        // arrays. The contours before it are kept.
        if (last < first || last >= outline.n_points) break;
        if (const Contour contour{outline, size_t(first), size_t(last - first + 1)}; !contour.isDot())
            appendContour(path, contour);
        // Ends of 3 and 7 give the contours 0 to 3 and 4 to 7.
        first = last + 1;
    }
    return path;
}

}  // namespace nimbrel
