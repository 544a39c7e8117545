// Which glyph of its face a code of a simple font shows (ISO 32000-1, 9.6.6).
#pragma once

#include "fonts/engine/render_font.h"

namespace nimbrel {

/// `name` is the glyph name that goes with the code, or 0. The caller holds the engine face's lock.
uint32_t glyphOfSimpleCode(const QDRenderFont& renderFont, const QDRenderFace& face, uint32_t code, QUAtom name);

}  // namespace nimbrel
