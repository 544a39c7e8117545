// The colour tables of Indexed colour spaces.
#pragma once

#include <nimbrel/types.h>

#include <memory>

#include "support/bytes.h"

namespace nimbrel {

/// hival + 1 colours of the base space, or of device RGB when the base is CalRGB or Lab. What the file leaves out is
/// 0xFF.
using QDIndexedLookup = Bytes;

/// Element 2 of an Indexed colour space, held to 0 to 255.
int32_t hivalOf(QabObj indexedSpace);

/// The table of [/Indexed base hival lookup]; null when the lookup is neither a string nor a stream. Tables live in the
/// resource cache when the space or its lookup is an indirect object.
std::shared_ptr<const QDIndexedLookup> QDColorSpaceCacheAcquireIndexed(QabObj indexedSpace);

}  // namespace nimbrel
