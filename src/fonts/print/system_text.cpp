/*
 * Prepares a run of glyphs for a printer's font: systemText checks the matrix, gets the font and
 * converts the glyphs' numbers and places, and it refuses the run when the matrix or the font
 * doesn't suit.
 */
#include "fonts/print/system_text.h"

namespace nimbrel {
namespace {

/// Whether text lies along an axis of the device and is not mirrored.
bool isRightAngled(const FloatMatrix& m) {
    const auto isZero = [](float entry) { return std::abs(entry) * QUFixedOne < 1; };
    // Device y runs downward, so text that is not mirrored has a negative determinant.
    return m.a * m.d - m.b * m.c < 0 && ((isZero(m.b) && isZero(m.c)) || (isZero(m.a) && isZero(m.d)));
}

/// Printers are trusted with upright letters that are neither narrowed nor widened much.
bool QDTextCanUseGDI(const FloatMatrix& m) {
    constexpr double narrowest = 0.85, widest = 1.1765;  // given
    // The widest ratio is the inverse of the narrowest, so text turned by 90 degrees, which
    // inverts the ratio, has the same limits.
    const double ratio = std::hypot(m.a, m.c) / std::hypot(m.b, m.d);
    return ratio >= narrowest && ratio <= widest && isRightAngled(m);
}

}  // namespace

std::optional<SystemText> systemText(const QDGlyphScaler& scaler, CodeKind kind, std::span<const ShownGlyph> glyphs,
                                     ResolutionFactors factors) {
    const FloatMatrix m = scaler.matrix.then({float(factors.x), 0, 0, float(factors.y)});
    if (!QDTextCanUseGDI(m)) return std::nullopt;
    const auto font = QDFontInstallForGDI(*scaler.renderFont, *scaler.face);
    if (!font || (font->codeKind && font->codeKind != kind)) return std::nullopt;

    SystemText text{font, {m.a, m.b, m.c, m.d}, {}};
    const std::vector<uint32_t> ownNumbers =
        font->codeKind ? std::vector<uint32_t>() : glyphNumbers(scaler, kind, glyphs);
    for (size_t i = 0; i < glyphs.size(); ++i) {
        const uint32_t number = font->codeKind ? font->QDGDIFontLookupGlyph(glyphs[i].code) : ownNumbers[i];
        // Number 0 draws nothing, so the glyph is dropped; the others keep their places.
        if (number == 0) continue;
        text.glyphs.push_back({uint16_t(number), roundToPixel(glyphs[i].x * double(factors.x)),
                               roundToPixel(glyphs[i].y * double(factors.y))});
    }
    return text;
}

}  // namespace nimbrel
