// What text shows in when the resources lack its font.
#pragma once

#include "objects/access.h"
#include "objects/document.h"

namespace nimbrel {

/// A new font dictionary of the document, which counts as unchanged.
inline QabObj makeStandInFont(QabDoc doc) {
    const KeepDirtyState unchanged(doc);
    return makeDict(doc, {{atom::Type, makeName(atom::Font)},
                          {atom::Subtype, makeName(atom::Type1)},
                          {atom::BaseFont, makeName(atom::Helvetica)},
                          {atom::Encoding, makeName(atom::MacRomanEncoding)}});
}

}  // namespace nimbrel
