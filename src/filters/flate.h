// FlateDecode (RFC 1950 and 1951) in both directions.
#pragma once

#include "filters/stage.h"

namespace nimbrel {

constexpr int32_t bestFlateLevel = 9;

/// Corrupt or cut data deliver what precedes the fault, and then end without an error.
StreamPtr QUFilterOpenFlateDecode(StreamPtr source);

/// Only the last decimal digit of `level` counts.
StreamPtr QUFilterOpenFlateEncode(StreamPtr source, int32_t level = bestFlateLevel);

/// A compressor that hands its output to a sink.
class QUFlateEncoder {
public:
    explicit QUFlateEncoder(ByteSink sink, int32_t level = bestFlateLevel);
    ~QUFlateEncoder();

    void write(ByteView bytes);

    /// Ends the data and hands out the rest.
    void close();

private:
    struct Deflater;

    void deflateInput(int flush);

    ByteSink sink_;
    std::unique_ptr<Deflater> zlib_;
};

}  // namespace nimbrel
