// Chooses the face that draws a font: its embedded program, else an installed font, else a substitute.
#pragma once

#include "fonts/engine/render_font.h"

namespace nimbrel {

/// Records what it decided in the font record, and what went wrong in the render font. Null when nothing will do.
std::unique_ptr<QDRenderFace> QDRenderFaceOpen(QDRenderFont& renderFont);

}  // namespace nimbrel
