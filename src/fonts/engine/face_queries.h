// What embedding wants to know of a font program.
#pragma once

#include <vector>

#include "fonts/engine/face.h"

namespace nimbrel {

/// In 1/1000 em.
struct ProgramWidths {
    struct Pair {
        uint16_t glyph, width;
    };
    static constexpr uint16_t defaultWidth = 1000;

    std::vector<Pair> pairs;  ///< For the glyphs that have another width than the default.
    FT_BBox box{};
};

/// nullopt for a program that cannot be opened.
std::optional<ProgramWidths> QDFontProgramGetWidths(ByteView program);

}  // namespace nimbrel
