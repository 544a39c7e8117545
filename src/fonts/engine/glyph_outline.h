#pragma once

#include <freetype/freetype.h>

#include <vector>

namespace nimbrel {

/// Turns an outline into a buffer of path operations (PathOp: move, line, cubic curve and close), in pixels from
/// the glyph's origin with y down.
std::vector<float> QDGlyphOutlineToPath(const FT_Outline& outline);

}  // namespace nimbrel
