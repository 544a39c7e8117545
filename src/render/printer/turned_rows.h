// The rows of an image that lies along the device's axes, turned into device order.
#pragma once

#include "colour/images/image_grid.h"
#include "platform/device_context.h"
#include "raster/surfaces/bit_mask.h"

namespace nimbrel {

/// What takes the cells of an image to the device, in this order.
struct Orientation {
    bool transposed = false;  ///< rows become columns
    bool mirrored = false;    ///< left and right change places
    bool flipped = false;     ///< top and bottom change places

    bool operator==(const Orientation&) const = default;
};

Orientation YRipImageOrientation(const Affine& matrix);

/// The red, green and blue rows of an image. They are copied only where that is needed.
class TurnedImage {
public:
    /// `cells` must hold the whole grid, and outlive the rows.
    TurnedImage(const GridRows& cells, const ImageGrid& grid, Orientation orientation);

    const DeviceRows& rows() const { return rows_; }

private:
    std::vector<uint8_t> copy_;
    DeviceRows rows_;
};

/// A stencil's cells as bits: set where the cell is not zero.
YRipBitMask YRipTurnMask(const GridRows& cells, const ImageGrid& grid, Orientation orientation);

}  // namespace nimbrel
