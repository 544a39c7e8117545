#pragma once

#include "content/draw/painter.h"

namespace nimbrel {

/// Runs the glyph procedures of a text in a Type 3 font. The renderer must be in step with the state.
/// `pageResources` serve a font that has none of its own.
void QDDrawType3Text(const Painter& painter, const QDContentGState& state, const TextElement& text,
                     QabObj pageResources);

}  // namespace nimbrel
