// JPXDecode: JPEG 2000 in both directions.
#pragma once

#include "support/files/stream.h"

namespace nimbrel {

struct JpxOptions {
    /// Delivers the first channel as packed bits.
    bool bilevel = false;
    /// Delivers samples of fewer than 8 bits as they are, for a palette, and not widened to bytes.
    bool indexed = false;
    /// With colour conversion, delivers the opacity behind the colours of each pixel.
    bool alpha = false;
    /// Applies the palette and converts to grey or RGB. Otherwise every component is a channel, as stored.
    bool convertColour = false;
    /// Delivers no more than so many colours; an opacity comes after them. 0 for all.
    int32_t mostColours = 0;
    /// How often the resolution may be halved; data with fewer levels are halved less often, and a palette's not at
    /// all.
    int halvings = 0;
};

/// A decoded image, read as a stream: rows of interleaved 8-bit colour samples, or of packed bits.
class QUJpxDecoder : public Stream {
public:
    virtual uint32_t width() const = 0;
    virtual uint32_t height() const = 0;

    /// The channels delivered, counting the opacity.
    virtual uint32_t numChannels() const = 0;

    /// Whether the samples are stored as 8 bits each.
    virtual bool storesBytes() const = 0;
};

/// Reads a JP2 or JPX file or a raw code-stream from `source`. Null when it cannot be decoded.
std::unique_ptr<QUJpxDecoder> QUJpxDecoderOpen(Stream& source, const JpxOptions& options = {});

/// Opens the samples at the depth that the image dictionary states; rows of depths below 8 are padded to whole
/// bytes. Null for undecodable data and for depths above 8 other than 16.
StreamPtr QUFilterOpenJPXDecode(StreamPtr source, int32_t bitsPerComponent, const JpxOptions& options = {});

/// The number of channels behind a JPXDecode stage; 0 for any other stream.
int32_t QUStmJpxGetNumChannels(Stream* stage);

/// Compresses 8-bit grey or RGB pixels into a raw code-stream of about `rate` bytes per input byte
/// (0: no limit). Empty on failure.
Bytes QUJpxEncode(int32_t width, int32_t height, bool grey, float rate, ByteView pixels);

/// Encodes the whole image at once. Throws when `colors` is neither 1 nor 3, or when encoding fails.
StreamPtr QUFilterOpenJPXEncode(StreamPtr source, int32_t columns, int32_t rows, int32_t colors, float rate);

}  // namespace nimbrel
