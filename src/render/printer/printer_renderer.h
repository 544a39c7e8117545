#pragma once

#include <memory>
#include <span>

#include "raster/surfaces/vector_device.h"
#include "render/frontend/renderer.h"

namespace nimbrel {

/// The renderer for a page without transparency, clipped like those for raster devices.
std::unique_ptr<YRipRenderer> YRipDirectVectorRendererCreate(VectorDevice& printer, const QDDrawParams& params,
                                                             QCColorContext* colorContext,
                                                             std::span<const YRipRect> clipRects);

}  // namespace nimbrel
