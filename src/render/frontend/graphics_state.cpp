// Saving and restoring the renderer's graphics state, and the setters that need more than an assignment.
#include "render/frontend/front.h"
#include "render/frontend/path_spans.h"

namespace nimbrel {
void YRipGSave(YRipRenderer& renderer) {
    // Only `state` is saved; the current path, a pending clip and an open text object are not part
    // of it.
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
    // The new matrix acts first, then the old CTM: under a scale of 2, concatenating a shift by 10
    // moves things by 20 device pixels.
    renderer.state.ctm = matrix.then(renderer.state.ctm);
}

void YRipSetClipSpans(YRipRenderer& renderer, YRipSpanList spans) {
    // The spans are const and shared, so saved states that point to the old list keep it
    // unchanged.
    renderer.state.clip = std::make_shared<const YRipSpanList>(std::move(spans));
}

void YRipSetDash(YRipRenderer& renderer, std::span<const float> dash, float phase) {
    YRipState& state = renderer.state;
    // Entries past dashCount may be left from an earlier dash, so readers must stop at the count.
    state.dashCount = std::min(dash.size(), state.dash.size());
    std::copy_n(dash.begin(), state.dashCount, state.dash.begin());
    state.dashPhase = phase;
}

}  // namespace nimbrel
