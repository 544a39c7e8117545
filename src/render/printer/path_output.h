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

enum class ShapeUse : uint8_t { Area, Line };

/// The path in whole device pixels. A printer leaves out the right and the bottom edge of what it fills, so rectangles
/// that are used as areas grow by a pixel there. That also keeps thin ones from vanishing.
DevicePath YRipPathToDevice(const YRipPath& path, const FloatMatrix& ctm, ShapeUse use);

}  // namespace nimbrel
