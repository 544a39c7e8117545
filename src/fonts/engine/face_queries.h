// What embedding and printing want to know of a face.
#pragma once

#include <vector>

#include "fonts/engine/face.h"

namespace nimbrel {

struct FamilyStyle {
    std::u16string family, style;
};

/// The first family name in English or in the language of the code page, and the style in the same language.
std::optional<FamilyStyle> QDFontFaceGetFamilyStyle(const QDFontFaceRec& face, uint32_t codePage);

/// For each glyph, whether the face has outline data for it.
std::vector<bool> QDFontFaceMarkDrawnGlyphs(QDFontFaceRec& face);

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
