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
    Scan(const ScanTarget& target, ScanOutputs outputs) : target_(target), outputs_(outputs) {
        for (YRipSpanList* list : {outputs.fill, outputs.hairline})
            if (list) YRipSpanListReset(*list);
    }

    ~Scan() {
        constexpr size_t mostPointsKept = 1 << 21;
        if (edges_.points.capacity() > mostPointsKept) edges_ = {};
        edges_.points.clear();
        edges_.chains.clear();
    }

    Scan(const Scan&) = delete;
    Scan& operator=(const Scan&) = delete;

    void add(const YRipPath& path, const FloatMatrix& matrix) {
        const YRipIRect bounds = scannableBounds(target_);
        if (YRipIRectIsEmpty(bounds)) return;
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

void scanPath(const YRipPath& path, FillRule rule, const FloatMatrix& matrix, const ScanTarget& target,
              ScanOutputs outputs) {
    Scan scan(target, outputs);
    scan.add(path, matrix);
    scan.finish(rule);
}

/// The pixels that an upright rectangle touches: the same as a scan gives.
YRipIRect pixelsOfRectangle(const YRipRect& rect, const FloatMatrix& matrix) {
    const FloatPoint corner = YRipMatrixTransformPointD(matrix, {rect.left, rect.bottom});
    const FloatPoint opposite = YRipMatrixTransformPointD(matrix, {rect.right, rect.top});
    if (!corner.isFinite() || !opposite.isFinite()) return {};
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
    if (!target.antialias && path.finite && YRipMatrixIsRectilinear(matrix) && pathIsRectangle(path))
        fillRectangle(pixelsOfRectangle(path.bbox, matrix), target, fill);
    else
        scanPath(path, rule, matrix, target, {.fill = &fill});
}

void YRipPathHairlineToSpans(const YRipPath& path, const FloatMatrix& matrix, const ScanTarget& target,
                             YRipSpanList& hairline) {
    scanPath(path, FillRule::NonZero, matrix, target, {.hairline = &hairline});
}

void YRipPathFillHairlineToSpans(const YRipPath& path, FillRule rule, const FloatMatrix& matrix,
                                 const ScanTarget& target, YRipSpanList& fill, YRipSpanList& hairline) {
    scanPath(path, rule, matrix, target, {&fill, &hairline});
}

void strokeToSpans(const YRipPath& path, const StrokeState& pen, const ScanTarget& target, YRipSpanList& stroke) {
    struct Outline : YRipPath {};
    YRipPath& outline = perThread<Outline>();
    YRipPathFree(outline);
    Scan scan(target, {.fill = &stroke});
    strokeSolid(path, outline, pen, [&] {
        scan.add(outline, pen.ctm);
        YRipPathFree(outline);
    });
    scan.finish(FillRule::NonZero);
}

}  // namespace nimbrel
