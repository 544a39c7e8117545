// Glyph outlines in the form that printers take: in em, with y up.
#pragma once

#include "fonts/engine/glyph_lookup.h"
#include "platform/device_context.h"

namespace nimbrel {

/// A face at a size where nothing of an outline is lost to rounding.
QDGlyphScaler fullSizeScaler(const QDRenderFont& renderFont, QDRenderFace& face);

/// The outline of a glyph that was looked up at that size.
DevicePath emOutline(const FontGlyph& glyph);

/// The outline of a glyph by its number; empty for a blank or missing one.
DevicePath emOutline(QDFontFaceRec& face, uint32_t glyph);

}  // namespace nimbrel
