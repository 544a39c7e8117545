// Writes the ToUnicode CMap of a font (ISO 32000-1, 9.10.3).
#pragma once

#include <string>
#include <vector>

#include "objects/access.h"

namespace nimbrel {

struct CodeText {
    uint16_t code;
    std::u16string text;
};

enum class CodeLength { OneByte = 1, TwoBytes = 2 };

/// One entry for each code that has a text, in the given order.
QabObj QDFontBuildToUnicodeCMap(QabDoc doc, std::span<const CodeText> codes, CodeLength length = CodeLength::TwoBytes);

/// The same with ranges for codes and characters that count up together.
QabObj QDEFontBuildToUnicodeStream(QabDoc doc, std::span<const CodeText> codes,
                                   CodeLength length = CodeLength::TwoBytes);

/// For codes that are UTF-16. Without it, readers go by the CIDs, which characters may share.
QabObj makeIdentityToUnicode(QabDoc doc);

}  // namespace nimbrel
