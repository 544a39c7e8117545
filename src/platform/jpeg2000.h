// JPEG 2000, through OpenJPEG.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <vector>

namespace nimbrel::platform {

struct JpxComponent {
    /// Row after row; never empty.
    const int32_t* samples;
    uint32_t width, height;
    /// A sample covers this many points of the image grid.
    uint32_t stepX, stepY;
    /// The place of the first sample, in the component's own samples.
    uint32_t left, top;
    /// 1 to 31 bits.
    uint32_t precision;
    bool isSigned;
    bool isOpacity;
};

enum class JpxColourSpace { Unstated, Grey, Rgb, Sycc, Cmyk };

struct JpxImage {
    /// The image's area on the grid.
    uint32_t left, top, width, height;
    std::vector<JpxComponent> components;
    JpxColourSpace colourSpace;
    std::span<const uint8_t> iccProfile;
    /// Keeps the samples and the profile alive.
    std::shared_ptr<void> storage;
};

/// Rows of the image grid; all of them by default.
struct JpxBand {
    uint32_t top = 0, bottom = 0;

    bool isWhole() const { return bottom == 0; }
};

/// Decodes a JP2 or JPX file or a raw code-stream, as far as its data go. `applyChannelMapping` applies the file's
/// palette and channel definitions; `halvings` is how often to halve the resolution, which needs as many levels.
/// Nothing for data that cannot be decoded.
std::optional<JpxImage> decodeJpeg2000(std::span<const uint8_t> bytes, bool applyChannelMapping, int halvings = 0,
                                       JpxBand band = {});

struct JpcEncodeParams {
    uint32_t width, height, components;
    /// Interleaved 8-bit samples, row after row.
    const uint8_t* pixels;
    /// The most wavelet levels; small images get fewer.
    int levels;
    /// The size of the code-stream up to the end of each quality layer; 0 for no limit.
    std::vector<uint64_t> layerBytes;
    int threads;
};

/// An irreversible raw code-stream in layer order; empty on failure.
std::vector<uint8_t> encodeJpeg2000(const JpcEncodeParams& params);

}  // namespace nimbrel::platform
