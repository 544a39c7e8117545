// Reads the CMap programs of documents token by token, without running them.
#pragma once

#include <optional>
#include <string>

#include "fonts/cmap/cmap.h"
#include "objects/read/content_lexer.h"

namespace nimbrel {

/// The code that a string token of one to four bytes spells.
std::optional<CharCode> codeOfToken(const ContentToken& token);

/// Reads the pairs that follow begincodespacerange, and the token that ends them.
void readCodespaceRanges(ContentLexer& lexer, std::vector<CodespaceRange>& ranges);

struct ParsedCMap {
    std::string name;
    std::shared_ptr<QDCMapRec> cmap;  ///< Complete but for its name and what depends on the base.
};

/// Fails for a stream that cannot be read to its end.
ParsedCMap parseEncodingCMap(QabObj stream);

}  // namespace nimbrel
