/*
 * Decides how a printer can draw a face's text: with the installed face itself, with a small
 * TrueType font built from the face's outlines, or with no font, for which null stands.
 * QDFontInstallForGDI asks the face for its record, which makePrinterFont makes. For a built font,
 * one of two functions collects codes, widths and outlines, FileCodes gives the glyphs their codes
 * in the file, and buildFont writes the file, opens it and notes the number that each code got.
 */
#include "fonts/print/printer_font.h"

#include <nimbrel/objects.h>

#include <atomic>
#include <unordered_set>

#include "fonts/engine/face_manager.h"
#include "fonts/font_text.h"
#include "fonts/font_widths.h"
#include "fonts/glyph_names.h"
#include "fonts/print/glyph_outlines.h"
#include "fonts/print/truetype_outline.h"
#include "platform/code_page_conversion.h"
#include "support/atoms.h"
#include "support/files/waiting.h"
#include "support/format.h"

namespace nimbrel {
namespace {

/// The glyphs of a face by their numbers.
class FaceFont final : public DeviceFont {
public:
    explicit FaceFont(FacePtr face) : face_(std::move(face)) { require(face_ != nullptr, error::FontNotFound); }

    DevicePath outline(uint16_t glyph) const override { return emOutline(*face_, glyph); }

private:
    FacePtr face_;
};

/// A glyph that goes into a built font.
struct CodedGlyph {
    uint32_t code;
    uint16_t width;
    char16_t text;  ///< 0 when it is unknown.
    DevicePath outline;
};

char16_t textOf(const QDFontRec& font, ByteView code) {
    const std::u16string text = shownText(&font, code);
    return text.size() == 1 ? text[0] : 0;
}

// Advances in the file are unsigned, so a negative width becomes 0 before the cast; -20 would
// otherwise turn into 65516.
uint16_t widthOf(int16_t thousandths) { return uint16_t(std::max<int16_t>(thousandths, 0)); }

std::vector<CodedGlyph> glyphsOfSimpleFont(const QDRenderFont& renderFont, QDRenderFace& face) {
    const QDFontRec& font = *renderFont.font;
    std::vector<ShownGlyph> shown;
    // An entry for each code, named or not, keeps a glyph's place in shown and found equal to its
    // code, which the lookup by byte below relies on.
    for (uint32_t code = 0; code < font.glyphNames.size(); ++code) {
        const auto byte = uint8_t(code);
        const ShownCode described = nextShownCode(&font, {&byte, 1});
        shown.push_back({.code = code, .name = described.glyphName, .width = described.width});
    }

    std::vector<const FontGlyph*> found(shown.size());
    const auto strike =
        QDGlyphLookup(fullSizeScaler(renderFont, face), GlyphMode::Outline, CodeKind::Simple, shown, found.data());
    std::vector<CodedGlyph> glyphs;
    for (const ShownGlyph& glyph : shown) {
        const auto byte = uint8_t(glyph.code);
        if (const FontGlyph* outlined = found[byte])
            glyphs.push_back({glyph.code, widthOf(glyph.width), textOf(font, {&byte, 1}), emOutline(*outlined)});
    }
    return glyphs;
}

/// Those with an outline; none when there are too many of them, as in a font for ideographs.
std::vector<CodedGlyph> glyphsOfCIDFont(const QDRenderFont& renderFont, const QDRenderFace& face) {
    constexpr size_t tooMany = 224;  // given
    const QDFontRec& font = *renderFont.font;
    std::vector<CodedGlyph> glyphs;
    for (uint32_t code = 0; code <= UINT16_MAX; ++code) {
        DevicePath outline = emOutline(*face.engineFace, code);
        // A blank glyph is left out, so its code is looked up as 0 later and draws nothing.
        if (outline.verbs.empty()) continue;
        // The count includes the glyph at hand: 223 glyphs still pass, and the 224th gives up the
        // whole font, for which buildFont then returns null.
        if (glyphs.size() + 1 == tooMany) return {};
        const uint8_t bytes[] = {uint8_t(code >> 8), uint8_t(code)};
        const CodeWidth width = QDFontGetCodeWidthCore(&font, {code, sizeof bytes});
        glyphs.push_back({code, widthOf(width.thousandths), textOf(font, bytes), std::move(outline)});
    }
    return glyphs;
}

// glyphsOfCIDFont takes a code as the number of its glyph, so a font with a map between the two is
// refused.
bool canBuildCIDFont(const QDRenderFont& renderFont) {
    constexpr size_t fewestTexts = 3;  // given
    const QDFontRec& font = *renderFont.font;
    return renderFont.embedded && !font.wMode && !QDFontHasCIDToGIDMap(&font) &&
           toUnicodeOf(&font)->entries.entries().size() >= fewestTexts;
}

/// Gives each glyph its character, or, unless every one of them has a Latin character to itself, the code of a symbol.
class FileCodes {
public:
    explicit FileCodes(std::span<const CodedGlyph> glyphs) {
        // Insertion fails for a character that came before, so two glyphs with the text A are
        // enough to turn the whole font to symbol codes.
        std::unordered_set<char16_t> taken;
        latin_ = std::ranges::all_of(glyphs, [&](const CodedGlyph& glyph) {
            return glyph.text && QDUnicodeIsWinAnsi(glyph.text) && taken.insert(glyph.text).second;
        });
    }

