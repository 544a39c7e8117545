// Where texts are, as hosts ask for it and set it.
#include <algorithm>
#include <cmath>

#include "edit/text/run_geometry.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

/// Which part of a text is meant, and where it is.
struct PlacedPart {
    // The part has to stay declared before the geometry. Members are initialised in order of
    // declaration, and the geometry is built from the run that the lookup has found.
    PlacedPart(QDEText text, uint32_t flags, int32_t index)
        : part(QDETextLookup(text, flags, index)), geometry(part.run) {}

    TextPart part;
    RunGeometry geometry;
};

// The corners stay in the order in which cornersOf gives them; only their coordinates are
// converted to float.
QURealQuad quadOf(const PlacedPart& placed, Spacing spacing) {
    QURealQuad quad;
    std::ranges::transform(placed.geometry.cornersOf(placed.part, spacing), quad.points, [](FloatPoint corner) {
        return QURealPoint{float(corner.x), float(corner.y)};
    });
    return quad;
}

// The matrix becomes the whole placement, so the offsets and the adjustment of the former place
// are reset. Left as they were, they would still describe the old place.
void place(QDETextItemRec& run, const QUFixedMatrix& matrix) {
    run.textMatrix = toAffine(matrix);
    run.lineOffset = run.stringOffset = run.adjustment = {};
}

