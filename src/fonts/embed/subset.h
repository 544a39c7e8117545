// Font programs for embedding, cut down to the glyphs that a document shows.
#pragma once

#include <map>
#include <span>

#include "fonts/system/sfnt_face.h"

namespace nimbrel {

struct SubsetFont {
    Bytes program;
    bool isCff;  ///< A bare CFF program rather than a TrueType file.
};

/// Whether the face has CFF outlines without glyph names. Such a program by itself draws nothing in a simple font.
bool isCidKeyed(const SfntFace& face);

// All fail with error::CannotSubsetFont when the face is damaged, and pass over glyph numbers that it lacks.

/// For a CIDFont whose CIDs are the glyph numbers. A CID-keyed program may give each glyph one of `cids` instead.
SubsetFont subsetForCIDFont(const SfntFace& face, std::span<const uint16_t> glyphs,
                            std::span<const uint32_t> cids = {});

/// For a simple font: a TrueType file keeps all glyph numbers, and the characters of its glyphs.
SubsetFont subsetForSimpleFont(const SfntFace& face, std::span<const uint16_t> glyphs);

/// The same with the names and characters of the whole font, as other programs may want them. No `glyphs` keeps all.
SubsetFont fileForSimpleFont(const SfntFace& face, std::span<const uint16_t> glyphs);

/// The whole font, but for the box that stands for a missing glyph.
SubsetFont wholeForSimpleFont(const SfntFace& face);

/// A subset of a face without glyph names: it gets these.
SubsetFont subsetWithNames(const SfntFace& face, const std::map<std::string_view, uint16_t>& glyphs);

}  // namespace nimbrel
