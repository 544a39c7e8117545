// The decoded samples of an image that is being recoded.
#pragma once

#include "support/bytes.h"

namespace nimbrel {

/// Rows of interleaved 8-bit samples.
struct DecodedPixels {
    int32_t width, height;
    /// Of each pixel.
    int32_t channels;
    Bytes data;
};

/// Keeps one pixel of those that fall together when both sides are scaled by a factor below 1.
DecodedPixels reduced(const DecodedPixels& image, float scale, int32_t newWidth, int32_t newHeight);

/// What Flate makes of the samples, as a share of their size. `storedRatio` is the present share. 0 for a picture of
/// few colours.
float QDOptEstimateFlateRatio(const DecodedPixels& image, float storedRatio);

}  // namespace nimbrel