/// Size, scaling and rise are in the matrix from now on.
void placeForSizeOne(QDETextItemRec& run, const QUFixedMatrix* matrix) {
    // Checked before anything changes, so a null matrix leaves the run as it was.
    require(matrix != nullptr);
    place(run, *matrix);
    // A run without a text state of its own has nothing to normalise; the matrix alone places it.
    if (!run.textState) return;
    run.textState = normalized(*run.textState);
    run.textState->rise = 0;
    run.textState->setFlags = 0;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUFixedRect QDETextRec::boundingBox() {
    // A text without runs returns this value as it is.
    QUFixedRect box = noBox;
    for (size_t i = 0; i < runs.size(); ++i) {
        QUFixedRect ofRun;
        QDETextGetBBox(this, QDETextRun, int32_t(i), &ofRun);
        box = united(box, ofRun);
    }
    return box;
}

void QDETextGetMatrix(QDEText text, uint32_t flags, int32_t index, QUFixedMatrix* matrix) {
    guarded([&] {
        // For a run the offset is 0, for a character it is the byte where its code starts, so one
        // call serves both.
        const PlacedPart placed(text, flags, index);
        require(matrix != nullptr);
        *matrix = toFixed(placed.geometry.matrixAt(placed.part.offset));
    });
}

void QDETextGetTextMatrix(QDEText text, uint32_t flags, int32_t index, QUFixedMatrix* matrix) {
    guarded([&] {
        const PlacedPart placed(text, flags, index);
        require(matrix != nullptr);
        *matrix = toFixed(placed.geometry.glyphMatrixAt(placed.part.offset));
    });
}

void QDETextGetAdvance(QDEText text, uint32_t flags, int32_t index, QUFixedPoint* advance) {
    guarded([&] {
        const PlacedPart placed(text, flags, index);
        const auto& [part, geometry] = placed;
        // In page space the whole glyph matrix applies, otherwise only the sizing. The result is a
        // distance and not a place, hence mapVector below rather than map.
        const Affine matrix = flags & QDETextPageSpace ? geometry.glyphMatrixAt(part.offset) : geometry.sizing();
        setIfGiven(advance, toFixed(matrix.mapVector(geometry.advance(part.codes()))));
    });
}

void QDETextGetAdvanceWidth(QDEText text, uint32_t flags, int32_t index, QUFixedPoint* advances) {
    guarded([&] {
        // The array cannot be left out, unlike the result of QDETextGetAdvance, since the
        // transform below writes straight through it.
        require(advances != nullptr);
        const PlacedPart placed(text, flags, index);
        const auto& [part, geometry] = placed;
        // A single character gives one advance even when the flag for glyph widths is set.
        const bool eachGlyph = !part.isCharacter && flags & QDETextGlyphWidths;
        // The host's array needs room for as many points as this holds: a single total, or what
        // advances returns for the codes of the whole run.
        const std::vector<FloatPoint> points =
            eachGlyph ? geometry.advances(part.codes()) : std::vector{geometry.advance(part.codes())};
        // Outside page space this takes a default Affine where QDETextGetAdvance takes sizing(),
        // so do not expect the same numbers from both.
        const Affine matrix = flags & QDETextPageSpace ? geometry.glyphMatrixAt(part.offset) : Affine();
        std::ranges::transform(points, advances, [&](FloatPoint point) { return toFixed(matrix.mapVector(point)); });
    });
}

void QDETextGetRealQuad(QDEText text, uint32_t flags, int32_t index, QURealQuad* quad, QUBool spacing) {
    guarded([&] {
        const PlacedPart placed(text, flags, index);
        // The host's choice counts for characters only; a run is measured with its spacing in
        // either case.
        const bool withSpacing = spacing || !placed.part.isCharacter;
        setIfGiven(quad, quadOf(placed, withSpacing ? Spacing::With : Spacing::Without));
    });
}

void QDETextGetQuad(QDEText text, uint32_t flags, int32_t index, QUFixedQuad* quad) {
    guarded([&] { setIfGiven(quad, QURealQuadToFixed(quadOf({text, flags, index}, Spacing::With))); });
}

void QDETextGetCharQuad(QDEText text, int32_t character, QUFixedQuad* quad) {
    // With QDETextChar the number counts through the characters of the whole text, not those of
    // one run.
    guarded([&] { setIfGiven(quad, QURealQuadToFixed(quadOf({text, QDETextChar, character}, Spacing::Without))); });
}

void QDETextGetRealBBox(QDEText text, uint32_t flags, int32_t index, QURealRect* box) {
    // The box goes round all four corners, so for slanted text it covers more than the quad does.
    guarded([&] { setIfGiven(box, QURealQuadTransformBBox(nullptr, quadOf({text, flags, index}, Spacing::With))); });
}

void QDETextGetBBox(QDEText text, uint32_t flags, int32_t index, QUFixedRect* box) {
    guarded([&] {
        QURealRect real;
        QDETextGetRealBBox(text, flags, index, &real);
        setIfGiven(box, QURealRectToFixed(real));
    });
}

QUBool QDETextIsAtPoint(QDEText text, uint32_t flags, int32_t index, QUFixedPoint point) {
    // A point is tested as a rectangle without extent, which works because the test counts
    // touching edges as a hit.
    const QUFixedRect pixel = {point.h, point.v, point.h, point.v};
    return QDETextIsAtRect(text, flags, index, &pixel);
}

QUBool QDETextIsAtRect(QDEText text, uint32_t flags, int32_t index, const QUFixedRect* rect) {
    return guarded([&] {
        require(rect != nullptr);
        QUFixedRect box;
        QDETextGetBBox(text, flags, index, &box);
        // Edges belong to both rectangles: with a box from 10 to 20 across, a rectangle from 20 to
        // 30 still hits. The top is the larger vertical coordinate.
        return rect->right >= box.left && rect->left <= box.right && rect->top >= box.bottom && rect->bottom <= box.top;
    });
}

void QDETextGetBaseline(QDEText text, uint32_t flags, int32_t index, QUFixedPoint* start, QUFixedPoint* end) {
    guarded([&] {
        const PlacedPart placed(text, flags, index);
        const auto& [part, geometry] = placed;
        // Both ends go through the same matrix: the start is its origin, the end is the origin
        // moved on by the advance of the codes. The host may ask for just one of them.
        const Affine matrix = geometry.glyphMatrixAt(part.offset);
        setIfGiven(start, toFixed(matrix.map(FloatPoint{0, 0})));
        setIfGiven(end, toFixed(matrix.map(geometry.advance(part.codes()))));
    });
}

float QDETextRunGetFontSize(QDEText text, int32_t run) {
    return guarded([&] {
        // The size is the vertical scale of the glyph matrix at the start of the run, not the
        // fontSize field, which is 1 after QDETextRunSetTextMatrix on a run that has a text state.
        const Affine matrix = RunGeometry(runOf(text, run)).glyphMatrixAt(0);
        return float(matrix.yScale());
    });
}

void QDETextRunSetMatrix(QDEText text, int32_t run, const QUFixedMatrix* matrix) {
    guarded([&] {
        QDETextItemRec& item = runOf(text, run);
        require(matrix != nullptr);
        // The text state keeps its size, scaling and rise, in contrast to QDETextRunSetTextMatrix.
        place(item, *matrix);
    });
}

void QDETextRunSetTextMatrix(QDEText text, int32_t run, const QUFixedMatrix* matrix) {
    guarded([&] { placeForSizeOne(runOf(text, run), matrix); });
}

void QDETextRunSetStrokeMatrix(QDEText text, int32_t run, const QUFixedMatrix* matrix) {
    guarded([&] {
        require(matrix != nullptr);
        runOf(text, run).strokeMatrix = QUFixedMatrixToReal(*matrix);
    });
}

void QDETextItemGetTextMatrix(QDETextItem item, int32_t character, QUFixedMatrix* matrix) {
    guarded([&] {
        // A handle that is no longer live is no error here: the host's matrix stays untouched.
        if (!QDEObjIsLive(item)) return;
        const auto& run = checked<QDETextItemRec>(item);
        // A number beyond the last character gives the matrix at the end of the string, as
        // offsetOfCharacter then returns the length of the codes.
        setIfGiven(matrix, toFixed(RunGeometry(run).glyphMatrixAt(offsetOfCharacter(run, character))));
    });
}

void QDETextItemSetTextMatrix(QDETextItem item, const QUFixedMatrix* matrix) {
    guarded([&] { placeForSizeOne(stringOf(item), matrix); });
}
