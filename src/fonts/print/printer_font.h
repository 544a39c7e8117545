// The fonts that printers draw text with.
#pragma once

#include <unordered_map>

#include "fonts/engine/glyph_lookup.h"
#include "platform/device_context.h"

namespace nimbrel {

/// A font for a printer, and how a face's codes find their glyphs in it.
struct QDGDIFontRecord {
    std::unique_ptr<const DeviceFont> font;
    /// The kind of codes that `glyphs` has. Nothing when the printer uses the face itself, with its own glyph numbers.
    std::optional<CodeKind> codeKind;
    std::unordered_map<uint32_t, uint16_t> glyphs;

    /// The font's number for a code, or 0 when that draws nothing.
    uint16_t QDGDIFontLookupGlyph(uint32_t code) const {
        const auto found = glyphs.find(code);
        return found == glyphs.end() ? 0 : found->second;
    }
};

/// The printer's font for a face, made on first use; null when text in it must be drawn as shapes.
std::shared_ptr<const QDGDIFontRecord> QDFontInstallForGDI(const QDRenderFont& renderFont, QDRenderFace& face);

}  // namespace nimbrel
