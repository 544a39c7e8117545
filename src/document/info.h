// The document information dictionary.
#pragma once

#include <nimbrel/types.h>

namespace nimbrel {

/// The trailer's Info dictionary, which is made when there is none.
QabObj obtainInfoDict(QDDoc doc);

}  // namespace nimbrel
