// Shadings that the printer cannot paint, as images that are clipped to what they cover.
#pragma once

#include "render/backends/pixel_scope.h"
#include "render/postscript/device.h"

namespace nimbrel {

/// A shading, and the way from its space to the device.
struct PlacedShading {
    YRipShading& shading;
    const FloatMatrix& matrix;
};

/// Paints the part of the shading that lies in `box`, at no more than 150 dots per inch.
void YRipPSRasterShading(YRipPSDevice& device, const PixelScope& scope, const PlacedShading& placed,
                         const YRipIRect& box);

/// Makes the shading the current colour, for whatever is painted within `box`.
void YRipPSRasterTilePattern(YRipPSDevice& device, const PixelScope& scope, const PlacedShading& placed,
                             const YRipIRect& box);

}  // namespace nimbrel
