// RunLengthDecode (ISO 32000-1, 7.4.5) in both directions.
#pragma once

#include "support/files/stream.h"

namespace nimbrel {

/// With `exactRead` no record is decoded before it is asked for, in case the end marker is missing.
StreamPtr QUFilterOpenRunLengthDecode(StreamPtr source, bool exactRead = false);

StreamPtr QUFilterOpenRunLengthEncode(StreamPtr source);

}  // namespace nimbrel
