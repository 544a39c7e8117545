// Where the samples of an image come from: its stream, a JPEG 2000 decoder, or memory.
#pragma once

#include "colour/images/image.h"
#include "colour/images/image_description.h"

namespace nimbrel {

/// The finished grids of a whole image, which serve wherever it is drawn again at the same size.
struct ReducedImage {
    struct Conditions {
        std::array<GridFixed, 4> scales;  ///< of the columns and rows of the image and of its mask
        const QCColorSpaceRec* colorSpace;
        bool smooth;

        bool operator==(const Conditions&) const = default;
    };

    Conditions conditions;
    std::shared_ptr<GridRows> rows;
    std::shared_ptr<GridRows> maskRows;
    bool softMaskOpaque = false;
};

/// An image whose decoded data are kept.
struct YRipImageSlot {
    ImageDescription declared;  ///< by the dictionary alone
    int halvings;               ///< those that the decoder was asked for
    ImageDescription image;
    Bytes imageData;
    Bytes maskData;
    std::vector<ReducedImage> reduced;
};

struct ImageSource {
    /// With the size and the channels that `samples` really delivers.
    ImageDescription image;
    StreamPtr samples;
    /// Of the image's Mask stream or SMask; null when there is none, or it cannot be opened.
    StreamPtr maskSamples;
    /// Holds the bytes that `samples` reads, when they are kept.
    std::shared_ptr<YRipImageSlot> slot;
};

/// Opens the samples of an image XObject that `ctm` places. Raises when it cannot be drawn.
ImageSource openImageSource(const ImageTarget& target, const Affine& ctm, QabObj stream);

}  // namespace nimbrel
