#pragma once

#include <span>

#include "fonts/encodings.h"
#include "fonts/system/font_entry.h"
#include "objects/access.h"

namespace nimbrel {

/// The Differences array of an encoding dictionary. Codes whose glyph is 0 are left out.
QabObj makeDifferences(QabDoc doc, const CodeNames& glyphs);

/// The glyphs of the 256 codes of a simple font, for the names that its encoding gives them and the characters that
/// they stand for. A name that a PostScript program has means the glyph of that name. But where `chosen` has none, a
/// symbol font shows what it has at the code itself.
std::array<uint16_t, 256> glyphsOfCodes(const YTFSysFontEntry& font, const CodeNames& names, const CodeNames& chosen,
                                        std::span<const char16_t, 256> characters);

/// What a font's PostScript program calls the glyphs of the 256 codes, where that is not in `names`; 0 elsewhere. A
/// symbol font has its symbols at the codes of letters. Other programs are not read by names.
CodeNames differencesInProgram(const YTFSysFontEntry& font, std::span<const uint16_t, 256> glyphs,
                               const CodeNames& names);

}  // namespace nimbrel
