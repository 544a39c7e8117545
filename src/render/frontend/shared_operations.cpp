/*
 * Lets back ends paint a form in place, paint a fill and stroke through a transparency group, and
 * lower the resolution of a matrix. A form in place keeps the outer base matrix in the state, so
 * each begin needs its end, in nested order.
 */
#include "render/frontend/shared_operations.h"

#include "render/frontend/front.h"
#include "support/checked.h"
#include "support/error.h"

namespace nimbrel {

YRipRenderer* YRipBeginFormInPlace(YRipRenderer& renderer, const GroupDesc& desc) {
    // Set before the save, so that the restore at the end brings it back even if nested forms have
    // overwritten it since.
    renderer.state.savedBase = renderer.params.baseMatrix;
    YRipGSave(renderer);
    if (desc.matrix) YRipConcatCTM(renderer, *desc.matrix);
    renderer.params.baseMatrix = renderer.state.ctm;
    if (desc.bbox) clipToBox(renderer, *desc.bbox);
    return &renderer;
}

void YRipEndFormInPlace(YRipRenderer& renderer) {
    YRipGRestore(renderer);
    renderer.params.baseMatrix = renderer.state.savedBase;
}

// The blend mode and the soft mask apply to the group, and the opacities inside it.
void fillStrokeInGroup(YRipRenderer& renderer, FillRule rule, std::optional<YRipRect> deviceBox) {
    YRipState& state = renderer.state;
    // Under an identity CTM the group's box stays in device coordinates; the path's own CTM is
    // handed to the group below.
    const FloatMatrix ctm = std::exchange(state.ctm, {});
    const float fillAlpha = std::exchange(state.fillAlpha, 1.0F);
    const ScopeExit restore([&] {
        state.ctm = ctm;
        state.fillAlpha = fillAlpha;
    });
    YRipRenderer* group = renderer.beginGroup({.transparency = true, .knockout = true, .bbox = deviceBox});
    if (!group) return;
    group->path = renderer.path;
    group->text.isOpen = renderer.text.isOpen;
    group->text.outerAntialias = renderer.text.outerAntialias;
    group->state.ctm = ctm.then(group->state.ctm);
    group->state.fillAlpha = fillAlpha;
    group->state.strokeAlpha = state.strokeAlpha;
    group->fillStroke(rule);
    renderer.endGroup(*group);
}

ResolutionFactors YRipLimitResolution(FloatMatrix& matrix, const YRipDevice& device) {
    constexpr double usefulResolution = 300;  // given
    // At 1200 dpi the factor is 4, so an x of 100 becomes 25; at 200 dpi it is 1, as nothing is
    // scaled up.
    const ResolutionFactors factors{std::max(1, saturate(device.xResolution / usefulResolution)),
                                    std::max(1, saturate(device.yResolution / usefulResolution))};
    for (float* value : {&matrix.a, &matrix.c, &matrix.e}) *value /= static_cast<float>(factors.x);
    for (float* value : {&matrix.b, &matrix.d, &matrix.f}) *value /= static_cast<float>(factors.y);
    return factors;
}

}  // namespace nimbrel
