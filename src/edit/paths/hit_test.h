// Whether paths are where a host points.
#pragma once

#include "edit/paths/outline.h"

namespace nimbrel {

/// Whether a point is within `reach` of the outline, or in the area that a path with that paint operation fills.
bool QDEPathHitTest(const YRipPath& outline, uint32_t paintOp, FloatPoint point, double reach);

/// Whether any of the outline or of the filled area lies in a rectangle.
bool touchesRect(const YRipPath& outline, uint32_t paintOp, const Extent& rect);

}  // namespace nimbrel
