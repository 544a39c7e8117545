// The renderers for printers.
#pragma once

#include <memory>
#include <span>

#include "raster/surfaces/vector_device.h"
#include "render/frontend/renderer.h"
#include "render/frontend/shared_operations.h"

namespace nimbrel {

/// Creates the renderer that suits a printer and the draw's parameters, as YRipRendererCreate does for other devices.
std::unique_ptr<YRipRenderer> createPrinterRenderer(VectorDevice& printer, const QDDrawParams& params,
                                                    QCColorContext* colorContext, std::span<const YRipRect> clipRects);

/// The renderer for a page that uses transparency. The printer gets the page when the draw is finished.
std::unique_ptr<YRipRenderer> YRipVectorRendererCreate(VectorDevice& printer, const QDDrawParams& params,
                                                       QCColorContext* colorContext,
                                                       std::span<const YRipRect> clipRects);

/// The pixels of the printer for each of the renderer's; one unless it is a renderer of the kind above.
ResolutionFactors YRipVectorRendererGetScaleDown(const YRipRenderer& renderer);

}  // namespace nimbrel
