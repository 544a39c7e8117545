// ASCII85Decode and ASCIIHexDecode (ISO 32000-1, 7.4.2 and 7.4.3) in both directions. The decoders
// skip foreign characters.
#pragma once

#include "support/files/stream.h"

namespace nimbrel {

StreamPtr QUFilterOpenASCII85Decode(StreamPtr source);
StreamPtr QUFilterOpenASCII85Encode(StreamPtr source);
/// For data within the text of a PostScript program, where no line may begin like a structuring comment.
StreamPtr openAscii85ForPostScript(StreamPtr source);

/// Closing the stage takes a borrowed source past the end marker.
StreamPtr QUFilterOpenASCIIHexDecode(StreamPtr source);
StreamPtr QUFilterOpenASCIIHexEncode(StreamPtr source);

}  // namespace nimbrel
