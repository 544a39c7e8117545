// The Windows-platform names of a font file.
#pragma once

#include <optional>
#include <string>

#include "fonts/font_table.h"

namespace nimbrel {

/// The layout of a name table: a header, the records, and then the storage of their texts.
namespace nameTable {
inline constexpr size_t headerSize = 6, recordSize = 12, mostRecords = 256;
// Offsets in the header.
inline constexpr size_t recordCount = 2, storageOffset = 4;
// Offsets in a record.
inline constexpr size_t platformId = 0, encodingId = 2, languageId = 4, nameId = 6, textLength = 8, textOffset = 10;
}  // namespace nameTable

struct FaceNames {
    uint32_t language;    ///< The first CJK language that it has names in; else English.
    bool symbol = false;  ///< The names are labelled as those of a symbol font.
    std::u16string nativeFull, englishFull, englishFamily, postScript;
};

/// nullopt when the table is damaged, or lacks a full name or a family name that can be used.
std::optional<FaceNames> readFaceNames(FontTable name);

}  // namespace nimbrel
