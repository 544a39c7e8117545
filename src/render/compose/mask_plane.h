// Soft masks once they are rendered (ISO 32000-1, 11.5).
#pragma once

#include "render/compose/layer.h"
#include "render/frontend/transfer_table.h"

#include <optional>

namespace nimbrel {

/// A rendered soft mask: 255 shows what is painted, 0 hides it.
struct MaskPlane {
    YRipAlphaPlane plane;  ///< placed by its origin
    uint8_t outside = 0;   ///< the value wherever the plane does not reach

    /// The values of `count` pixels from (x, y) on: in the plane itself, or else gathered into `scratch`.
    const uint8_t* values(int32_t x, int32_t y, int32_t count, uint8_t* scratch) const;
};

/// How a mask group becomes mask values.
struct MaskRule {
    bool luminosity = false;   ///< the group's gray over the backdrop counts, rather than its alpha
    uint8_t backdropGray = 0;  ///< of a luminosity mask
    std::optional<TransferTable> transfer;
};

/// Reduces a finished mask group, whose pixel (0, 0) lies at (originX, originY), to a mask.
/// The layer of a luminosity mask has one component.
MaskPlane YRipSoftMaskFinish(const Layer& group, int32_t originX, int32_t originY, const MaskRule& rule);

}  // namespace nimbrel
