// The exported functions that map the characters of a font file and measure its glyphs.
#include <nimbrel/system_fonts.h>

#include "fonts/system/character_map.h"
#include "fonts/system/code_ranges.h"
#include "fonts/system/languages.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

// Widths here are thousandths of an em, so 1000 is a glyph exactly as wide as the em.
// narrowAndWideCodes lists only the codes whose width differs from it.
constexpr uint16_t fullWidth = 1000;

/// The result of `use` for the face, or YttFailure when the face cannot be read or `use` fails.
template <class Use>
int32_t withFace(const char* path, uint32_t faceIndex, Use use) {
    return valueOr<int32_t>(YttFailure, [&] {
        // A null path never reaches `open`; it ends in the same failure as a face that cannot be
        // opened.
        const auto face = path ? SfntFace::open(path, faceIndex) : nullptr;
        return face ? use(*face) : YttFailure;
    });
}

/// `toUnit` turns each element into a UTF-16 unit first.
template <class ToUnit>
int32_t mapCodes(const SfntFace& face, std::span<uint16_t> codes, const uint32_t* vertical, ToUnit toUnit) {
    // Glyph IDs overwrite the codes in place, so the character map is fetched first: without one,
    // the host's array is still untouched when this fails.
    const auto characters = CharacterMap::of(face);
    if (!characters) return YttFailure;
    const GlyphPairs mortPairs = vertical ? mortPairsOf(face.table("mort")) : GlyphPairs();
    for (size_t i = 0; i < codes.size(); ++i) {
        uint16_t glyph = characters->glyphOf(toUnit(codes[i]));
        // `vertical` holds one flag per code, and a null array asks for no vertical forms. Glyph
        // 0, the missing glyph, is left alone.
        if (vertical && vertical[i] && glyph != 0) {
            // The GSUB lookup starts from the result of the mort pair, so the two must stay in
            // this order. verticalForm in loaded_font.cpp works the same way.
            if (const auto pair = mortPairs.find(glyph); pair != mortPairs.end()) glyph = pair->second;
            glyph = QDOTVerticalGlyph(face.table("GSUB"), glyph);
        }
        codes[i] = glyph;
    }
    return characters->encodingId();
}

char16_t unitOfCode(CodePage page, uint16_t code) { return decodeCharacter(page, code).value_or(u'?'); }

/// A host stores the first byte of a code first in memory.
uint16_t codeInMemoryOrder(CodePage page, uint16_t element) {
    // The cast keeps memory order on any processor. With the Japanese code page, the bytes 88 9F
    // start with a lead byte and give 0x889F, while 41 00 gives 0x41 and the second byte is
    // ignored.
    const auto [first, second] = std::bit_cast<std::array<uint8_t, 2>>(element);
    return isLeadByte(page, first) ? uint16_t(first << 8 | second) : first;
}

// Turns glyph IDs into advances in font units and returns the units per em, which the host needs
// to scale them. Both checks come before the first write, so a failure leaves the array as it was.
int32_t replaceByAdvances(const SfntFace& face, const Advances& advances, std::span<uint16_t> glyphs) {
    if (face.head().empty() || advances.empty()) return YttFailure;
    for (uint16_t& glyph : glyphs) glyph = advances.of(glyph);
    return face.unitsPerEm();
}

bool hasWidths(const SfntFace& face) { return face.unitsPerEm() > 0 && !face.advanceWidths().empty(); }

// One width for each glyph, in glyph order, with 0xFFFF marking a glyph that looks unused.
std::vector<uint16_t> allGlyphWidths(const SfntFace& face) {
    constexpr size_t firstPossiblyUnused = 129;
    constexpr uint16_t unusedGlyph = 0xFFFF;
    const bool hasLocations = face.has("loca");
    const GlyphLocations locations = face.locations();
    std::vector<uint16_t> widths(face.glyphCount());
    for (size_t glyph = 0; glyph < widths.size(); ++glyph) {
        widths[glyph] = face.widthInThousandths(uint16_t(glyph));
        // All four conditions must hold. Glyph 200 with width 0 and no outline becomes 0xFFFF, but
        // glyph 50 keeps its 0, and so does every glyph of a face without a loca table, where a
        // missing outline proves nothing.
        if (widths[glyph] == 0 && glyph >= firstPossiblyUnused && hasLocations && !locations.hasOutline(glyph))
            widths[glyph] = unusedGlyph;
    }
    return widths;
}

