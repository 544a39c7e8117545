// The Windows-platform names of a font file.
#pragma once

#include <optional>
#include <string>

#include "fonts/font_table.h"

namespace nimbrel {

struct FaceNames {
    uint32_t language;    ///< The first CJK language that it has names in; else English.
    bool symbol = false;  ///< The names are labelled as those of a symbol font.
    std::u16string nativeFull, englishFull, englishFamily, postScript;
};

/// nullopt when the table is damaged, or lacks a full name or a family name that can be used.
std::optional<FaceNames> readFaceNames(FontTable name);

}  // namespace nimbrel
