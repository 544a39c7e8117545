/*
 * Turns a path into horizontal spans of pixels inside a target. Each public function empties its
 * output lists and then asks scanPath for a fill, a hairline or both. scanPath cuts the path to a
 * box somewhat larger than the target, gathers its edges in a set that each thread reuses, and
 * hands them to the antialiased or the aliased filler. An upright rectangle filled without
 * antialiasing skips the edges, and its pixels are worked out from two corners.
 */
#include "render/scan/scan.h"

#include "render/scan/filler.h"

namespace nimbrel {
namespace {

// How far outside the target a path is cut. The cut leaves edges behind, which must not show.
constexpr int32_t fillMargin = 2;
constexpr int32_t hairlineMargin = 600;

/// The edges of a larger path than this are not worth keeping for the next one.
constexpr size_t keptEdgePoints = 1 << 18;

// Asking for a hairline widens the margin for the fill of the same call too, since both come from
// one set of edges.
void scanPath(const YRipPath& path, YRipFillRule rule, const YRipMatrix& matrix, const YRipScanTarget& target,
              YRipScanOutputs outputs) {
    const YRipIRect bounds = target.bounds();
    if (YRipIRectIsEmpty(bounds)) return;
    const int32_t margin = outputs.hairline ? hairlineMargin : fillMargin;
    // Top and right are capped before the margin is added, so that the sum cannot overflow for a
    // target with huge bounds.
    const YRipIRect box{bounds.left - margin, std::min(bounds.top, maxDeviceCoordinate) + margin,
                        std::min(bounds.right, maxDeviceCoordinate) + margin, bounds.bottom - margin};
    // The cap can empty the box although the bounds are not empty, when the target begins far
    // beyond maxDeviceCoordinate.
    if (YRipIRectIsEmpty(box)) return;

    thread_local YRipEdgeSet edges;
    YRipPathToEdges(path, matrix, box, target.flatness, edges);
    (target.antialias ? YRipScanFillAntialiased : YRipScanFillAliased)(edges, rule, target, outputs);
    // The capacity counts, not the present size: after one path with more than 262,144 points the
    // thread gives its memory back instead of holding it for good.
    if (edges.points.capacity() > keptEdgePoints) edges = {};
}

/// The pixels that an upright rectangle touches: the same as a scan gives.
YRipIRect pixelsOfRectangle(const YRipRect& rect, const YRipMatrix& matrix) {
    // The matrix may mirror or turn the rectangle by a right angle, so either corner can come out
    // lower or further left. The minima and maxima below put them in order.
    const YRipPoint corner = YRipMatrixTransformPointD(matrix, {rect.left, rect.bottom});
    const YRipPoint opposite = YRipMatrixTransformPointD(matrix, {rect.right, rect.top});
    if (!corner.isFinite() || !opposite.isFinite()) return {};
    const YRipFixedPoint a = YRipFixedPoint::of(corner);
    const YRipFixedPoint b = YRipFixedPoint::of(opposite);
    // Right and top are exclusive, hence the added one. Edges at 2.25 and 5.5 give left 2 and
    // right 6, which are pixels 2 to 5. A rectangle without width still covers one column.
    return {std::min(a.x, b.x) >> fixedShift, (std::max(a.y, b.y) >> fixedShift) + 1,
            (std::max(a.x, b.x) >> fixedShift) + 1, std::min(a.y, b.y) >> fixedShift};
}

// Without a clip each row becomes one span of full coverage. With one, the clip's own spans are
// trimmed to the rectangle and keep their coverage, so a row may give several spans or none.
void fillRectangle(const YRipIRect& pixels, const YRipScanTarget& target, YRipSpanList& fill) {
    const YRipIRect rect = YRipIRectIntersect(pixels, target.bounds());
    if (YRipIRectIsEmpty(rect)) return;
    fill.spans.reserve(static_cast<size_t>(rect.height()));
    if (!target.clip) {
        for (int32_t y = rect.bottom; y < rect.top; ++y) YRipSpanListAdd(fill, y, rect.left, rect.right, fullCoverage);
        return;
    }
    for (const YRipSpan& span : YRipSpanListRows(*target.clip, rect.bottom, rect.top)) {
        const int32_t xStart = std::max(span.xStart, rect.left);
        const int32_t xEnd = std::min(span.xEnd, rect.right);
        if (xStart < xEnd) YRipSpanListAdd(fill, span.y, xStart, xEnd, span.coverage);
    }
}

}  // namespace

void YRipPathFillToSpans(const YRipPath& path, YRipFillRule rule, const YRipMatrix& matrix,
                         const YRipScanTarget& target, YRipSpanList& fill) {
    YRipSpanListReset(fill);
    // The shortcut serves aliased fills only, because whole pixels cannot express the partly
    // covered ones at the rectangle's border. The fill rule plays no part in it, as a single
    // rectangle has the same inside under each.
    if (!target.antialias && path.finite && YRipMatrixIsRectilinear(matrix) && YRipPathIsRectangle(path))
        fillRectangle(pixelsOfRectangle(path.bbox, matrix), target, fill);
    else
        scanPath(path, rule, matrix, target, {.fill = &fill});
}

void YRipPathHairlineToSpans(const YRipPath& path, const YRipMatrix& matrix, const YRipScanTarget& target,
                             YRipSpanList& hairline) {
    YRipSpanListReset(hairline);
    scanPath(path, YRipFillRule::NonZero, matrix, target, {.hairline = &hairline});
}

void YRipPathFillHairlineToSpans(const YRipPath& path, YRipFillRule rule, const YRipMatrix& matrix,
                                 const YRipScanTarget& target, YRipSpanList& fill, YRipSpanList& hairline) {
    YRipSpanListReset(fill);
    YRipSpanListReset(hairline);
    scanPath(path, rule, matrix, target, {&fill, &hairline});
}

}  // namespace nimbrel
