// Turning stacks of objects into pixels.
#pragma once

#include "render/backends/raster_renderer.h"
#include "render/flatten/paint_stack.h"

namespace nimbrel {

/// Paints every object of a stack over the whole clip of `target`, whose CTM leads from device pixels to its own. The
/// stack must be that of all places within `area`, which contains the clip.
void YRipBandWalk(const PaintStack& stack, RasterRenderer& target, const YRipRect& area);

}  // namespace nimbrel
