// Shadings that a printer gets as pixels. They have little detail to lose, so 150 dots per inch are enough, and the
// printer stretches them.
#pragma once

#include "colour/shadings/shading.h"
#include "raster/surfaces/bit_mask.h"
#include "raster/surfaces/pixel_buffer.h"
#include "raster/surfaces/vector_device.h"
#include "render/backends/pixel_scope.h"

namespace nimbrel {

class ReducedShading {
public:
    /// For what a prepared shading paints within `box` of the printer. `toDevice` leads there from its own space.
    ReducedShading(YRipShading& shading, const FloatMatrix& toDevice, const VectorDevice& printer,
                   const YRipIRect& box);

    /// The printer's pixels in each of the shading's.
    double scale() const { return scale_; }
    /// In its own pixels.
    const YRipIRect& area() const { return area_; }

    struct Pixels {
        YRipPixelBuffer colors;
        YRipBitMask painted;
    };
    Pixels render(const PixelScope& scope, const YRipIRect& part) const;

private:
    YRipShading& shading_;
    double scale_;
    FloatMatrix matrix_;
    YRipIRect area_;
};

}  // namespace nimbrel
