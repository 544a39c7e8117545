/*
 * Turns a path's inside, its hairline or its stroke into lists of pixel spans. Normally the edges
 * of one or more paths are gathered in an edge set that belongs to the thread, then swept once
 * into the output lists. Targets that reach beyond the 16.16 range are cut into tiles instead;
 * each tile goes through the same functions again, and its spans are moved back into place.
 * Aliased fills of upright rectangles need no edges at all. Because the edge set is shared, only
 * one `Scan` may be alive on a thread at a time.
 */
#include "raster/scan/scan.h"

#include "geometry/stroke.h"
#include "raster/scan/filler.h"
#include "support/call_bounds.h"
#include "support/per_thread.h"

namespace nimbrel {
namespace {

/// Collects edges and scans them, in storage that the thread keeps from one scan to the next.
class Scan {
public:
    // The sweep only appends, and returns early when there are no edges, so old contents must go
    // here. The target is kept by reference and has to outlive the scan.
    Scan(const ScanTarget& target, ScanOutputs outputs) : target_(target), outputs_(outputs) {
        for (YRipSpanList* list : {outputs.fill, outputs.hairline})
            if (list) YRipSpanListReset(*list);
    }

    ~Scan() {
        // 2^21 points of 8 bytes are 16 MiB; after a larger scan the storage is given up.
        // Otherwise clearing keeps the capacity, and the next scan relies on finding both vectors
        // empty.
        constexpr size_t mostPointsKept = 1 << 21;
        if (edges_.points.capacity() > mostPointsKept) edges_ = {};
        edges_.points.clear();
        edges_.chains.clear();
    }

    Scan(const Scan&) = delete;
    Scan& operator=(const Scan&) = delete;

    // May be called repeatedly before `finish`; the edges add up to a single shape.
    void add(const YRipPath& path, const FloatMatrix& matrix) {
        const YRipIRect bounds = target_.bounds();
        if (YRipIRectIsEmpty(bounds)) return;
        // Only the rows limit the edges: one that lies left of the target still counts towards the
        // winding of the pixels to its right.
        YRipPathToEdges(path, matrix, bounds.bottom, bounds.top, target_.flatness, edges_);
        checkTime();
    }

