// The transparency and colour-rendering entries of graphics-state parameter dictionaries (ISO 32000-1, 8.4.5).
#pragma once

#include "content/graphics_state.h"
#include "render/frontend/blend_mode.h"

namespace nimbrel {

/// The name, or the first name of an array; Normal for anything else.
QUAtom QDGetBlendModeName(QabObj value);

/// Normal for an unknown name.
BlendMode QDBlendModeIndex(QUAtom name);

/// Whether the dictionary turns on overprinting in a PDF/X document, which is shown by darkening.
bool QDExtGStateSimulatesOverprint(QabObj dict);

/// Takes those entries into the state. The interpreter has recorded the line parameters as elements of their own.
void applyExtGState(QDContentGState& state, QabObj dict);

}  // namespace nimbrel
