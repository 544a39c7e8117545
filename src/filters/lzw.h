// LZWDecode (ISO 32000-1, 7.4.4) in both directions.
#pragma once

#include "support/files/stream.h"

namespace nimbrel {

/// With `exactRead` no code is decoded before it is asked for, in case the end marker is missing.
StreamPtr QUFilterOpenLZWDecode(StreamPtr source, bool earlyChange = true, bool exactRead = false);

/// The output is for EarlyChange 1.
StreamPtr QUFilterOpenLZWEncode(StreamPtr source);

}  // namespace nimbrel
