#include "fonts/engine/code_to_glyph.h"

#include <freetype/ttnameid.h>

#include "fonts/glyph_names.h"
#include "fonts/standard_fonts.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

bool isRealName(QUAtom name) { return name != 0 && name != atom::notdef; }

/// The ways of finding a glyph. Each gives 0 when it finds none.
class GlyphFinder {
public:
    GlyphFinder(const QDRenderFont& renderFont, QDFontFaceRec& face, uint32_t code, QUAtom name)
        : renderFont_(renderFont), font_(*renderFont.font), face_(face), code_(code), name_(name) {}

    uint32_t inSubstitute() const {
        if (renderFont_.flags & (QDFontAllCap | QDFontSmallCap) && code_ >= 'a' && code_ <= 'z')
            return QDFontFaceGetGlyphIndex(face_, code_ - 'a' + 'A');
        if (!isRealName(name_)) return code_ > ' ' ? byCode() : 0;
        const QUAtom name = name_ == "f_i"_atom ? atom::fi : name_ == "f_l"_atom ? atom::fl : name_;
        const uint32_t glyph = named(name);
        return glyph ? glyph : byUnicodeOf(name);
    }

    uint32_t inBuiltinSymbol() const {
        const uint32_t glyph = font_.encoding ? named(name_) : 0;
        return glyph || code_ > 0xFF ? glyph : named(QDEncodingGetGlyphName(atom::Symbol, uint8_t(code_)));
    }

    uint32_t inNamedGlyphs() const {
        if (const uint32_t glyph = programEncodesCode() ? glyphInByteCharmaps(face_, uint8_t(code_)) : 0) return glyph;
        // Where several glyphs carry the name, the one that the program's own encoding gives the code is meant.
        if (const uint32_t own = FT_Get_Char_Index(face_.face, code_); own && carriesName(own)) return own;
        const uint32_t glyph = named(name_);
        return glyph ? glyph : throughCharmap();
    }

    uint32_t throughCharmap() const {
        if (code_ > 0xFF) return byCode();
        // The halves of a split ligature bring their own names, whatever the encoding has at their codes.
        if (name_ && name_ != font_.glyphNames[code_]) return byUnicodeOf(name_);

        const bool symbolFont = isStandardSymbolFont(renderFont_.name);
        // An installed text face knows nothing of the codes of a font that merely calls itself symbolic.
        const bool textFace = !renderFont_.embedded && face_.hasCharmap(FT_ENCODING_UNICODE);
        const bool encodingRules =
            font_.encoding && (symbolFont || textFace || (renderFont_.flags & QDFontNonsymbolic) || differenceRules());
        if (!renderFont_.embedded) return encodingRules ? byEncoding() : byCode();
        const uint32_t glyph = encodingRules ? byEncoding() : byEmbeddedCode();
        return glyph ? glyph : byAnyMeans();
    }

private:
    /// Whether the font's Encoding says nothing of the code, so that its name is a mere default.
    bool isLeftOpen() const { return !font_.namesBaseEncoding && code_ <= 0xFF && !font_.differences[code_]; }

    /// What is left open is up to an embedded PostScript program, whatever the flags say.
    bool programEncodesCode() const { return !face_.isSfnt && isLeftOpen(); }

    /// Only a font that is symbolic, and whose program has codes of its own, overrules its Differences.
    bool differenceRules() const {
        if (!font_.differences[code_]) return false;
        return !(renderFont_.flags & QDFontSymbolic) || (face_.isSfnt && !face_.hasTable("cmap"));
    }

    uint32_t byCode() const { return QDFontFaceGetGlyphIndex(face_, code_); }
    uint32_t character(uint32_t code) const { return FT_Get_Char_Index(face_.face, code); }

    uint32_t named(QUAtom name) const { return isRealName(name) ? face_.glyphNamed(name) : 0; }

    uint32_t byUnicodeOf(QUAtom name) const {
        const char16_t value = QDGlyphNameToUnicode(atomName(name));
        return value ? glyphOfCharacter(face_, value) : 0;
    }

    bool carriesName(uint32_t glyph) const {
        char name[128];
        return isRealName(name_) && FT_Get_Glyph_Name(face_.face, glyph, name, sizeof name) == 0 &&
               atomName(name_) == name;
    }

