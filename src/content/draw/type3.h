#pragma once

#include "content/draw/painter.h"

namespace nimbrel {

/// Runs the glyph procedures of a text in a Type 3 font. The renderer must be in step with the state.
void QDDrawType3Text(const QDPainter& painter, const QDContentGState& state, const QDTextElement& text);

}  // namespace nimbrel
