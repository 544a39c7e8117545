/*
 * Turns a host's graphics state into the one that the renderer draws with. The host's record first
 * becomes a state of our own, and when something is painted, its set flags are mapped to dirty
 * bits, its colours and dash are converted, and the result goes to QDDrawSyncState. The renderer's
 * matrix is the one thing that this must leave as it was.
 */
#include "drawing/painting.h"

#include "content/draw/sync.h"
#include "edit/resources/colour_space.h"
#include "support/host_record.h"

namespace nimbrel {
namespace {

ContentColor contentColorOf(const QDEColorSpec& color) {
    const auto* space = as<QDEColorSpaceRec>(color.space);
    if (!space) return {};
    const auto* pattern = as<QDEPatternRec>(color.value.pattern);
    // A space whose object is no array is told by its family alone.
    ContentColor result{.family = space->family,
                        .space = isArray(space->object) ? space->object : nullObj,
                        .pattern = pattern ? pattern->object : nullObj};
    const std::span<const QUFixed> components = componentsOf(color);
    const size_t count = std::min<size_t>(componentCount(space->object, result.pattern), components.size());
    // Three limits hold at once: what the space or pattern calls for, what the colour brings, and
    // what comps has room for. If four are called for and three are there, three are copied.
    result.compCount = int32_t(std::min(count, result.comps.size()));
    std::copy_n(components.begin(), result.compCount, result.comps.begin());
    return result;
}

DashPattern contentDashOf(const Dash& dash) {
    // A count of -1 becomes 0, and one above maxCount becomes maxCount, so the copy below never
    // takes more lengths than that.
    DashPattern result{.phase = float(dash.phase), .count = std::clamp<int32_t>(dash.count, 0, DashPattern::maxCount)};
    std::copy_n(dash.lengths.begin(), result.count, result.lengths.begin());
    return result;
}

uint32_t partsSetBy(uint32_t setFlags) {
    static constexpr std::pair<uint32_t, uint32_t> parts[] = {
        {QDEFillColorSet | QDEFillSpaceSet, dirty::FillColor},
        {QDEStrokeColorSet | QDEStrokeSpaceSet, dirty::StrokeColor},
        {QDEDashSet, dirty::Dash},
        {QDELineWidthSet, dirty::LineWidth},
        {QDEMiterLimitSet, dirty::MiterLimit},
        {QDEFlatnessSet, dirty::Flatness},
        {QDELineCapSet, dirty::LineCap},
        {QDELineJoinSet, dirty::LineJoin},
        {QDERenderIntentSet, dirty::Intent},
    };
    uint32_t result = 0;
    // One flag of a pair is enough: QDEFillSpaceSet alone marks the whole fill colour.
    for (const auto& [flags, part] : parts)
        if (setFlags & flags) result |= part;
    return result;
}

}  // namespace

GStatePtr stateFromHost(const QDEGraphicState* state, uint32_t size) {
    GStatePtr shared;
    if (!state) return shared;
    takeStateFromHost(shared, recordFromHost(*state, size), sizeof *state);
    return shared;
}

void VyrApplyGState(const Painter& painter, const GState& state, ReplacementMode replacement) {
    constexpr int32_t lastLineStyle = 2;
    QDContentGState applied;
    applied.dirty = partsSetBy(state.setFlags);
    if (applied.dirty & dirty::FillColor) applied.fill = contentColorOf(state.fillColor);
    if (applied.dirty & dirty::StrokeColor) applied.stroke = contentColorOf(state.strokeColor);
    applied.colorsReplacedFor = replacement;
    applied.intent = state.renderIntent;
    applied.lineWidth = float(state.lineWidth);
    // A cap of 7 becomes 2 and one of -1 becomes 0; joins likewise.
    applied.lineCap = std::clamp(state.lineCap, 0, lastLineStyle);
    applied.lineJoin = std::clamp(state.lineJoin, 0, lastLineStyle);
    applied.miterLimit = toFloat(state.miterLimit);
    applied.dash = contentDashOf(state.dash);

    // The matrix in force is that of the clip, if there is one.
    const FloatMatrix ctm = YRipGetCTM(painter.renderer);
    QDDrawSyncState(painter, applied, nullObj, {.patterns = dirty::Colors, .replacement = replacement});
    painter.renderer.state.ctm = ctm;
}

}  // namespace nimbrel
