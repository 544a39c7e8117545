#pragma once

#include <nimbrel/types.h>

namespace nimbrel {

/// Gives a Type 3 font that has no resources those that its glyphs use of a page. The document does not count as
/// changed by that.
void QDEParserType3Resources(QabObj font, QabObj pageResources);

}  // namespace nimbrel
