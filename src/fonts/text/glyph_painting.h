// Paints glyphs whose places on the device are known: as bitmaps where that is possible, else as paths.
#pragma once

#include "fonts/text/drawn_fonts.h"
#include "render/frontend/renderer.h"

namespace nimbrel {

/// Painting may run a pattern or a soft mask that shows text itself, so no lock is held meanwhile. `fonts` must not
/// outlive the scaler's face.
void QDTextDrawGlyphs(YRipRenderer& renderer, DrawnFonts& fonts, const QDGlyphScaler& scaler, CodeKind kind,
                      std::span<const ShownGlyph> glyphs, TextMode renderMode);

/// Puts a glyph's bitmap on whole pixels, given its top left corner. An LCD bitmap is placed to a third of a pixel,
/// for which it is copied into `shifted`.
GlyphBitmap QDGlyphBitmapPlace(const FontGlyph& glyph, GlyphMode mode, float x, float y, Bytes& shifted);

}  // namespace nimbrel
