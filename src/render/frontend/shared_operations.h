// Operations that several back ends have in common.
#pragma once

#include "render/frontend/renderer.h"

namespace nimbrel {

/// Opens a group whose content is painted straight into the renderer's own output, and returns that renderer.
YRipRenderer* YRipBeginFormInPlace(YRipRenderer& renderer, const GroupDesc& desc);
void YRipEndFormInPlace(YRipRenderer& renderer);

/// Paints a transparent path as a group, so that the fill does not show through the stroke. The group may be limited to
/// a box on the device.
void fillStrokeInGroup(YRipRenderer& renderer, FillRule rule, std::optional<YRipRect> deviceBox = {});

struct ResolutionFactors {
    int32_t x = 1;
    int32_t y = 1;
};

/// Divides the device coordinates that `matrix` gives by whole factors, which bring the device down to about 300 dpi.
ResolutionFactors YRipLimitResolution(FloatMatrix& matrix, const YRipDevice& device);

}  // namespace nimbrel
