// Reading inline images (ISO 32000-1, 8.9.7).
#pragma once

#include <nimbrel/types.h>

#include <optional>

#include "content/interpreter/content_reader.h"
#include "objects/marks.h"
#include "support/files/stream.h"

namespace nimbrel {

/// The size and the encoding of an inline image's samples.
struct InlineImageLayout {
    /// Fails for a colour space that cannot be counted and for an absurd size.
    InlineImageLayout(QabObj dict, QabObj resources);

    bool isFiltered() const;

    int32_t width;
    int32_t height;
    bool imageMask;
    int32_t bitsPerComponent;
    size_t dataSize;
    QabObj filter;
    QabObj parms;
};

struct InlineImage {
    TemporaryObj dict;
    InlineImageLayout layout;
    /// The decoded samples. There are fewer than `layout.dataSize` when they end early.
    Bytes data;
    /// What the filters have read, for as long as the reader stays in this stream; empty without filters.
    ByteView encoded;
};

/// Reads the image that follows BI, up to and including EI. `resources` supplies named colour spaces. An image whose
/// samples cannot be counted, as where they lack its space, is passed over, and gives nothing.
std::optional<InlineImage> readInlineImage(ContentReader& content, QabDoc doc, QabObj resources);

/// Goes on behind the next "EI" that white space or the end of the stream follows.
void skipToEndOfImage(ContentReader& content);

}  // namespace nimbrel
