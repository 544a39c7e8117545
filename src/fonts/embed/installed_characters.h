// The characters that an installed font has, with their glyphs and widths in thousandths.
#pragma once

#include <array>
#include <span>
#include <vector>

#include "fonts/system/font_entry.h"

namespace nimbrel {

struct SysFontCharacter {
    char32_t unit;  ///< Or a character beyond 16 bits; 0 for a glyph that no character maps to.
    uint16_t glyph, width;
};

struct SysFontCharacters {
    static constexpr uint16_t defaultWidth = 1000;

    std::vector<SysFontCharacter> all;            ///< In the order of the units.
    std::vector<uint32_t> byGlyph;                ///< Indices into `all`.
    std::array<uint16_t, 256> widthsByWinAnsi{};  ///< Of the codes of a simple font.

    const SysFontCharacter* find(char32_t unit) const;
    /// The first character of a glyph that is no radical, if there is one.
    const SysFontCharacter* findGlyph(uint16_t glyph) const;
};

/// Read from the font file on first use, and valid as long as the entry. Empty when the file cannot be read.
const SysFontCharacters& charactersOf(const YTFSysFontEntry& entry);

/// The characters that a new font has to show.
struct WantedCharacters {
    std::span<const uint16_t> codes;
    bool areGlyphs = false;  ///< The codes are glyph numbers rather than UTF-16 units.
};

/// Those that the font has, once for each glyph.
std::vector<SysFontCharacter> selectCharacters(const YTFSysFontEntry& entry, const WantedCharacters& wanted);

struct SysFontCode {
    uint16_t width;
    uint16_t code;  ///< In a TrueType font the WinAnsi byte, and else the glyph number; 0 when the font has none.
};

/// How a font of that subtype shows a character.
SysFontCode QDSysFontGetCodeWidth(const YTFSysFontEntry& entry, char32_t character, QUAtom subtype);

/// The widths of the units of a text: a surrogate pair has its own at the first. Plain ASCII is measured as a simple
/// font shows it.
std::vector<uint16_t> QDSysFontWidthFromUCodeStrCore(const YTFSysFontEntry& entry, std::u16string_view text);

/// Finds a font by its name or by the name of the standard font that it stands for.
SysFontPtr findByNameOrStandardName(std::string_view name);

}  // namespace nimbrel
