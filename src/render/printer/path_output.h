// From the paths of a renderer to the figures that a printer fills, strokes and clips to.
#pragma once

#include "geometry/matrix.h"
#include "geometry/path.h"
#include "platform/device_context.h"

namespace nimbrel {

inline DeviceFillRule deviceRule(FillRule rule) {
    return rule == FillRule::NonZero ? DeviceFillRule::NonZero : DeviceFillRule::EvenOdd;
}

inline YRipPath pathAround(const YRipIRect& area) {
    YRipPath path;
    addCorners(path, YRipIRectToFloat(area));
    YRipPathClose(path);
    return path;
}

enum class ShapeUse : uint8_t {
    Area,
    Line,
    Curve  ///< For a wide pen. Whole pixels would give it corners, which the joins turn into spikes.
};

/// Gives an area to the lines and upright parts of a path that have none. A screen shows them however thin they are,
/// whether they are filled or clip, and a printer might leave them out. They become a pixel thick, unless the printer
/// paints all pixels that a shape touches.
void widenThinParts(YRipPath& path, const FloatMatrix& ctm, bool paintsTouchedPixels);

/// The path in device pixels, whole ones but for a curve. A printer leaves out the right and the bottom edge of what it
/// fills, so a rectangle that is used as an area grows by a pixel there. That also keeps a thin one from vanishing.
DevicePath YRipPathToDevice(const YRipPath& path, const FloatMatrix& ctm, ShapeUse use);

}  // namespace nimbrel
