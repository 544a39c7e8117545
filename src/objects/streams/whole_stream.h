#pragma once

#include <nimbrel/types.h>

#include <optional>

#include "support/bytes.h"

namespace nimbrel {

/// All decoded bytes of a stream object; nullopt if it is none or cannot be read. Fails with error::TooComplex if there
/// are more than `bound`.
std::optional<Bytes> readWholeStream(QabObj stream, size_t bound);

}  // namespace nimbrel
