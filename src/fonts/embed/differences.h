#pragma once

#include "fonts/encodings.h"
#include "objects/access.h"

namespace nimbrel {

/// The Differences array of an encoding dictionary. Codes whose glyph is 0 are left out.
QabObj makeDifferences(QabDoc doc, const CodeNames& glyphs);

}  // namespace nimbrel