// The codes in the result are UTF-16 units when `allUnits` is set, and otherwise codes of the
// language's code page taken from its common ranges. A face without a character map or widths
// gives an empty list.
std::vector<YttWidthPair> narrowAndWideCodes(const SfntFace& face, uint32_t language, bool allUnits) {
    std::vector<YttWidthPair> pairs;
    const auto characters = CharacterMap::of(face);
    if (!characters || !hasWidths(face)) return pairs;
    const CodePage page = ytt_LangToCodePage(language);
    for (const auto [first, last] : allUnits ? std::vector<CodeRange>{{0, 0xFFFF}} : commonCodeRanges(language)) {
        // The counter is wider than 16 bits because a range may end at 0xFFFF; a 16-bit one would
        // wrap to 0 and never finish.
        for (uint32_t code = first; code <= last; ++code) {
            const uint16_t glyph = characters->glyphOf(allUnits ? char16_t(code) : unitOfCode(page, uint16_t(code)));
            // Only the scan of all units skips unmapped ones. In a code page's common ranges an
            // unmapped code is listed with the width of glyph 0, unless that is 1000.
            if (glyph == 0 && allUnits) continue;
            if (const uint16_t width = face.widthInThousandths(glyph); width != fullWidth)
                pairs.push_back({uint16_t(code), width});
        }
    }
    return pairs;
}

// Fills the map from glyph to code and returns the encoding ID of the cmap subtable it came from.
int32_t invertCmap(const SfntFace& face, std::span<uint16_t, codeCount16> codeOfGlyph) {
    const std::vector<CmapSubtable> subtables = subtablesOf(face.table("cmap"));
    // The first Windows subtable wins; failing that, the first one of any platform whose encoding
    // is 0.
    auto chosen = std::ranges::find(subtables, windowsPlatform, &CmapSubtable::platform);
    if (chosen == subtables.end()) chosen = std::ranges::find(subtables, 0, &CmapSubtable::encoding);
    if (chosen == subtables.end()) return YttFailure;
    chosen->invert(codeOfGlyph);
    // A vertical form takes over the code of its horizontal glyph, so text set vertically still
    // leads back to characters. This must follow `invert`, which supplies the codes that are
    // copied.
    for (const auto& [glyph, verticalForm] : mortPairsOf(face.table("mort")))
        codeOfGlyph[verticalForm] = codeOfGlyph[glyph];
    return chosen->encoding;
}

