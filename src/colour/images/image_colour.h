// From the samples of an image to the colours of the device.
#pragma once

#include "colour/images/image.h"
#include "colour/images/image_description.h"
#include "colour/images/row_converter.h"

namespace nimbrel {

/// Colours are converted after the reduction, which leaves fewer of them. Only indexes, which cannot be averaged, are
/// looked up before it.
struct ImageColors {
    RowUnpacker unpacker;
    RowConverter convert;
    int32_t outComps = 0;
    Bytes devicePalette;  ///< see YRipImageState
    std::optional<TransferTables> transfer;
};

ImageColors YRipImageSetupColor(const ImageDescription& image, const ImageTarget& target, const GridAxis& columns);

}  // namespace nimbrel
