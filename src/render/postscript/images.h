// Images, stencils and masked images as PostScript.
#pragma once

#include "render/postscript/writer.h"
#include "support/bytes.h"

namespace nimbrel {

struct YRipImageState;

/// How the samples of an image travel.
enum class SampleCoding : uint8_t { Lossless, Jpeg };

/// Rows that are laid over the unit square of the current user space, or over another part of it.
struct PostScriptSamples {
    DeviceRows rows;
    std::array<double, 4> scaleAndOffset;  ///< from user space to samples: x to a x + c, and y to b y + d
    bool interpolate = false;
};

/// The whole square, with the first row at the top.
inline std::array<double, 4> overUnitSquare(const DeviceRows& rows) {
    return {double(rows.width), -double(rows.height), 0, double(rows.height)};
}

struct PostScriptImage : PostScriptSamples {
    int32_t bitsPerPixel = 24;              ///< 24 for red, green and blue, or 1, 2, 4 or 8 for indices
    std::span<const uint8_t> palette = {};  ///< red, green and blue bytes of each colour
    SampleCoding coding = SampleCoding::Lossless;
};

struct PostScriptMask : PostScriptSamples {
    bool paintedBit = true;
};

// PostScript reads the samples from the program text, and can do so only once. In a procedure they are strings.

/// Changes the current colour.
void YRipPSWriteImage(PostScriptWriter& out, const PostScriptImage& image);

/// Paints the mask in the current colour.
void YRipPSWriteImageMask(PostScriptWriter& out, const PostScriptMask& mask);

/// Changes the current colour, since the mask is painted with the image as a pattern.
void YRipPSWriteMaskedImageL2(PostScriptWriter& out, const PostScriptImage& image, const PostScriptMask& mask);
/// The same in the way that only level 3 knows.
void YRipPSWriteMaskedImageL3(PostScriptWriter& out, const PostScriptImage& image, const PostScriptMask& mask);

/// In either way.
void writeMaskedImage(PostScriptWriter& out, int32_t level, const PostScriptImage& image, const PostScriptMask& mask);

/// The unit square of an image that is being drawn, on the device.
Affine placeOf(const YRipImageState& image);

/// Writes an image whose rows have all been read, in the user space of its unit square. A stencil takes the current
/// colour. A soft mask has no effect.
void YRipPSWriteImage(PostScriptWriter& out, int32_t level, const YRipImageState& image);

}  // namespace nimbrel
