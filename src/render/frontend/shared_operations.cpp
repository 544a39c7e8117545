#include "render/frontend/shared_operations.h"

#include "render/frontend/front.h"
#include "support/checked.h"

namespace nimbrel {

YRipRenderer* YRipBeginFormInPlace(YRipRenderer& renderer, const GroupDesc& desc) {
    renderer.state.savedBase = renderer.params.baseMatrix;
    YRipGSave(renderer);
    if (desc.matrix) YRipConcatCTM(renderer, *desc.matrix);
    renderer.params.baseMatrix = renderer.state.ctm;
    if (desc.bbox) clipToBox(renderer, *desc.bbox);
    return &renderer;
}

void YRipEndFormInPlace(YRipRenderer& renderer) {
    YRipGRestore(renderer);
    renderer.params.baseMatrix = renderer.state.savedBase;
}

ResolutionFactors YRipLimitResolution(FloatMatrix& matrix, const YRipDevice& device) {
    constexpr double usefulResolution = 300;
    const ResolutionFactors factors{std::max(1, saturate(device.xResolution / usefulResolution)),
                                    std::max(1, saturate(device.yResolution / usefulResolution))};
    for (float* value : {&matrix.a, &matrix.c, &matrix.e}) *value /= static_cast<float>(factors.x);
    for (float* value : {&matrix.b, &matrix.d, &matrix.f}) *value /= static_cast<float>(factors.y);
    return factors;
}

}  // namespace nimbrel
