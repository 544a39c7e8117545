/*
 * Carries entries of a parameter dictionary over into the fields of a graphics state and reads
 * dash patterns. Each field that is taken gets its flag in setFlags; an entry that yields no value
 * leaves both field and flag as they were.
 */
#include "edit/resources/operator_entries.h"

#include <algorithm>

#include "objects/access.h"

namespace nimbrel {

std::optional<Dash> readDash(QabObj entry) {
    const std::optional<float> phase = asNumber(at(entry, 1));
    // Without a numeric phase and an array of lengths there is no dash at all, rather than half of
    // one.
    if (!phase || !isArray(at(entry, 0))) return std::nullopt;
    Dash dash{.phase = contentLength(*phase)};
    // Of twelve lengths the first ten are kept. One that is no number becomes 0, so the others
    // keep their places.
    dash.count = int64_t(std::min(lengthOf(at(entry, 0)), mostDashLengths));
    for (int32_t i = 0; i < dash.count; ++i) dash.lengths[i] = contentLength(asNumber(at(at(entry, 0), i)).value_or(0));
    return dash;
}

void takeOperatorEntries(GState& state, QabObj dictionary) {
    const auto take = [&](auto& field, const auto& value, uint32_t flag) {
        if (!value) return;
        field = *value;
        state.setFlags |= flag;
    };
    // The width is converted before it can be taken, so it is wrapped in an optional again to suit
    // `take`.
    if (const auto width = getNumber(dictionary, "LW"_atom))
        take(state.lineWidth, std::optional(contentLength(*width)), QDELineWidthSet);
    take(state.lineCap, getInt(dictionary, "LC"_atom), QDELineCapSet);
    take(state.lineJoin, getInt(dictionary, "LJ"_atom), QDELineJoinSet);
    take(state.miterLimit, getFixed(dictionary, "ML"_atom), QDEMiterLimitSet);
    take(state.flatness, getFixed(dictionary, "FL"_atom), QDEFlatnessSet);
    take(state.renderIntent, getName(dictionary, "RI"_atom), QDERenderIntentSet);
    take(state.dash, readDash(get(dictionary, atom::D)), QDEDashSet);
}

}  // namespace nimbrel
