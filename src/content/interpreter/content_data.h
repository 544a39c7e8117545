// Decoding a content stream into memory, where the lexer is fastest.
#pragma once

#include <nimbrel/types.h>

#include "support/bytes.h"

namespace nimbrel {

/// The bytes of a content stream, as far as they can be decoded.
struct DecodedContent {
    Bytes bytes;
    /// What stopped the decoding, or 0.
    QUErrorCode error = 0;
};

/// Only an image may use the codecs of images.
DecodedContent decodeContent(QabObj stream, bool isImage = false);

}  // namespace nimbrel
