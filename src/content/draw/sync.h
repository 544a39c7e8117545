// Bringing a renderer's state in step with that of the content, right before something is painted.
#pragma once

#include "content/draw/painter.h"

namespace nimbrel {

/// What is about to be painted.
struct SyncNeeds {
    /// The dirty bits of the colours that will be used. Any other colour that is a pattern stays dirty.
    uint32_t patterns = 0;
    ReplacementMode replacement = ReplacementMode::None;
};

/// Hands the renderer the CTM and the parts of the state that have changed.
void QDDrawSyncState(const Painter& painter, QDContentGState& state, QabObj resources, SyncNeeds needs = {});

}  // namespace nimbrel
