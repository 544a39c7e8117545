// The rows of an image that lies along the device's axes, turned into device order.
#pragma once

#include "colour/images/image_grid.h"
#include "platform/device_context.h"
#include "raster/surfaces/bit_mask.h"
#include "support/bytes.h"

namespace nimbrel {

/// What takes the cells of an image to the device, in this order.
struct Orientation {
    bool transposed = false;  ///< rows become columns
    bool mirrored = false;    ///< left and right change places
    bool flipped = false;     ///< top and bottom change places

    bool operator==(const Orientation&) const = default;
};

Orientation YRipImageOrientation(const Affine& matrix);

struct TurnedImage {
    DeviceRows rows;
    Bytes copy;  ///< holds the rows, unless those of the image serve
};

/// The red, green and blue rows of an image. `cells` must hold the whole grid, and outlive the result.
TurnedImage YRipTurnImage(const GridRows& cells, const ImageGrid& grid, Orientation orientation);

/// A stencil's cells as bits: set where the cell is not zero.
YRipBitMask YRipTurnMask(const GridRows& cells, const ImageGrid& grid, Orientation orientation);

}  // namespace nimbrel
