#include "render/backends/renderer_factory.h"

#include "colour/colour_context.h"
#include "render/backends/page_compositors.h"
#include "render/backends/window_renderer.h"
#include "render/frontend/front.h"

namespace nimbrel {
namespace {

/// For the renderers that paint into a buffer of their own over the part of the device that the clip can reach.
template <class Renderer>
std::unique_ptr<YRipRenderer> createOverBand(YRipDevice& device, const QDDrawParams& params, QCColorContext* context,
                                             std::span<const YRipRect> clipRects) {
    Band band(device, params.baseMatrix, clipRects);
    if (YRipIRectIsEmpty(band.bounds)) return nullptr;
    return std::make_unique<Renderer>(device, params, context, std::move(band));
}

std::unique_ptr<YRipRenderer> chooseBackEnd(YRipDevice& device, const QDDrawParams& params, QCColorContext* context,
                                            std::span<const YRipRect> clipRects) {
    if (params.directDraw) {
        if (device.isMask || device.isMemory) return std::make_unique<DirectRenderer>(device, params, context);
        return createOverBand<WindowRenderer>(device, params, context, clipRects);
    }
    if (device.isMask) return std::make_unique<MaskRenderer>(device, params, context);
    if (device.isMemory && params.backdrop) return std::make_unique<SurfaceRenderer>(device, params, context);
    return createOverBand<BandRenderer>(device, params, context, clipRects);
}

}  // namespace

std::unique_ptr<YRipRenderer> YRipRendererCreate(YRipDevice& device, const QDDrawParams& params,
                                                 QCColorContext* colorContext, std::span<const YRipRect> clipRects) {
    require(colorContext && !device.isVector);

    // Every raster device takes its colours and rows as red, green and blue, whatever it stores.
    QDDrawParams rasterParams = params;
    if (QCColorSpaceGetNumComps(params.colorSpace) != 3)
        rasterParams.colorSpace = QCColorContextGetRGBSpace(colorContext);

    auto renderer = chooseBackEnd(device, rasterParams, colorContext, clipRects);
    if (renderer) YRipSetInitialClip(*renderer, clipRects);
    return renderer;
}

}  // namespace nimbrel