    uint32_t byEncoding() const {
        if (name_ == atom::notdef) return 0;
        const bool symbolCharmap = face_.hasCharmap(FT_ENCODING_MS_SYMBOL);
        if (symbolCharmap && renderFont_.name == atom::Symbol && !(renderFont_.flags & QDFontNonsymbolic))
            return inSymbolFont();

        if (const uint32_t glyph = byLatinCode()) return glyph;
        if (const uint32_t glyph = named(name_)) return glyph;
        return symbolCharmap ? character(symbolCodeBase + code_) : byUnicodeOf(name_);
    }

    uint32_t inSymbolFont() const {
        const bool ownCodes = font_.encoding == atom::Symbol || renderFont_.embedded;
        const uint32_t glyph = ownCodes ? character(symbolCodeBase + code_) : named(name_);
        return glyph || named(atom::Alpha) ? glyph : character(QDEncodingSymbolCodeToPUA(name_));
    }

    /// By the code that the glyph has in the Latin encoding nearest to the face's charmap.
    uint32_t byLatinCode() const {
        if (!face_.isSfnt && !face_.hasCharmap(FT_ENCODING_UNICODE)) return 0;
        const QUAtom target =
            face_.hasCharmap(FT_ENCODING_APPLE_ROMAN) ? atom::MacRomanEncoding : atom::WinAnsiEncoding;
        const int16_t code = QDEncodingTranslateCode(font_.encoding, target, uint8_t(code_));
        if (code <= 0) return 0;
        const uint32_t glyph = face_.hasCharmap(FT_ENCODING_UNICODE) ? character(winAnsiToUnicode(uint8_t(code))) : 0;
        return glyph ? glyph : character(code);
    }

    uint32_t byEmbeddedCode() const {
        if (font_.encoding || (font_.flags & QDFontNonsymbolic)) return byCode();
        const auto shifted = [&] { return face_.face->charmap ? character(symbolCodeBase + code_) : 0; };
        if (!(renderFont_.flags & QDFontSymbolic) && shifted()) return shifted();

        const char* family = face_.face->family_name;
        if (font_.subtype == atom::Type1 && family && atomName(atom::ZapfDingbats) == family)
            if (const uint32_t glyph = named(QDEncodingGetGlyphName(atom::ZapfDingbats, uint8_t(code_)))) return glyph;
        // The codes of a symbolic font are Macintosh codes rather than Unicode values (ISO 32000-1, 9.6.6.4).
        if (face_.face->charmap && face_.face->charmap->platform_id == TT_PLATFORM_APPLE_UNICODE)
            if (const uint32_t glyph = glyphInByteCharmaps(face_, uint8_t(code_))) return glyph;
        const uint32_t glyph = byCode();
        return glyph ? glyph : shifted();
    }

    /// A file shows no code that its embedded program lacks, so before the missing-glyph box anything is worth a try.
    uint32_t byAnyMeans() const {
        if (const uint32_t glyph = face_.hasCharmap(FT_ENCODING_UNICODE) ? byUnicodeOf(name_) : 0) return glyph;
        if (const uint32_t glyph = named(name_)) return glyph;
        if (!face_.isSfnt && isRealName(name_)) return 0;
        if (face_.face->num_charmaps == 0) return code_;
        if (const uint32_t glyph = glyphInByteCharmaps(face_, uint8_t(code_))) return glyph;
        // Some subsets keep their codes in a charmap that is labelled as Unicode.
        if (const uint32_t glyph = character(symbolCodeBase + code_)) return glyph;
        return isLeftOpen() || !QDGlyphNameToUnicode(atomName(name_)) ? character(code_) : 0;
    }

    const QDRenderFont& renderFont_;
    const QDFontRec& font_;
    QDFontFaceRec& face_;
    uint32_t code_;
    QUAtom name_;
};

}  // namespace

uint32_t glyphOfSimpleCode(const QDRenderFont& renderFont, const QDRenderFace& face, uint32_t code, QUAtom name) {
    const GlyphFinder finder(renderFont, *face.engineFace, code, name);
    switch (face.kind) {
        case RenderFaceKind::Substitute: return finder.inSubstitute();
        case RenderFaceKind::Installed: return face.builtinSymbol ? finder.inBuiltinSymbol() : finder.throughCharmap();
        default: return finder.inNamedGlyphs();
    }
}

}  // namespace nimbrel
