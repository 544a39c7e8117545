// The glyphs that replace brackets, dashes and the like in vertical writing, from a font's layout tables.
#pragma once

#include <unordered_map>

#include "fonts/font_table.h"

namespace nimbrel {

/// From a horizontal glyph to its vertical form. The first pair read for a glyph stands.
using GlyphPairs = std::unordered_map<uint16_t, uint16_t>;

/// The single substitutions of the features vert, vrt2 and vkna.
GlyphPairs QDOTCollectVerticalPairs(FontTable gsub);

/// The form that vert or vrt2 gives a glyph, or else the glyph.
uint16_t QDOTVerticalGlyph(FontTable gsub, uint16_t glyph);

/// The first non-contextual substitution for vertical text only that is a trimmed array.
GlyphPairs QDMorxReadVerticalPairs(FontTable morx);

}  // namespace nimbrel