    uint16_t codeOf(const CodedGlyph& glyph) {
        constexpr uint16_t symbolSpace = 0xF020, symbolDelete = 0xF07F;
        if (latin_) return glyph.text;
        // Blank glyphs share the code of the space as long as no other code has been given out; a
        // later blank one takes the next number like the rest.
        if (next_ == symbolSpace + 1 && glyph.outline.verbs.empty()) return symbolSpace;
        // The code of the delete character is skipped: after 0xF07E comes 0xF080.
        if (next_ == symbolDelete) ++next_;
        return next_++;
    }

private:
    bool latin_;
    uint16_t next_ = 0xF021;
};

std::u16string newFaceName() {
    static std::atomic<int> lastNumber = 0;
    return fromUtf8(formatted("O_C%05d.tmp", ++lastNumber));
}

std::unique_ptr<QDGDIFontRecord> buildFont(QDFont font, CodeKind kind, std::span<const CodedGlyph> glyphs) {
    if (glyphs.empty()) return nullptr;
    auto record = std::make_unique<QDGDIFontRecord>();
    record->codeKind = kind;
    QDTrueTypeBuilder builder(glyphs.size());
    for (FileCodes codes(glyphs); const CodedGlyph& coded : glyphs) {
        QDTrueTypeGlyph glyph = QDPathToTrueTypeGlyph(coded.outline);
        glyph.advance = coded.width;
        glyph.code = codes.codeOf(coded);
        const uint16_t number = builder.add(glyph);
        // The builder answers 0 when it is full. In the record that number means a code that draws
        // nothing, so the build fails rather than keep it.
        require(number != 0, error::NumberOutOfRange);
        record->glyphs[coded.code] = number;
    }
    const QabDoc document = QabObjGetDoc(font->fontDict);
    record->font = std::make_unique<FaceFont>(QDFontFaceOpenMemory(builder.save(newFaceName()), document, {}));
    return record;
}

std::unique_ptr<QDGDIFontRecord> makePrinterFont(const QDRenderFont& renderFont, QDRenderFace& face) {
    if (!renderFont.embedded && renderFont.name == atom::ZapfDingbats) return nullptr;
    if (!renderFont.embedded && face.kind == RenderFaceKind::Installed && !face.builtinSymbol) {
        // The record gets no codeKind, which tells systemText to ask the scaler for glyph numbers
        // instead of looking into the empty map.
        auto record = std::make_unique<QDGDIFontRecord>();
        record->font = std::make_unique<FaceFont>(face.engineFace);
        return record;
    }
    if (!renderFont.font->cid)
        return buildFont(renderFont.font, CodeKind::Simple, glyphsOfSimpleFont(renderFont, face));
    if (!canBuildCIDFont(renderFont)) return nullptr;
    return buildFont(renderFont.font, CodeKind::GlyphIndex, glyphsOfCIDFont(renderFont, face));
}

}  // namespace

std::shared_ptr<const QDGDIFontRecord> QDFontInstallForGDI(const QDRenderFont& renderFont, QDRenderFace& face) {
    using Font = std::shared_ptr<const QDGDIFontRecord>;
    const auto make = [&] { return valueOr<Font>(nullptr, [&] { return makePrinterFont(renderFont, face); }); };
    return waitingUnlocked([&] { return face.printerFont.get(make); });
}

}  // namespace nimbrel
