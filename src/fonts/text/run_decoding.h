// Turns the bytes of a run into one entry for each glyph, placed in em from the run's origin.
#pragma once

#include "fonts/engine/glyph_lookup.h"
#include "fonts/text/text_show.h"

namespace nimbrel {

struct DecodedRun {
    CodeKind kind;
    std::vector<ShownGlyph> glyphs;
};

DecodedRun decodeSimpleRun(const QDTextRun& run, const QDRenderFont& renderFont);

/// A font that is drawn from its own glyphs gives glyph numbers; one that is drawn with another face, Unicode values.
DecodedRun QDTextDecodeCIDRun(const QDTextRun& run, const QDRenderFont& renderFont);

}  // namespace nimbrel
