// Transparency groups (ISO 32000-1, 11.4). A group blends in its parent's colour space, whatever its own.
#include "render/backends/band.h"
#include "render/backends/compositing_renderer.h"
#include "render/compose/group_composite.h"
#include "render/frontend/shared_operations.h"

namespace nimbrel {
namespace {

/// A paint of the parent for a group that covers `area`: its pattern stays where it was.
YRipPaint inheritedPaint(YRipPaint paint, const YRipIRect& area) {
    if (paint.pattern) {
        // The pattern is shared with the parent's state, so a copy is moved; shifting the original
        // would displace the parent's later paints.
        auto moved = std::make_shared<PaintPattern>(*paint.pattern);
        moved->matrix = shiftedTo(moved->matrix, area);
        paint.pattern = std::move(moved);
    }
    return paint;
}

}  // namespace

// Such a group composites exactly as its content does.
bool CompositingRenderer::drawsInPlace(const GroupDesc& desc) const {
    // Stroke alpha is not tested, because beginGroup resets it for a group drawn in place.
    return state.fillAlpha == 1 && state.blendMode == BlendMode::Normal && !state.softMask && !desc.isolated &&
           desc.knockout == layer_.knockout;
}

YRipRenderer* CompositingRenderer::beginGroup(const GroupDesc& desc) {
    if (!desc.transparency || drawsInPlace(desc)) {
        YRipBeginFormInPlace(*this, desc);
        // A separate group is composited with the fill alpha alone, so the parent's stroke alpha
        // must not reach the content here either. The fill alpha is already 1.
        if (desc.transparency) state.strokeAlpha = 1;
        return this;
    }

    const FloatMatrix matrix = desc.matrix ? desc.matrix->then(state.ctm) : state.ctm;
    const YRipRect box = desc.bbox.value_or(YRipIRectToFloat(bounds()));
    const YRipIRect area = YRipIRectIntersect(roundRectOut(YRipMatrixTransformRect(box, matrix)), clipBounds());
    // Null means that there is nothing to draw into: the box lies outside the clip, or no deeper
    // nesting is possible.
    if (YRipIRectIsEmpty(area) || !scope().canNest()) return nullptr;

    QDDrawParams groupParams = params;
    groupParams.baseMatrix = shiftedTo(matrix, area);
    auto group =
        std::make_unique<CompositingRenderer>(scope(), groupParams, Layer(layer_, area, desc.isolated, desc.knockout));
    group->defersSoftMasks_ = layer_.isPremultiplied();
    group->state.fillPaint = inheritedPaint(state.fillPaint, area);
    group->state.strokePaint = inheritedPaint(state.strokePaint, area);
    group->inheritClip(state.clip, area);
    // `area` is the upright rectangle around the transformed box, so a rotated box needs this clip
    // to keep content out of the corners.
    group->clipToSlantedBox(box);
    // The parent owns the group, and the pointer stays good until endGroup is called with it.
    return openGroups_.emplace_back(std::move(group)).get();
}

void CompositingRenderer::endGroup(YRipRenderer& group) {
    if (&group == this) return YRipEndFormInPlace(*this);

    const auto open =
        std::ranges::find_if(openGroups_, [&](const auto& candidate) { return candidate.get() == &group; });
    if (open == openGroups_.end()) return;
    // Taken out of the list before the erase, which would otherwise destroy the layer that is
    // still to be composited.
    const std::unique_ptr<CompositingRenderer> finished = std::move(*open);
    openGroups_.erase(open);

    const YRipIRect& place = finished->layer_.areaInParent();
    // Only what the group changed is composited. A change at columns 0 to 10 of a group placed at
    // left 40 covers 40 to 50 here.
    YRipIRect area = offsetRect(finished->changed_, place.left, place.bottom);
    const PaintSettings settings = beginPainting(area, state.fillAlpha);
    compositeGroup(finished->layer_, layer_, area, settings);
}

bool CompositingRenderer::fillStroke(FillRule rule) {
    // The inner half of a stroke lies over the fill. Painted one after the other with
    // transparency, the fill would show through the stroke, so both go into one group that is
    // composited once.
    if (!state.isTransparent() || layer_.knockout || !scope().canNest()) return RasterRenderer::fillStroke(rule);
    constexpr float roomForHairlines = 2;
    const float reach = static_cast<float>(strokeReach(state)) + roomForHairlines;
    fillStrokeInGroup(*this, rule, widenRect(YRipMatrixTransformRect(path.bbox, state.ctm), reach, reach));
    return clip();
}

}  // namespace nimbrel
