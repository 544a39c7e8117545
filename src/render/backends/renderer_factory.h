#pragma once

#include <memory>
#include <span>

#include "render/frontend/renderer.h"

namespace nimbrel {

/// Creates the renderer that suits a raster device and the draw's parameters, clipped to the union of `clipRects`
/// (in the draw's user space; none means no clip). Null when no pixel of the device can be reached.
/// The device and the colour context must outlive it. Raises when memory is short.
std::unique_ptr<YRipRenderer> YRipRendererCreate(YRipDevice& device, const QDDrawParams& params,
                                                 QCColorContext* colorContext, std::span<const YRipRect> clipRects);

}  // namespace nimbrel
