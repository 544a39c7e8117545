// Turns stream objects and Filter lists into readable streams.
#pragma once

#include <nimbrel/types.h>
#include "support/files/stream.h"

namespace nimbrel {

/// Whether a stream's F entry sends the reader to the file that it names.
enum class ExternalData { Honour, Ignore };

/// Finds the path on the default file system that a file specification names, seen from the file `base`; null if it
/// names none. Throws if it names a file elsewhere.
using ExternalPathResolver = QUPathName (*)(QabObj fileSpec, QUPathName base);

/// Supplied by the layer that knows file specifications. Without it no external data are found. Returns the former one.
ExternalPathResolver setExternalPathResolver(ExternalPathResolver resolver);

/// Opens the bytes of a stream object as they are stored.
StreamPtr QUStmOpenStreamRaw(QabObj stream, ExternalData external);

/// Opens the stored bytes, decrypted but not decoded. Null for the null object.
StreamPtr QUStmOpenStreamRawDecrypt(QabObj stream, ExternalData external);

struct JpegFrame;

struct DecodeOptions {
    /// Applies only a leading Crypt filter.
    bool decryptOnly = false;
    /// Leaves the last filter to the caller.
    bool exceptLast = false;
    /// The source goes on after the encoded data (an inline image), so no stage may decode ahead.
    bool exactRead = false;
    /// In: by how much a JPEG image may be reduced (1, 2, 4 or 8). Out: by how much it is.
    int32_t* scale = nullptr;
    /// Fails for the codecs of images, which can make gigabytes of a few bytes.
    bool refuseImages = false;
    /// Fails for JBIG2 data that the decoder cannot read, where it otherwise gives a blank picture.
    bool refuseBlanks = false;
    /// Out, when the last filter is DCTDecode: the size of its image. The rows are then not limited to Height.
    JpegFrame* jpegFrame = nullptr;
};

/// Opens the decoded bytes of a stream object, mending a wrong Length where it can.
StreamPtr QUStmOpenStreamDecoded(QabObj stream, ExternalData external, const DecodeOptions& options = {});

/// Whether an image's data are JPEG 2000, which overrules the dictionary.
bool isJpx(QabObj image);

/// Opens such data without decoding them, but rid of any other filters.
StreamPtr openJpxData(QabObj image);

/// Opens the decoded bytes of a stream that is read for what it says, and so is no image.
StreamPtr openText(QabObj stream, ExternalData external);

/// Stacks the decoders of `filter` (a name or an array) on `source`. `stream` is the stream object that
/// the data belong to, or the null object. Returns `source` when no stage applies and null when one
/// cannot be opened; throws for a bad filter list.
StreamPtr QUStmBuildDecodeChain(QabObj stream, StreamPtr source, QabObj filter, QabObj parms,
                                const DecodeOptions& options = {});

/// A byte limit that lets the encoder read its source to the end.
constexpr uint32_t NoByteLimit = UINT32_MAX;

/// Stacks the encoders of `filter` on `source`, last name first. A Flate stage that comes first reads at
/// most `byteLimit` bytes, and takes an integer parameter as its level. Returns `source` when no stage
/// applies and null when one cannot be opened; throws for a filter without an encoder.
StreamPtr QUStmBuildEncodeChain(StreamPtr source, QabObj filter, QabObj parms, uint32_t byteLimit = NoByteLimit);

}  // namespace nimbrel
