// The encoding that a Type 1 or CFF program carries itself, which holds where its font names no other.
#include "fonts/encodings.h"
#include "fonts/engine/embedded_program.h"
#include "fonts/font_engine.h"
#include "fonts/font_names.h"
#include "support/atoms.h"
#include "support/complete.h"

namespace nimbrel {
namespace {

CodeNames readProgramEncoding(QDFontRec& font) {
    CodeNames names{};
    const FacePtr record = QDFontFaceOpenEmbedded(font);
    if (!record || record->isSfnt) return names;

    const std::lock_guard lock(record->lock);
    for (size_t code = 0; code < names.size(); ++code) {
        const uint32_t glyph = glyphInByteCharmaps(*record, uint8_t(code));
        if (glyph) names[code] = record->nameOf(glyph);
    }
    return names;
}

/// The own encoding of a font without letters that goes by one of its usual names; 0 for any other font.
QUAtom symbolEncodingOf(QUAtom baseFont) {
    if (baseFont == atom::ZapfDingbats) return baseFont;
    return atomName(QDFontNormalizeStdName(baseFont)).starts_with("Symbol") ? QUAtom(atom::Symbol) : 0;
}

}  // namespace

QUAtom glyphNameInProgram(QDFont font, uint8_t code) {
    if (!font->embedded) {
        const QUAtom symbols = symbolEncodingOf(font->baseFont);
        return symbols ? QDEncodingGetGlyphName(symbols, code) : 0;
    }
    if (font->subtype != atom::Type1 && font->subtype != atom::MMType1) return 0;
    const std::lock_guard lock(font->lock);
    if (!font->programEncoding)
        font->programEncoding = std::make_unique<CodeNames>(complete([&] { return readProgramEncoding(*font); }));
    return (*font->programEncoding)[code];
}

}  // namespace nimbrel