/// Fonts share the glyphs of the space and the hyphen with their rarer twins, which come later in a cmap.
uint16_t commonerTwin(uint16_t code, uint16_t glyph) {
    constexpr uint16_t noBreakSpace = 0xA0, softHyphen = 0xAD, usualHyphenGlyph = 16;
    // The space replaces 0xA0 whatever the glyph is, but 0xAD becomes '-' only for glyph 16; for
    // glyph 40 it stays 0xAD.
    return code == noBreakSpace ? ' ' : code == softHyphen && glyph == usualHyphenGlyph ? '-' : code;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

// Any language outside the four CJK ones gets the host's own code page.
uint32_t ytt_LangToCodePage(uint32_t language) { return cjkCodePageOf(language).value_or(QUGetACP()); }

int32_t ytt_CodeMapping(const char* fontPath, uint32_t faceIndex, uint16_t* codes, int32_t count,
                        const uint32_t* vertical) {
    // YttNoLanguage makes the elements count as UTF-16 units, with no code page decoding.
    return ytt_CodeMappingByLang(fontPath, faceIndex, codes, count, YttNoLanguage, vertical);
}

// Replaces each code by its glyph ID and returns the encoding ID of the character map used, or
// YttFailure.
int32_t ytt_CodeMappingByLang(const char* fontPath, uint32_t faceIndex, uint16_t* codes, int32_t count,
                              uint32_t language, const uint32_t* vertical) {
    const CodePage page = ytt_LangToCodePage(language);
    return withFace(fontPath, faceIndex, [&](const SfntFace& face) {
        return mapCodes(face, hostArray(codes, count), vertical, [&](uint16_t element) {
            return language == YttNoLanguage ? char16_t(element) : unitOfCode(page, codeInMemoryOrder(page, element));
        });
    });
}

int32_t ytt_GetGlyfHWidth(const char* fontPath, uint32_t faceIndex, uint16_t* glyphs, int32_t count) {
    return withFace(fontPath, faceIndex, [&](const SfntFace& face) {
        return replaceByAdvances(face, face.advanceWidths(), hostArray(glyphs, count));
    });
}

// Works like ytt_GetGlyfHWidth, but on heights, and so fails for a face that has no advance
// heights.
int32_t ytt_GetGlyfVWidth(const char* fontPath, uint32_t faceIndex, uint16_t* glyphs, int32_t count) {
    return withFace(fontPath, faceIndex, [&](const SfntFace& face) {
        return replaceByAdvances(face, face.advanceHeights(), hostArray(glyphs, count));
    });
}

// Returns 0 rather than the units per em, since these widths are already scaled.
int32_t ytt_GetGlyphWidths1000(const char* fontPath, uint32_t faceIndex, uint16_t* glyphs, int32_t count) {
    return withFace(fontPath, faceIndex, [&](const SfntFace& face) {
        if (!hasWidths(face)) return YttFailure;
        for (uint16_t& glyph : hostArray(glyphs, count)) glyph = face.widthInThousandths(glyph);
        return 0;
    });
}

uint16_t* ytt_GetAllGlyphWidths(const char* fontPath, uint32_t faceIndex, int32_t* count) {
    uint16_t* result = nullptr;
    const int32_t glyphCount = withFace(fontPath, faceIndex, [&](const SfntFace& face) {
        if (!hasWidths(face) || face.glyphCount() == 0) return YttFailure;
        result = arrayForHost(allGlyphWidths(face));
        return int32_t(face.glyphCount());
    });
    // A failure leaves the result null and must not reach the host as a negative count.
    if (count) *count = std::max(glyphCount, 0);
    return result;
}

// Returns 1 even when the list is empty or the face cannot be opened; `*pairs` is then null and
// the count 0. A missing argument gives 0, and nothing is written.
int32_t ytt_GetCIDWidthRanges(const char* fontPath, uint32_t faceIndex, uint32_t language, YttWidthPair** pairs,
                              int32_t* pairCount, int32_t mode) {
    return valueOr<int32_t>(0, [&] {
        require(fontPath && pairs && pairCount);
        *pairs = nullptr;
        *pairCount = 0;
        const auto face = SfntFace::open(fontPath, faceIndex);
        const auto found = face ? narrowAndWideCodes(*face, language, mode != 0) : std::vector<YttWidthPair>();
        if (!found.empty()) *pairs = arrayForHost(found);
        *pairCount = int32_t(found.size());
        return 1;
    });
}

int32_t ytt_GlyphIdsToUnicode(const char* fontPath, uint32_t faceIndex, uint16_t* glyphs, int32_t count) {
    return withFace(fontPath, faceIndex, [&](const SfntFace& face) {
        // The array starts zeroed on the heap. The unchecked indexing below relies on it having an
        // entry for every 16-bit glyph ID.
        const auto codeOfGlyph = std::make_unique<std::array<uint16_t, codeCount16>>();
        if (invertCmap(face, *codeOfGlyph) == YttFailure) return YttFailure;
        for (uint16_t& glyph : hostArray(glyphs, count)) glyph = commonerTwin((*codeOfGlyph)[glyph], glyph);
        return 0;
    });
}

// `map` must have room for codeCount16 elements, as no length is passed. Unlike
// ytt_GlyphIdsToUnicode, this keeps 0xA0 and 0xAD as the cmap gives them.
int32_t ytt_BuildGlyphToCodeMap(const char* fontPath, uint32_t faceIndex, uint16_t* map) {
    return withFace(fontPath, faceIndex, [&](const SfntFace& face) {
        return map ? invertCmap(face, std::span<uint16_t, codeCount16>(map, codeCount16)) : YttFailure;
    });
}
