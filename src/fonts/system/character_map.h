// The cmap table of a font file: from characters to glyphs, and back.
#pragma once

#include <span>

#include "fonts/system/sfnt_face.h"
#include "fonts/vertical_forms.h"

namespace nimbrel {

/// The formats of subtables that are read, by their numbers in the OpenType standard.
enum class CmapFormat : uint16_t { ByteArray = 0, HighByte = 2, Segments = 4, TrimmedArray = 6, Groups = 12 };

struct CmapSubtable {
    uint16_t platform, encoding;
    FontTable data;

    CmapFormat format() const { return CmapFormat(data.u16(0)); }
    /// 0 for a code that is not mapped, and for an unknown format.
    uint16_t lookUp(uint16_t code) const;
    bool hasKnownFormat() const;
    /// A UTF-16 unit as a code of this subtable; nullopt when the subtable's code page lacks it.
    std::optional<uint16_t> codeOf(char16_t unit) const;
    /// How many codes the ranges of format 4 or 12 span; nullopt for any other format.
    std::optional<uint64_t> spannedCodes() const;
    /// Stores the codes of format 4 or 12 under their glyphs, the later over the earlier.
    void invert(std::span<uint16_t, codeCount16> codeOfGlyph) const;
};

std::vector<CmapSubtable> subtablesOf(FontTable cmap);

/// The first Windows subtable of format 2, 4 or 12, else the first Macintosh one.
std::optional<CmapSubtable> subtableForMapping(FontTable cmap);

/// The part of a mort table that holds the pairs, taking its first subtable for a lookup of single glyphs.
FontTable mortLookupOf(FontTable mort);
/// The bytes that such a part takes by its own count of pairs.
size_t mortLookupSize(FontTable lookup);
GlyphPairs pairsOfMortLookup(FontTable lookup);
inline GlyphPairs mortPairsOf(FontTable mort) { return pairsOfMortLookup(mortLookupOf(mort)); }

/// Those beyond 16 bits, with their glyphs, in ascending order. Fonts keep them in a subtable of its own.
std::vector<std::pair<char32_t, uint16_t>> supplementaryCharacters(const SfntFace& face);

/// Maps UTF-16 units to the glyphs of a face, which must outlive it.
class CharacterMap {
public:
    static std::optional<CharacterMap> of(const SfntFace& face);

    uint16_t encodingId() const { return subtable_.encoding; }
    /// A unit below 256 is also tried where symbol fonts keep it.
    uint16_t glyphOf(char16_t unit) const;

private:
    explicit CharacterMap(CmapSubtable subtable) : subtable_(subtable) {}
    uint16_t lookUp(char16_t unit) const;

    CmapSubtable subtable_;
};

}  // namespace nimbrel
