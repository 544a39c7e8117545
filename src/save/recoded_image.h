// One image XObject on its way from one codec to another.
#pragma once

#include "save/image_samples.h"
#include "save/image_uses.h"

namespace nimbrel {

/// What decides how an image is recoded.
struct SourceImage {
    QabObj stream;
    int32_t width, height;
    int32_t bitsPerComponent;
    /// Of its colour space; 0 when it has none.
    int32_t channels;
    /// The length of its data.
    int32_t length;
    /// The codec that its data suggest: that of an image, or else the last general one. 0 when there is neither.
    QUAtom filter;
    ImageUse use;
};

struct RecodedImage {
    QUAtom filter;
    Bytes data;
    int32_t width, height;
};

/// The wanted quality, from 0.05 to 0.95.
using Quality = float;

/// Whether JPEG 2000 data bring their own palette.
bool hasPalette(ByteView jp2);

/// False for one that Flate serves so well that its samples need not be read, and for data that were made at that
/// quality or a lower one.
bool mayGainByJpeg2000(const SourceImage& image, Quality quality);

/// As JPEG 2000, and smaller if it is drawn far below its size; small pictures that suffer by it get Flate. Nothing for
/// one that Flate serves well already.
std::optional<RecodedImage> recodeAsJpeg2000(const SourceImage& image, const DecodedPixels& samples, Quality quality);

}  // namespace nimbrel
