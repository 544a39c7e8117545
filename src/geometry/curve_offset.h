#pragma once

#include "geometry/cubic.h"
#include "geometry/matrix.h"
#include "geometry/stroke_sides.h"

namespace nimbrel {

/// Adds one side of a stroked curve, as cubics that stay within half a pixel of the true offset under `ctm`.
/// The side must already have reached the offset of the curve's start.
void YRipStrokeCurveSide(const CubicCurve& curve, double halfWidth, const FloatMatrix& ctm, EdgeSide side,
                         YRipStrokeSides& sides);

}  // namespace nimbrel
