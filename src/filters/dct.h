// DCTDecode: JPEG in both directions.
#pragma once

#include <optional>
#include <string_view>

#include "filters/stage.h"

namespace nimbrel {

/// The size of an image as its header gives it, before any reduction.
struct JpegFrame {
    int32_t width = 0;
    int32_t height = 0;
    int32_t components = 0;
};

struct DctDecodeParams {
    /// The most rows to deliver; below 1 for all.
    int32_t rowLimit = 0;
    /// The height of an image whose header leaves it open.
    int32_t expectedRows = 0;
    /// Whether the data are YCbCr or YCCK. An APP14 marker in the data overrides it.
    std::optional<bool> colorTransform;
    /// Takes the source past the end marker after the last row.
    bool exactRead = false;
    /// In: reduce the image by 1, 2, 4 or 8. Any other value is replaced by 1.
    int32_t* scale = nullptr;
    /// Out: the size that the data turn out to have.
    JpegFrame* frame = nullptr;
};

/// Delivers rows of interleaved 8-bit samples; CMYK is never inverted. Data that end early are completed, and an
/// error ends the rows. Null when the header is refused.
StreamPtr QUFilterOpenDCTDecode(StreamPtr source, const DctDecodeParams& params = {});

inline constexpr int32_t defaultJpegQuality = 75;

struct JpegImageParams {
    int32_t width;
    int32_t height;
    /// 1 for grey, 3 for RGB, 4 for CMYK.
    int32_t components;
    int32_t quality = defaultJpegQuality;
    /// Colours normally have half the resolution of the brightness.
    bool fullColorResolution = false;
};

/// The quality for a name from VeryLow to VeryHigh, or for a percentage in decimal digits.
int32_t jpegQualityNamed(std::string_view name);

/// How coarsely a JPEG image has been quantised: the sum of its first table. 0 when it has none.
uint32_t quantisationOf(ByteView jpeg);

/// A baseline compressor that hands its output to a sink. Every failure throws an internal error.
class QUJpegEncoder {
public:
    QUJpegEncoder(const JpegImageParams& image, ByteSink sink);
    ~QUJpegEncoder();

    /// Compresses one row of width times components bytes.
    void writeLine(const uint8_t* row);

    /// Ends the data, which must have had all their rows, and hands out the rest.
    void finish();

private:
    struct Compressor;
    std::unique_ptr<Compressor> compressor_;
};

StreamPtr QUFilterOpenDCTEncode(StreamPtr source, const JpegImageParams& image);

}  // namespace nimbrel
