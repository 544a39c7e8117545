// ASCII85Decode and ASCIIHexDecode (ISO 32000-1, 7.4.2 and 7.4.3) in both directions. The decoders skip foreign
// characters, and closing one reads no further, not even to the end marker. With `exactRead` they decode nothing before
// it is asked for, in case the end marker is missing.
#pragma once

#include "support/files/stream.h"

namespace nimbrel {

StreamPtr QUFilterOpenASCII85Decode(StreamPtr source, bool exactRead = false);
StreamPtr QUFilterOpenASCII85Encode(StreamPtr source);
/// For data within the text of a PostScript program, where no line may begin like a structuring comment.
StreamPtr openAscii85ForPostScript(StreamPtr source);

StreamPtr QUFilterOpenASCIIHexDecode(StreamPtr source, bool exactRead = false);
StreamPtr QUFilterOpenASCIIHexEncode(StreamPtr source);

}  // namespace nimbrel
