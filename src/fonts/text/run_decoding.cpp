#include "fonts/text/run_decoding.h"

#include "fonts/cmap/collections.h"
#include "fonts/font_text.h"
#include "fonts/font_widths.h"
#include "platform/code_page_conversion.h"
#include "support/ascii.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

constexpr float perThousand = 0.001F;

/// The entry for the code that starts at a byte of the run, in horizontal writing.
ShownGlyph glyphAt(const QDTextRun& run, size_t byte, uint32_t code, QUAtom name = 0) {
    return {.code = code, .name = name, .width = run.widths[byte], .x = float(run.positions[byte]) / QUFixedOne};
}

// ---- Simple fonts ----

/// A symbolic font that was found as an installed CJK font takes its strings in that font's code page.
std::vector<ShownGlyph> QDTextCodesToWide(const QDTextRun& run, CodePage page) {
    std::vector<ShownGlyph> glyphs;
    for (size_t i = 0, length; i < run.codes.size(); i += length) {
        length = isLeadByte(page, run.codes[i]) && i + 1 < run.codes.size() ? 2 : 1;
        const auto code = uint16_t(bigEndianValue(run.codes.subspan(i, length)));
        glyphs.push_back(glyphAt(run, i, decodeCharacter(page, code).value_or(0)));
    }
    return glyphs;
}

/// Not every face that stands in for a font has its ligatures.
std::vector<ShownGlyph> QDGlyphRunSplitLigatures(std::span<const ShownGlyph> glyphs) {
    std::vector<ShownGlyph> split;
    for (const ShownGlyph& glyph : glyphs) {
        if (glyph.name != atom::fi && glyph.name != atom::fl) {
            split.push_back(glyph);
            continue;
        }
        const auto half = int16_t(glyph.width / 2);
        const bool isFi = glyph.name == atom::fi;
        split.push_back({.code = 'f', .name = atom::f, .width = half, .x = glyph.x});
        split.push_back({.code = uint32_t(isFi ? 'i' : 'l'),
                         .name = isFi ? atom::i : atom::l,
                         .width = half,
                         .x = glyph.x + glyph.width * perThousand / 2});
    }
    return split;
}

/// The letters of an installed fixed-pitch font cannot be narrowed, and would overlap in the ligature's one cell.
bool splitsLigatures(const QDRenderFont& renderFont) {
    const SysFontPtr& installed = renderFont.face->installedFont;
    return !renderFont.embedded && !(installed && installed->fixedPitch);
}

// ---- CID fonts ----

/// Moves a glyph from its place on a horizontal line to the same place on a line that runs downwards.
void setVertically(ShownGlyph& glyph, const QDFontRec& font, uint16_t cid) {
    const auto metrics = QDFontGetCIDVerticalMetrics(&font, cid);
    glyph.y = -glyph.x - (metrics ? metrics->y : float(font.dw2Position) / QUFixedOne * perThousand);
    glyph.x = -(metrics ? metrics->x : glyph.width * perThousand / 2);
    glyph.verticalForm = true;
}

/// `setCode` gets each entry with the code of the string in it, that code's CID, and its bytes.
template <class SetCode>
std::vector<ShownGlyph> decodeCIDs(const QDTextRun& run, SetCode setCode) {
    const QDFontRec& font = *run.font;
    std::vector<ShownGlyph> glyphs;
    glyphs.reserve(run.codes.size());
    for (size_t i = 0; font.cmap && i < run.codes.size();) {
        const ByteView rest = run.codes.subspan(i);
        const CharCode code = font.cmap->nextCode(rest);
        const uint16_t cid = font.cmap->cidOf(code);
        ShownGlyph& glyph = glyphs.emplace_back(glyphAt(run, i, code.value));
        glyph.shownCode = code;
        setCode(glyph, cid, rest.first(code.length));
        if (font.wMode) setVertically(glyph, font, cid);
        i += code.length;
    }
    return glyphs;
}

uint32_t glyphNumberOf(const QDRenderFont& renderFont, uint16_t cid) {
    const QDFontRec& font = *renderFont.font;
    const uint32_t glyph = QDFontHasCIDToGIDMap(&font) ? QDFontMapCIDToGID(&font, cid).value_or(0) : cid;
    if (renderFont.embedded || font.encoding != atom::Identity_H || !contains(atomName(font.baseFont), "CourierStd"))
        return glyph;
    // Courier New stands in, in which the ASCII glyphs come two later.
    constexpr uint32_t firstAscii = 2, lastAscii = 95, period = 17;
    return glyph >= firstAscii && glyph <= lastAscii ? glyph + 2 : period;
}

