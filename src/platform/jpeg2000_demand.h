// What decoding a JPEG 2000 file takes. A few bytes of its headers can ask for any amount.
#pragma once

#include <cstdint>
#include <span>

namespace nimbrel::platform {

/// The code-stream in a JP2 or JPX file, or the whole of a raw one; empty if there is none. A damaged file's is found
/// without the lengths of its boxes.
std::span<const uint8_t> codeStreamIn(std::span<const uint8_t> file);

/// Whether the boxes before the code-stream have a palette for its samples.
bool bringsPalette(std::span<const uint8_t> file);

struct JpxDemand {
    double nanoseconds, bytes;
    /// Those of `bytes` that hold the samples, and need not be there all at once.
    double sampleBytes;
    /// How often the resolution is halved.
    int halvings;
    /// The rows of the image on its grid, and those of the first tile.
    uint32_t top, bottom, tileTop, tileHeight;
};

/// A place on the image grid, at a resolution that is halved so often.
constexpr uint32_t reducedPlace(uint32_t place, int halvings) {
    return place == 0 ? 0 : uint32_t(((uint64_t{place} - 1) >> halvings) + 1);
}

/// The demand of decoding with `wantedHalvings`, or with as many as the file's resolution levels allow.
JpxDemand judgeJpeg2000(std::span<const uint8_t> file, int wantedHalvings = 0);

}  // namespace nimbrel::platform