    void finish(FillRule rule) {
        (target_.antialias ? YRipScanFillAntialiased : YRipScanFillAliased)(edges_, rule, target_, outputs_);
    }

private:
    YRipEdgeSet& edges_ = perThread<YRipEdgeSet>();
    const ScanTarget& target_;
    ScanOutputs outputs_;
};

// Goes by the clipped bounds, so a device 40000 pixels wide whose clip ends at column 2000 is not
// large.
bool isLarge(const ScanTarget& target) {
    const YRipIRect bounds = target.bounds();
    return std::max(bounds.right, bounds.top) > maxDeviceCoordinate;
}

// Adds the spans of `part`, moved by (x, y), at the end of `list` without sorting or merging them.
void append(YRipSpanList& list, const YRipSpanList& part, int32_t x, int32_t y) {
    if (part.empty()) return;
    const YRipIRect box = offsetRect(part.bbox, x, y);
    list.bbox = list.empty() ? box : YRipIRectUnion(list.bbox, box);
    for (const YRipSpan& span : part.spans)
        list.spans.emplace_back(span.xStart + x, span.xEnd + x, span.y + y, span.coverage);
}

/// Puts a shape on a large target together from parts. `scanPart(part, dx, dy, outputs)` scans the shape on a smaller
/// target, after moving it by (dx, dy). Nothing lies outside `box`.
template <class ScanPart>
void scanInParts(const ScanTarget& target, const YRipRect& box, ScanOutputs outputs, ScanPart scanPart) {
    constexpr int32_t side = maxDeviceCoordinate;
    for (YRipSpanList* list : {outputs.fill, outputs.hairline})
        if (list) YRipSpanListReset(*list);

    // A shape also covers pixels that it merely touches: a right edge at exactly 40 covers column
    // 40, which ends at 41. Hence the extra pixel around the box.
    const YRipIRect area = YRipIRectIntersect(target.bounds(), roundRectOut(widenRect(box, 1, 1)));
    // An area 70000 pixels wide gives tiles at 0, 32767 and 65534, the last 4466 wide. No tile is
    // large itself, so `scanPart` may call the function that split the target.
    for (int32_t bottom = area.bottom; bottom < area.top; bottom += side) {
        for (int32_t left = area.left; left < area.right; left += side) {
            YRipSpanList clip, fill, hairline;
            ScanTarget part = target;
            part.width = std::min(side, area.right - left);
            part.height = std::min(side, area.top - bottom);
            // The tile has its own origin, so it needs a copy of the clip in its own coordinates.
            if (target.clip) {
                const YRipIRect pixels = YRipIRect::at(left, bottom, part.width, part.height);
                forEachSpanWithin(*target.clip, pixels, [&](const YRipSpan& span) {
                    YRipSpanListAdd(clip, span.y - bottom, span.xStart - left, span.xEnd - left, span.coverage);
                });
                part.clip = &clip;
            }
            scanPart(part, -left, -bottom, {outputs.fill ? &fill : nullptr, outputs.hairline ? &hairline : nullptr});
            if (outputs.fill) append(*outputs.fill, fill, left, bottom);
            if (outputs.hairline) append(*outputs.hairline, hairline, left, bottom);
        }
    }
    // Tiles in one column arrive in row order. With several columns, the lower rows of a
    // right-hand tile follow the upper rows of its left neighbour, and the list's order by row and
    // column has to be restored.
    if (area.width() <= side) return;
    for (YRipSpanList* list : {outputs.fill, outputs.hairline})
        if (list)
            std::ranges::sort(list->spans, {}, [](const YRipSpan& span) { return std::pair(span.y, span.xStart); });
}

void scanPath(const YRipPath& path, FillRule rule, const FloatMatrix& matrix, const ScanTarget& target,
              ScanOutputs outputs) {
    // This comes before a `Scan` is made, since the scans of the parts use the same edge set.
    if (isLarge(target)) {
        const auto scanPart = [&](const ScanTarget& part, int32_t dx, int32_t dy, ScanOutputs lists) {
            scanPath(path, rule, offsetMatrix(matrix, float(dx), float(dy)), part, lists);
        };
        return scanInParts(target, YRipMatrixTransformRect(path.bbox, matrix), outputs, scanPart);
    }
    Scan scan(target, outputs);
    scan.add(path, matrix);
    scan.finish(rule);
}

/// The pixels that an upright rectangle touches: the same as a scan gives.
YRipIRect pixelsOfRectangle(const YRipRect& rect, const FloatMatrix& matrix) {
    const FloatPoint corner = YRipMatrixTransformPointD(matrix, {rect.left, rect.bottom});
    const FloatPoint opposite = YRipMatrixTransformPointD(matrix, {rect.right, rect.top});
    if (!corner.isFinite() || !opposite.isFinite()) return {};
    // Rounds as the edges do. Sides at 2 and 12 give columns 2 to 12, so the exclusive end is 13.
    // The matrix may mirror the rectangle, hence the minimum and maximum.
    const FixedPoint a = FixedPoint::of(corner);
    const FixedPoint b = FixedPoint::of(opposite);
    return {std::min(a.x, b.x) >> fixedShift, (std::max(a.y, b.y) >> fixedShift) + 1,
            (std::max(a.x, b.x) >> fixedShift) + 1, std::min(a.y, b.y) >> fixedShift};
}

void fillRectangle(const YRipIRect& pixels, const ScanTarget& target, YRipSpanList& fill) {
    YRipSpanListReset(fill);
    addRectToSpans(fill, YRipIRectIntersect(pixels, target.bounds()), target.clip);
}

}  // namespace

void YRipPathFillToSpans(const YRipPath& path, FillRule rule, const FloatMatrix& matrix, const ScanTarget& target,
                         YRipSpanList& fill) {
    // The shortcut writes whole pixels, so it can't serve anti-aliasing. On a large target
    // `FixedPoint::of` would clamp the corners to 32767.
    if (!target.antialias && !isLarge(target) && path.finite && YRipMatrixIsRectilinear(matrix) &&
        pathIsRectangle(path))
        fillRectangle(pixelsOfRectangle(path.bbox, matrix), target, fill);
    else
        scanPath(path, rule, matrix, target, {.fill = &fill});
}

void YRipPathHairlineToSpans(const YRipPath& path, const FloatMatrix& matrix, const ScanTarget& target,
                             YRipSpanList& hairline) {
    // Without a fill list no winding is evaluated, so the rule has no effect here.
    scanPath(path, FillRule::NonZero, matrix, target, {.hairline = &hairline});
}

void YRipPathFillHairlineToSpans(const YRipPath& path, FillRule rule, const FloatMatrix& matrix,
                                 const ScanTarget& target, YRipSpanList& fill, YRipSpanList& hairline) {
    scanPath(path, rule, matrix, target, {&fill, &hairline});
}

void strokeToSpans(const YRipPath& path, const StrokeState& pen, const ScanTarget& target, YRipSpanList& stroke) {
    if (isLarge(target)) {
        // The outline extends beyond the path's own box, so the box grows by the pen's reach
        // before it is divided.
        const auto reach = static_cast<float>(strokeReach(pen));
        const YRipRect box = widenRect(YRipMatrixTransformRect(path.bbox, pen.ctm), reach, reach);
        return scanInParts(target, box, {.fill = &stroke},
                           [&](const ScanTarget& part, int32_t dx, int32_t dy, ScanOutputs lists) {
                               StrokeState moved = pen;
                               moved.ctm = offsetMatrix(pen.ctm, float(dx), float(dy));
                               strokeToSpans(path, moved, part, *lists.fill);
                           });
    }
    // A type of its own gives the outline a separate object per thread, distinct from a plain
    // `YRipPath` kept the same way.
    struct Outline : YRipPath {};
    YRipPath& outline = perThread<Outline>();
    YRipPathFree(outline);
    Scan scan(target, {.fill = &stroke});
    // Each time the callback runs, the outline so far becomes edges and is emptied, so it needn't
    // be held whole. The single non-zero sweep afterwards covers overlapping pieces once instead
    // of listing their pixels twice.
    strokeSolid(path, outline, pen, [&] {
        scan.add(outline, pen.ctm);
        YRipPathFree(outline);
    });
    scan.finish(FillRule::NonZero);
}

}  // namespace nimbrel
