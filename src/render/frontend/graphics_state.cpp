// Saving and restoring the renderer's graphics state, and the setters that need more than an assignment.
#include "render/frontend/front.h"
#include "support/work_budget.h"

namespace nimbrel {
namespace {

/// A clip can take megabytes, and a stack deeper than any sound page needs could hold thousands of them.
void countClipKeptBySave(const std::vector<YRipState>& saved, const YRipState& state) {
    constexpr size_t ordinaryDepth = 64;
    if (saved.size() > ordinaryDepth && state.clip && state.clip != saved.back().clip)
        countWork(int64_t(state.clip->spans.size() * sizeof(YRipSpan)) * cost::keptByte);
}

}  // namespace

void YRipGSave(YRipRenderer& renderer) {
    countClipKeptBySave(renderer.savedStates_, renderer.state);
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

void YRipSetDash(YRipRenderer& renderer, std::span<const float> dash, float phase) {
    YRipState& state = renderer.state;
    state.dashCount = std::min(dash.size(), state.dash.size());
    std::copy_n(dash.begin(), state.dashCount, state.dash.begin());
    state.dashPhase = phase;
}

}  // namespace nimbrel
