// Loads glyphs into a face's glyph slot, at the face's scale. The results are the rasteriser's error codes.
#pragma once

#include "fonts/engine/glyph_cache.h"

namespace nimbrel {

/// The outline, unhinted unless the face cannot do without.
FT_Error QDFontFaceLoadGlyph(QDFontFaceRec& face, uint32_t glyph);

/// The bitmap. Small one-bit glyphs are hinted, and only large ones can be emboldened.
FT_Error QDFontFaceLoadGlyphEx(QDFontFaceRec& face, uint32_t glyph, GlyphMode mode, bool embolden, bool smallSize);

/// The outline of a substitute's glyph, fitted to a width in 1/1000 em: by the blend of a multiple-master face, or by
/// scaling and centring the glyph of a static one.
FT_Error QDFontFaceLoadMMGlyph(QDFontFaceRec& face, uint32_t glyph, int32_t width, int32_t weight);
/// Its bitmap.
FT_Error QDFontFaceRenderMMGlyph(QDFontFaceRec& face, uint32_t glyph, int32_t width, int32_t weight, GlyphMode mode);

/// A copy of what was last loaded.
FontGlyph glyphInSlot(const QDFontFaceRec& face);

}  // namespace nimbrel
