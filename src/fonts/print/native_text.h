// Text that a printer draws with fonts rather than as shapes.
#pragma once

#include "fonts/engine/glyph_lookup.h"
#include "render/frontend/renderer.h"

namespace nimbrel {

/// Draws those glyphs of a run that the printer can, in the fill paint of a renderer with PrinterText::Direct. Returns
/// the others.
std::vector<ShownGlyph> drawNativeText(YRipRenderer& renderer, const QDGlyphScaler& scaler, CodeKind kind,
                                       std::span<const ShownGlyph> glyphs);

struct RecordableRun {
    std::shared_ptr<const RecordedText> text;  ///< Null when the printer can draw none of the run.
    std::vector<ShownGlyph> glyphs;            ///< What it shows.
    std::vector<ShownGlyph> others;
};

/// The same for a renderer with PrinterText::Recorded.
RecordableRun recordNativeText(const YRipRenderer& renderer, const QDGlyphScaler& scaler, CodeKind kind,
                               std::span<const ShownGlyph> glyphs);

}  // namespace nimbrel
