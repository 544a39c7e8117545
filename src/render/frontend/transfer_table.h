#pragma once

#include <nimbrel/types.h>

#include <optional>

#include "colour/colour_value.h"

namespace nimbrel {

using TransferTable = TransferTables::value_type;

/// Samples a function of one input and one output at every byte value. None for an object that is no usable
/// function, such as the name Identity.
std::optional<TransferTable> YRipTransferTableBuild(QabObj function);

}  // namespace nimbrel
