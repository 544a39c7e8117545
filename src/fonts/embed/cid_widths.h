// The W array of a CID font (ISO 32000-1, 9.7.4.3).
#pragma once

#include <vector>

#include "fonts/cmap/cmap.h"
#include "fonts/embed/installed_characters.h"
#include "objects/access.h"

namespace nimbrel {

struct CIDWidth {
    uint16_t cid;
    int16_t width;
};

/// Writes widths in the order of their CIDs, each of which comes once. The null object when there are none.
QabObj QDFontEncodeWArray(QabDoc doc, std::span<const CIDWidth> widths);

/// The same for widths in any order; the first of a CID counts.
QabObj QDEFontBuildCIDWidthsArray(QabDoc doc, std::vector<CIDWidth> widths);

/// The widths of an installed font's characters that differ from the default, by the CIDs that the CMap gives them.
/// Without one, these are the glyphs. Where characters share a CID, the widest needs the room.
QabObj QDFontBuildWArrayFromPairs(QabDoc doc, std::span<const SysFontCharacter> characters, const QDCMapRec* cmap);

}  // namespace nimbrel
