// A CFF font program without the charstrings that nobody asked for.
#pragma once

#include <span>

#include "support/bytes.h"

namespace nimbrel {

// All fail with error::CannotSubsetFont for a damaged program.

/// Whether its glyphs have CIDs rather than names.
bool isCidKeyedCff(ByteView program);

/// Keeps glyph 0, the given glyphs and what accented ones are composed of; without `glyphs`, the whole program.
/// In a program with glyph names all others become empty. A CID-keyed one is left with the kept glyphs alone: each has
/// as its CID the glyph number that it had, or else one of `cids`, which go with `glyphs` one to one.
Bytes QDCffSubset(ByteView program, std::span<const uint16_t> glyphs, std::span<const uint32_t> cids);

/// The whole program, in which glyph 0 draws nothing.
Bytes cffWithoutMissingGlyph(ByteView program);

struct NamedGlyph {
    std::string_view name;
    uint16_t glyph, advance;
};

/// A subset of a CID-keyed program, with names by which a simple font finds the glyphs. The names must differ. Any
/// other name draws nothing.
Bytes nameCffGlyphs(ByteView program, std::span<const NamedGlyph> glyphs);

}  // namespace nimbrel
