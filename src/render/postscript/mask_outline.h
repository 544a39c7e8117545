#pragma once

#include "geometry/path.h"
#include "raster/surfaces/bit_mask.h"

namespace nimbrel {

/// The outlines of the mask's set pixels, which a non-zero fill covers. Row y of the mask lies between y and y + 1.
/// Every edge is moved inwards by `inset`, so pixels that only share a corner are outlined apart.
YRipPath YRipPSTraceMask(const YRipBitMask& mask, double inset);

}  // namespace nimbrel
