// The tables of a TrueType font that have something for each glyph, without the glyphs that nobody asked for.
#pragma once

#include <span>

#include "fonts/system/sfnt_face.h"

namespace nimbrel {

struct OutlineTables {
    Bytes glyf, loca, hmtx;
};

/// Keeps the glyphs that the face has, and all that they are composed of. The others become empty, so that glyph
/// numbers stay. Each outline starts on a multiple of `alignment` where loca has room for that.
/// Fails with error::CannotSubsetFont for damaged tables.
OutlineTables subsetOutlines(const SfntFace& face, std::span<const uint16_t> glyphs, size_t alignment);

}  // namespace nimbrel
