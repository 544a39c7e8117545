/*
 * Renders a shading at a resolution of at most 150 dots per inch, for the caller to stretch. The
 * constructor derives the scale from the printer and fits matrix and area to it; render() then
 * fills colours and a mask for one part of that area at a time.
 */
#include "render/printer/shading_output.h"

#include <algorithm>
#include <cmath>

namespace nimbrel {
namespace {

constexpr double mostDotsPerInch = 150;  // given

YRipIRect dividedBy(double scale, const YRipIRect& box) {
    const auto down = [&](int32_t value) { return static_cast<int32_t>(std::floor(value / scale)); };
    const auto up = [&](int32_t value) { return static_cast<int32_t>(std::ceil(value / scale)); };
    return {down(box.left), up(box.top), up(box.right), down(box.bottom)};
}

FloatMatrix dividedBy(double scale, const FloatMatrix& matrix) {
    const auto factor = static_cast<float>(1 / scale);
    return matrix.then({factor, 0, 0, factor, 0, 0});
}

}  // namespace

ReducedShading::ReducedShading(YRipShading& shading, const FloatMatrix& toDevice, const VectorDevice& printer,
                               const YRipIRect& box)
    : shading_(shading),
      scale_(std::max(printer.xResolution / mostDotsPerInch, 1.0)),
      matrix_(dividedBy(scale_, toDevice)),
      area_(dividedBy(scale_, box)) {
    // Without known bounds the area stays that of the whole box.
    if (const auto bounds = YRipShadingGetDeviceBounds(shading, matrix_)) area_ = YRipIRectIntersect(area_, *bounds);
}

ReducedShading::Pixels ReducedShading::render(const PixelScope& scope, const YRipIRect& part) const {
    Pixels pixels;
    YRipPixelBufferInit(pixels.colors, scope.format().colorSpace, scope.format().components, part.width(),
                        part.height());
    YRipBitMaskInit(pixels.painted, part.width(), part.height());
    scope.renderShading(shading_, matrix_, part, &pixels.colors, &pixels.painted);
    return pixels;
}

}  // namespace nimbrel
