// LZWDecode (ISO 32000-1, 7.4.4) in both directions.
#pragma once

#include "support/files/stream.h"

namespace nimbrel {

StreamPtr QUFilterOpenLZWDecode(StreamPtr source, bool earlyChange = true);

/// The output is for EarlyChange 1.
StreamPtr QUFilterOpenLZWEncode(StreamPtr source);

}  // namespace nimbrel
