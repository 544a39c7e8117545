#pragma once

#include "geometry/cubic.h"
#include "geometry/matrix.h"
#include "geometry/stroke_sides.h"

namespace nimbrel {

/// Adds one side of a stroked curve, as cubics that stay within half a pixel of the true offset under `ctm`.
/// The side must already have reached the offset of the curve's start.
void YRipStrokeCurveSide(const YRipCubic& curve, double halfWidth, const YRipMatrix& ctm, YRipSide side,
                         YRipStrokeSides& sides);

}  // namespace nimbrel