std::vector<ShownGlyph> decodeToGlyphNumbers(const QDTextRun& run, const QDRenderFont& renderFont) {
    return decodeCIDs(run,
                      [&](ShownGlyph& glyph, uint16_t cid, ByteView) { glyph.code = glyphNumberOf(renderFont, cid); });
}

/// The codes are glyph numbers of the absent font, of which its look-alike shares only those of ASCII.
std::vector<ShownGlyph> decodeForAlias(const QDTextRun& run, const QDRenderFont& renderFont) {
    constexpr uint32_t glyphOfSpace = 3, glyphOfTilde = 97;
    const auto toUnicode = toUnicodeOf(run.font);
    return decodeCIDs(run, [&](ShownGlyph& glyph, uint16_t cid, ByteView) {
        if (toUnicode->identity) return;
        const uint32_t number = glyphNumberOf(renderFont, cid);
        const uint32_t ascii = number >= glyphOfSpace && number <= glyphOfTilde ? number - glyphOfSpace + ' ' : 0;
        const auto value = QDFontLookupToUnicodeBest(run.font, glyph.code);
        glyph.code = value ? *value : ascii;
    });
}

/// The code of a Unicode-keyed CMap, where it can be trusted to be the character that is meant.
std::optional<uint32_t> characterKeyedBy(const QDCMapRec& cmap, uint32_t code) {
    constexpr uint32_t ideographicSpace = 0x3000, simplifiedEr = 0x5C14, traditionalEr = 0x5C13;
    if (!cmap.unicodeKeyed || !QDCMapInUnicodeRange(code)) return std::nullopt;
    if (code <= ideographicSpace && cmap.map(code).fromSingleRange) return std::nullopt;
    // Japanese fonts have the character "er" only in its traditional form.
    const bool japanese = cmap.name == atom::UniJIS_UCS2_H || cmap.name == "UniJIS-UTF16-H"_atom;
    return code == simplifiedEr && japanese ? traditionalEr : code;
}

std::vector<ShownGlyph> decodeToCharacters(const QDTextRun& run) {
    const CIDToUnicode collection(run.font->ordering, /*findVerticalForms=*/true);
    return decodeCIDs(run, [&](ShownGlyph& glyph, uint16_t cid, ByteView) {
        const auto keyed = characterKeyedBy(*run.font->cmap, glyph.code);
        glyph.code = keyed ? *keyed : firstCharacter(collection.textOf(cid, &glyph.verticalForm));
    });
}

/// What stands in for a font that is nowhere to be found has other glyph numbers, but it can show the text.
std::vector<ShownGlyph> decodeToShownText(const QDTextRun& run) {
    return decodeCIDs(run, [&](ShownGlyph& glyph, uint16_t, ByteView code) {
        glyph.code = firstCharacter(shownText(run.font, code));
    });
}

}  // namespace

DecodedRun decodeSimpleRun(const QDTextRun& run, const QDRenderFont& renderFont) {
    const QDFontRec& font = *run.font;
    if (!(font.flags & QDFontNonsymbolic) && codePage::isDoubleByte(font.substCodePage))
        return {CodeKind::Character, QDTextCodesToWide(run, font.substCodePage)};

    std::vector<ShownGlyph> glyphs(run.codes.size());
    for (size_t i = 0; i < glyphs.size(); ++i) glyphs[i] = glyphAt(run, i, run.codes[i], run.glyphAtoms[i]);
    if (run.ligatureCount > 0 && splitsLigatures(renderFont)) glyphs = QDGlyphRunSplitLigatures(glyphs);
    return {CodeKind::Simple, std::move(glyphs)};
}

DecodedRun QDTextDecodeCIDRun(const QDTextRun& run, const QDRenderFont& renderFont) {
    if (!renderFont.embedded && !run.font->identityCID) return {CodeKind::Character, decodeToCharacters(run)};
    if (renderFont.face->notAvailable) return {CodeKind::Character, decodeToShownText(run)};
    if (renderFont.face->viaAlias) return {CodeKind::Character, decodeForAlias(run, renderFont)};
    return {CodeKind::GlyphIndex, decodeToGlyphNumbers(run, renderFont)};
}

}  // namespace nimbrel
