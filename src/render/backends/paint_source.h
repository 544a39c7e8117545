#pragma once

#include "render/frontend/state.h"
#include "render/surfaces/alpha_plane.h"
#include "render/surfaces/pixel_buffer.h"

namespace nimbrel {

class RasterRenderer;

/// What one painting operation takes its colour from. The rasters are placed by their origins.
struct YRipPaintSource {
    QCColorValue color;      ///< after the transfer functions; it counts where there are no pixels
    YRipPixelBuffer pixels;  ///< the straight colours of a coloured pattern; otherwise empty
    YRipAlphaPlane alpha;    ///< where a pattern paints; empty for a solid colour
};

/// Makes a paint ready for `area`, which is not empty: a pattern is rendered over it.
YRipPaintSource YRipPaintSourcePrepare(RasterRenderer& renderer, const YRipIRect& area, const YRipPaint& paint);

}  // namespace nimbrel
