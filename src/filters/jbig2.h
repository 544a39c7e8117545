// JBIG2Decode (ITU-T T.88), in the embedded organisation that PDF uses.
#pragma once

#include <optional>

#include "support/files/stream.h"

namespace nimbrel {

struct Jbig2Page {
    uint32_t width;
    uint32_t height;
    /// Rows padded to whole bytes; a 0 bit is black.
    Bytes pixels;
    /// False when the decoder has left something out, which may be all.
    bool isWhole;
};

/// Decodes a page, as far as its data are sound. `globals` may be null. Nothing when the data hold no page. Fails for
/// data that ask for too much.
std::optional<Jbig2Page> decodeJbig2Page(Stream& data, Stream* globals);

/// Encodes `height` rows without loss, and before it returns. Null when a size is not positive or more than the decoder
/// takes, the source ends early or the encoder fails.
StreamPtr QUFilterOpenJBIG2Encode(Stream& source, int32_t width, int32_t height, bool blackIs1);

}  // namespace nimbrel
