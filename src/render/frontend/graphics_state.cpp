// Saving and restoring the renderer's graphics state, and the setters that need more than an assignment.
#include "render/frontend/front.h"
#include "support/work_budget.h"

namespace nimbrel {
namespace {

/// A clip can take megabytes, and a stack deeper than any sound page needs could hold thousands of them.
void countClipKeptBySave(const YRipRenderer& renderer) {
    constexpr size_t ordinaryDepth = 64;
    const auto& clip = renderer.state.clip;
    if (renderer.savedStates.size() > ordinaryDepth && clip && clip != renderer.savedStates.back().clip)
        countWork(int64_t(clip->spans.size() * sizeof(YRipSpan)) * cost::keptByte);
}

}  // namespace

void YRipSetNestMode(YRipRenderer& renderer, YRipNestMode mode) {
    if (mode == YRipNestMode::LeaveForm)
        renderer.nestMode = YRipNestMode::Internal;
    else if (renderer.nestMode != YRipNestMode::InForm)
        renderer.nestMode = mode;
}

void YRipGSave(YRipRenderer& renderer) {
    countClipKeptBySave(renderer);
    renderer.savedStates.push_back(renderer.state);
    renderer.saveHook();
}

void YRipGRestore(YRipRenderer& renderer) {
    if (renderer.savedStates.empty()) return;
    YRipState& saved = renderer.savedStates.back();
    // A vector device must really restore when the clip changes, even for a Q that it would otherwise pass over.
    const bool deviceMustRestore = renderer.savedStates.size() == 1 || saved.clip != renderer.state.clip;
    if (deviceMustRestore && renderer.nestMode != YRipNestMode::GroupEnd)
        YRipSetNestMode(renderer, YRipNestMode::Internal);
    renderer.state = std::move(saved);
    renderer.savedStates.pop_back();
    renderer.restoreHook();
}

void YRipSetCTM(YRipRenderer& renderer, const YRipMatrix& matrix) {
    renderer.state.ctm = YRipMatrixConcat(matrix, renderer.params.baseMatrix);
}

void YRipConcatCTM(YRipRenderer& renderer, const YRipMatrix& matrix) {
    renderer.state.ctm = YRipMatrixConcat(matrix, renderer.state.ctm);
}

void YRipSetDash(YRipRenderer& renderer, std::span<const float> dash, float phase) {
    YRipState& state = renderer.state;
    state.dashCount = std::min(dash.size(), state.dash.size());
    std::copy_n(dash.begin(), state.dashCount, state.dash.begin());
    state.dashPhase = phase;
}

}  // namespace nimbrel
