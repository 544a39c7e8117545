// Saving and restoring the renderer's graphics state, and the setters that need more than an assignment.
#include "render/frontend/front.h"
#include "render/frontend/path_spans.h"
#include "support/held_memory.h"

namespace nimbrel {
namespace {

/// A clip can take megabytes, and saved states can hold thousands of them.
struct HeldClip {
    YRipSpanList spans;
    LentMemory memory{spans.spans.capacity() * sizeof(YRipSpan)};
};

}  // namespace

void YRipGSave(YRipRenderer& renderer) {
    payForGrowth(renderer.savedStates_);
    renderer.savedStates_.push_back(renderer.state);
    renderer.saveHook();
}

void YRipGRestore(YRipRenderer& renderer) {
    if (renderer.savedStates_.empty()) return;
    renderer.state = std::move(renderer.savedStates_.back());
    renderer.savedStates_.pop_back();
    renderer.restoreHook();
}

void YRipSetCTM(YRipRenderer& renderer, const FloatMatrix& matrix) {
    renderer.state.ctm = matrix.then(renderer.params.baseMatrix);
}

void YRipConcatCTM(YRipRenderer& renderer, const FloatMatrix& matrix) {
    renderer.state.ctm = matrix.then(renderer.state.ctm);
}

void YRipSetClipSpans(YRipRenderer& renderer, YRipSpanList spans) {
    const auto held = std::make_shared<const HeldClip>(std::move(spans));
    renderer.state.clip = {held, &held->spans};
}

void YRipSetDash(YRipRenderer& renderer, std::span<const float> dash, float phase) {
    YRipState& state = renderer.state;
    state.dashCount = std::min(dash.size(), state.dash.size());
    std::copy_n(dash.begin(), state.dashCount, state.dash.begin());
    state.dashPhase = phase;
}

}  // namespace nimbrel
