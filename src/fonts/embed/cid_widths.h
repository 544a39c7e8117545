// The W array of a CID font (ISO 32000-1, 9.7.4.3).
#pragma once

#include <vector>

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

}  // namespace nimbrel
