/*
 * Starts a renderer either for a whole draw, in the default state, or for content nested in
 * another renderer, from a state that the caller passes in.
 */
#include "render/frontend/renderer.h"

#include "colour/colour_context.h"

namespace nimbrel {
namespace {

const QCColorSpaceRec* spaceOf(const YRipDevice& device, const QCColorContext* context) {
    if (device.colorModel == ColorModel::Gray) return QCColorContextGetGraySpace(context);
    if (device.colorModel == ColorModel::CMYK) return QCColorContextGetCMYKSpace(context);
    return QCColorContextGetRGBSpace(context);
}

}  // namespace

YRipRenderer::YRipRenderer(YRipDevice& target, const QDDrawParams& drawParams, QCColorContext* context)
    : params(drawParams), colorContext(context), device(&target) {
    state.ctm = params.baseMatrix;
    // Without a context the colour space stays as given, even if null.
    if (!params.colorSpace && context) params.colorSpace = spaceOf(target, context);
}

// Fills in no colour space, so `drawParams` must already bring one when the parent has a colour
// context.
YRipRenderer::YRipRenderer(const YRipRenderer& parent, const QDDrawParams& drawParams, YRipState firstState)
    : state(std::move(firstState)),
      params(drawParams),
      colorContext(parent.colorContext),
      device(parent.device),
      clientData(parent.clientData) {}

}  // namespace nimbrel
