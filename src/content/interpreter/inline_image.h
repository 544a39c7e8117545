// The steps of reading an inline image (ISO 32000-1, 8.9.7), once its dictionary has been parsed.
#pragma once

#include <nimbrel/types.h>

#include "support/bytes.h"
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

/// Reads and decodes the samples that follow ID. There are fewer than `dataSize` when the data ends early.
Bytes readInlineImageData(Stream& content, const InlineImageLayout& layout);

/// Takes what is left of the image up to and including EI, and fails when that is missing.
void readInlineImageEnd(Stream& content, const InlineImageLayout& layout);

/// Takes the bytes up to and including the next "EI" that white space or the end follows; false when there is none.
bool skipToEndOfImage(Stream& content);

}  // namespace nimbrel
