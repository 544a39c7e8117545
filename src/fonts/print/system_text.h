// Text in the fonts of a printer's system.
#pragma once

#include "fonts/print/printer_font.h"
#include "render/frontend/shared_operations.h"

namespace nimbrel {

/// A run that is ready to be drawn, in a colour that may still be unknown.
struct SystemText {
    std::shared_ptr<const QDGDIFontRecord> font;
    std::array<double, 4> matrix;
    std::vector<DeviceGlyph> glyphs;

    void QDGDIShowGlyphs(DeviceContext& printer, DeviceContext::Color color) const {
        printer.drawGlyphs(*font->font, matrix, glyphs, color);
    }
};

/// Nullopt when the run must be drawn as shapes. The factors lead from the places of the glyphs to those on the
/// printer.
std::optional<SystemText> systemText(const QDGlyphScaler& scaler, CodeKind kind, std::span<const ShownGlyph> glyphs,
                                     ResolutionFactors factors = {});

}  // namespace nimbrel
