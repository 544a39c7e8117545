#include "render/frontend/path_spans.h"

#include "geometry/dash.h"
#include "raster/scan/whole_pixels.h"
#include "support/per_thread.h"

namespace nimbrel {
namespace {

ScanTarget targetOf(const YRipRenderer& renderer, int32_t width, int32_t height, bool antialias) {
    return {width, height, antialias, renderer.state.clip.get(), renderer.state.flatness};
}

/// Moves the sides of a device range of up to two pixels so that it covers just as many pixels as it is wide,
/// and at least one.
void snapThinRange(float& low, float& high) {
    const float pixels = std::floor(high - low + 0.5F);
    const float centre = (low + high) / 2;
    if (pixels <= 1) {
        low = high = std::ceil(centre) - 0.5F;
    } else if (pixels <= 2) {
        low = std::floor(centre + 0.5F) - 0.5F;
        high = low + 1;
    }
}

void YRipSnapThinRect(const YRipPath& rectangle, const FloatMatrix& ctm, YRipPath& snapped) {
    YRipRect box = YRipMatrixTransformRect(rectangle.bbox, ctm);
    snapThinRange(box.left, box.right);
    snapThinRange(box.bottom, box.top);
    YRipPathFree(snapped);
    addCorners(snapped, YRipMatrixTransformRect(box, YRipMatrixInvert(ctm)));
}

/// How a stroke is drawn, which depends on how thin it is.
struct StrokePlan {
    StrokeState pen;
    ScanTarget target;
    bool hairline = false;
    bool wholePixels = false;

    bool isDashed() const { return !YRipDashIsInvisible(pen, target.antialias); }
};

/// With plain anti-aliasing, lines up to `widenedUpTo` pixels become half a pixel wide.
StrokePlan planStroke(const YRipRenderer& renderer, const ScanTarget& target, double widenedUpTo) {
    StrokePlan plan{renderer.state, target};
    if (renderer.text.isOpen) return plan;
    if (!target.antialias) {
        plan.hairline = YRipLineIsThin(plan.pen, thinLine::aliased);
        if (plan.hairline) plan.pen.lineWidth = 0;
        plan.wholePixels = renderer.params.printerDraw;
    } else if (renderer.params.exactAntialias) {
        plan.hairline = YRipLineIsThin(plan.pen, thinLine::antialiased);
    } else if (YRipLineIsThin(plan.pen, widenedUpTo)) {
        YRipSetHalfPixelWidth(plan.pen);
    }
    return plan;
}

void scanStroke(const YRipPath& path, const StrokePlan& plan, YRipSpanList& stroke) {
    YRipPath dashes;
    const bool dashed =
        plan.isDashed() && cutIntoDashes(path, dashes, plan.pen, YRipIRectToFloat(plan.target.bounds()));
    const YRipPath& lines = dashed ? dashes : path;
    const auto scan = [&](const ScanTarget& target) { strokeToSpans(lines, plan.pen, target, stroke); };
    if (plan.hairline)
        YRipPathHairlineToSpans(lines, plan.pen.ctm, plan.target, stroke);
    else if (plan.wholePixels)
        scanWholePixels(plan.target, stroke, scan);
    else
        scan(plan.target);
}

bool strokeCanShow(const YRipRenderer& renderer, const ScanTarget& target) {
    const YRipState& state = renderer.state;
    // A thin line on the border of two tiles is drawn in whole pixels, so it may belong to either.
    const float margin = std::max(static_cast<float>(strokeReach(state)), 1.0f);
    const YRipRect box = widenRect(YRipMatrixTransformRect(renderer.path.bbox, state.ctm), margin, margin);
    return YRipRectsOverlap(box, YRipIRectToFloat(target.bounds()));
}

}  // namespace

void YRipFillToSpans(const YRipRenderer& renderer, FillRule rule, int32_t width, int32_t height, bool antialias,
                     YRipSpanList& fill, bool isClip) {
    const YRipPath& path = renderer.path;
    const FloatMatrix& ctm = renderer.state.ctm;
    const bool isUprightRect = path.finite && pathIsRectangle(path) && YRipMatrixIsRectilinear(ctm);
    // The cells of a pattern do not snap. A rectangle that fills one has hard edges, or seams would show between tiles.
    const auto fillsCell = [&] {
        return !renderer.snapRects && YRipBoxContains(YRipIRectToFloat(roundRectOut(ctm.map(path.bbox))),
                                                      YRipIRectToFloat(YRipIRect::at(0, 0, width, height)));
    };
    const bool staysSmooth =
        isUprightRect ? renderer.params.exactAntialias && !isClip && !fillsCell() : !YRipPathIsSinglePoint(path);
    const ScanTarget target = targetOf(renderer, width, height, antialias && staysSmooth);
    if (isUprightRect && renderer.snapRects && !target.antialias) {
        struct SnappedRect : YRipPath {};
        YRipPath& snapped = perThread<SnappedRect>();
        YRipSnapThinRect(path, ctm, snapped);
        return YRipPathFillToSpans(snapped, rule, ctm, target, fill);
    }
    const auto scan = [&](const ScanTarget& pixels) { YRipPathFillToSpans(path, rule, ctm, pixels, fill); };
    if (!isUprightRect && !isClip && !target.antialias && renderer.params.printerDraw) {
        scanWholePixels(target, fill, scan);
        if (!fill.empty()) return;
        // A dot that is too small for that must show all the same.
    }
    scan(target);
}

void YRipStrokeToSpans(const YRipRenderer& renderer, int32_t width, int32_t height, bool antialias,
                       YRipSpanList& stroke) {
    ScanTarget target = targetOf(renderer, width, height, antialias);
    if (!strokeCanShow(renderer, target)) return YRipSpanListReset(stroke);
    const bool keepsRulesCrisp = antialias && !renderer.text.isOpen && !renderer.params.exactAntialias;
    if (keepsRulesCrisp && YRipMatrixIsRectilinear(renderer.state.ctm) && YRipPathIsRectilinear(renderer.path))
        target.antialias = false;
    scanStroke(renderer.path, planStroke(renderer, target, thinLine::halfPixel), stroke);
}

void YRipFillStrokeToSpans(const YRipRenderer& renderer, FillRule rule, int32_t width, int32_t height, bool antialias,
                           YRipSpanList& fill, YRipSpanList& stroke) {
    const ScanTarget target = targetOf(renderer, width, height, antialias);
    const StrokePlan plan = planStroke(renderer, target, thinLine::antialiased);
    if (plan.hairline && !plan.isDashed())
        return YRipPathFillHairlineToSpans(renderer.path, rule, plan.pen.ctm, target, fill, stroke);
    YRipPathFillToSpans(renderer.path, rule, plan.pen.ctm, target, fill);
    scanStroke(renderer.path, plan, stroke);
}

}  // namespace nimbrel
