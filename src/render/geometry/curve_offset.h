#pragma once

#include "render/geometry/cubic.h"
#include "render/geometry/matrix.h"
#include "render/geometry/stroke_sides.h"

namespace nimbrel {

/// Adds one side of a stroked curve, as cubics that stay within half a pixel of the true offset under `ctm`.
/// The side must already have reached the offset of the curve's start.
void YRipStrokeCurveSide(const YRipCubic& curve, double halfWidth, const YRipMatrix& ctm, YRipSide side,
                         YRipStrokeSides& sides);

}  // namespace nimbrel
