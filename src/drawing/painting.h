// What all drawing calls share: a graphics state of their own, in force while they paint.
#pragma once

#include <nimbrel/preferences.h>

#include "content/draw/painter.h"
#include "drawing/context.h"
#include "drawing/foreign_colours.h"
#include "edit/graphics_state.h"
#include "edit/wrapper.h"

namespace nimbrel {

/// The first `size` bytes of a host's record. Null for none; fails for stale handles.
GStatePtr stateFromHost(const QDEGraphicState* state, uint32_t size);

/// Puts in force what the state sets. Its patterns need the painter until they are painted.
void VyrApplyGState(const Painter& painter, const GState& state, ReplacementMode replacement);

/// The object that a handle of editable content stands for; the null object for a null handle.
inline QabObj objectOf(QDEObject handle) {
    const auto* wrapper = as<Wrapper>(handle);
    return wrapper ? wrapper->object : nullObj;
}

/// Calls `paint` with the renderer in that state, and restores the old one. A state that cannot be applied, or none,
/// paints nothing.
template <class Paint>
void paintInState(VyrDrawContextRec& context, const GStatePtr& state, ReplacementMode replacement, Paint paint) {
    if (!context.renderer || !state) return;
    YRipRenderer& renderer = *context.renderer;
    const Painter painter(context.session, renderer, {.colorReplace = QDGetPreference(QDPrefReplaceColors) != 0});
    const ForeignColors foreign(*renderer.colorContext, context.session.doc,
                                {objectOf(state->fillColor.space), objectOf(state->fillColor.value.pattern),
                                 objectOf(state->strokeColor.space), objectOf(state->strokeColor.value.pattern)});
    const SavedRenderState saved(renderer);
    if (attempt([&] { VyrApplyGState(painter, *state, replacement); }) == 0) paint(renderer);
}

}  // namespace nimbrel
