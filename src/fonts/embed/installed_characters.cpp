/*
 * Reads which characters an installed font maps, with their glyphs and widths, and answers
 * lookups, selections and text measurements from the result. The list is built once for an entry
 * and kept in it, and the width and selection functions get it through charactersOf. Lookups are
 * binary searches, so they depend on the two sort orders that readCharacters sets up: the list by
 * unit, and an index into it by glyph. Simple fonts bypass both and use a table of 256 widths by
 * WinAnsi byte.
 */
#include "fonts/embed/installed_characters.h"

#include "fonts/cmap/collections.h"
#include "fonts/embed/short_names.h"
#include "fonts/glyph_names.h"
#include "fonts/system/character_map.h"
#include "fonts/system/font_search.h"
#include "fonts/system/installed_fonts.h"
#include "platform/code_page_conversion.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

/// Fonts show radicals with the glyphs of ordinary characters, which are what a text nearly always means.
bool isRadical(char32_t unit) { return unit >= 0x2E80 && unit <= 0x2FDF; }

// A file that does not open, or has no usable map, gives empty lists and WinAnsi widths of 0.
SysFontCharacters readCharacters(const YTFSysFontEntry& entry) {
    constexpr size_t firstPrintable = 32;
    SysFontCharacters characters;
    const auto face = SfntFace::open(entry.path, entry.faceIndex);
    const auto map = face ? CharacterMap::of(*face) : std::nullopt;
    if (!map) return characters;

    // Glyph 0 means that the font lacks the unit, so it is left out. Going upwards keeps the list
    // sorted for find.
    for (uint32_t unit = 0; unit < codeCount16; ++unit)
        if (const uint16_t glyph = map->glyphOf(char16_t(unit)))
            characters.all.push_back({unit, glyph, face->widthInThousandths(glyph)});
    // These lie beyond 16 bits, so they belong behind the loop's units; find also needs them in
    // ascending order among themselves.
    for (const auto& [character, glyph] : supplementaryCharacters(*face))
        characters.all.push_back({character, glyph, face->widthInThousandths(glyph)});
    for (size_t i = 0; i < characters.all.size(); ++i) characters.byGlyph.push_back(uint32_t(i));
    // The stable sort keeps units ascending among equal keys. If U+2F00 and U+4E00 share glyph 7,
    // their keys are (7, true) and (7, false), so U+4E00 comes first although its unit is higher.
    std::ranges::stable_sort(characters.byGlyph, {}, [&](uint32_t i) {
        return std::pair(characters.all[i].glyph, isRadical(characters.all[i].unit));
    });

    auto& widths = characters.widthsByWinAnsi;
    for (size_t code = 0; code < widths.size(); ++code)
        widths[code] = face->widthInThousandths(map->glyphOf(winAnsiToUnicode(uint8_t(code))));
    // Codes 1 to 31 take the width of code 0, whatever the map gave them.
    std::fill_n(widths.begin() + 1, firstPrintable - 1, widths[0]);
    return characters;
}

}  // namespace

const SysFontCharacter* SysFontCharacters::find(char32_t unit) const {
    const auto found = std::ranges::lower_bound(all, unit, {}, &SysFontCharacter::unit);
    return found != all.end() && found->unit == unit ? &*found : nullptr;
}

const SysFontCharacter* SysFontCharacters::findGlyph(uint16_t glyph) const {
    // The first entry of a run with this glyph is the preferred character, thanks to the second
    // sort key in readCharacters.
    const auto found = std::ranges::lower_bound(byGlyph, glyph, {}, [&](uint32_t i) { return all[i].glyph; });
    return found != byGlyph.end() && all[*found].glyph == glyph ? &all[*found] : nullptr;
}

const SysFontCharacters& charactersOf(const YTFSysFontEntry& entry) {
    const LockedSysFonts fonts;
    // An empty result is stored too, so an unreadable file is not tried again on later calls.
    // Nothing here replaces a stored list, which keeps the returned reference usable after the
    // return.
    if (!entry.characters) entry.characters = std::make_shared<SysFontCharacters>(readCharacters(entry));
    return *entry.characters;
}

std::vector<SysFontCharacter> selectCharacters(const YTFSysFontEntry& entry, const WantedCharacters& wanted) {
    const SysFontCharacters& characters = charactersOf(entry);
    const auto face = wanted.areGlyphs ? SfntFace::open(entry.path, entry.faceIndex) : nullptr;
    std::vector<SysFontCharacter> selected;
    std::bitset<codeCount16> seen;
    std::vector<uint16_t> codes(wanted.codes.begin(), wanted.codes.end());
    // Only the first character of a glyph is selected below, so radicals go last and lose to an
    // ordinary character with the same glyph. Glyph numbers keep their order, since a number in
    // that range is no radical.
    if (!wanted.areGlyphs) std::ranges::stable_partition(codes, [](uint16_t unit) { return !isRadical(unit); });
    for (const uint16_t code : codes) {
        const SysFontCharacter* found = wanted.areGlyphs ? characters.findGlyph(code) : characters.find(code);
        // A ligature or a variant has no character of its own.
        const auto character = found  ? std::optional(*found)
                               : face ? std::optional(SysFontCharacter{0, code, face->widthInThousandths(code)})
                                      : std::nullopt;
        // Skips codes that the font lacks and glyphs already taken.
        if (!character || seen[character->glyph]) continue;
        seen.set(character->glyph);
        selected.push_back(*character);
    }
    return selected;
}

SysFontCode QDSysFontGetCodeWidth(const YTFSysFontEntry& entry, char32_t character, QUAtom subtype) {
    constexpr uint16_t widthOfUnknown = 500;  // given
    const SysFontCharacters& characters = charactersOf(entry);
    if (subtype == atom::TrueType) {
        const auto code =
            character < codeCount16 ? encodeCharacter(codePage::Western, char16_t(character)) : std::nullopt;
        // A character outside the Western code page gets width 500 and code 0; other subtypes fall
        // back to 1000 instead.
        return code ? SysFontCode{characters.widthsByWinAnsi[*code], *code} : SysFontCode{widthOfUnknown, 0};
    }
    const SysFontCharacter* found = characters.find(character);
    return found ? SysFontCode{found->width, found->glyph} : SysFontCode{SysFontCharacters::defaultWidth, 0};
}

std::vector<uint16_t> QDSysFontWidthFromUCodeStrCore(const YTFSysFontEntry& entry, std::u16string_view text) {
    constexpr char16_t lastPlain = 128;
    // A single unit above the limit makes the whole text use glyph widths, not just that unit.
    const bool plain = std::ranges::all_of(text, [](char16_t unit) { return unit <= lastPlain; });
    // Starts as zeros, and the second unit of a pair stays 0: "A", a pair and "B" give four
    // widths, the third being 0.
    std::vector<uint16_t> widths(text.size());
    for (size_t i = 0; i < text.size();) {
        const char32_t character = firstCharacter(text.substr(i));
        widths[i] = QDSysFontGetCodeWidth(entry, character, plain ? atom::TrueType : atom::Type0).width;
        i += unitCountOf(character);
    }
    return widths;
}

SysFontPtr findByNameOrStandardName(std::string_view name) {
    if (const SysFontPtr entry = YTFFindSysFontByName(name, nullptr)) return entry;
    // Reached only when no installed font has the name itself; Helvetica-Bold is then looked up as
    // "Arial,Bold".
    const auto names = QDFontStdToShortName(atomOf(name), /*withSymbolic=*/true);
    return names ? YTFFindSysFontByName(atomName(names->installedFont), nullptr) : nullptr;
}

}  // namespace nimbrel
