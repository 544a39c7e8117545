/*
 * Takes colours from a shading's space to the components of the target, and does the small sums
 * that painters need on them. YRipShadingEvalColor runs the shading's functions, and
 * ShadingColors::convert carries the result through a transform fixed at construction and then the
 * transfer functions. The conditions stored beside the transform let KeptColors tell whether
 * colours converted earlier still serve.
 */
#include "colour/shadings/shading_colours.h"

#include "colour/colour_context.h"
#include "colour/functions/function.h"
#include "geometry/public_types.h"
#include "support/call_bounds.h"
#include "support/checked.h"

namespace nimbrel {

bool agreeWithin(std::span<const TargetColor> colors, int32_t tolerance) {
    for (size_t index = 0; index < TargetColor().size(); ++index) {
        uint16_t min = fullComponent;
        uint16_t max = 0;
        for (const TargetColor& color : colors) {
            min = std::min(min, color[index]);
            max = std::max(max, color[index]);
        }
        if (max - min > tolerance) return false;
    }
    return true;
}

TargetColor averageOf(std::span<const TargetColor> colors) {
    // There must be at least one colour, since the sum is divided by their number. The fraction is
    // dropped: 10, 11 and 11 give 10.
    TargetColor average;
    for (size_t index = 0; index < average.size(); ++index) {
        uint32_t sum = 0;
        for (const TargetColor& color : colors) sum += color[index];
        average[index] = uint16_t(sum / uint32_t(colors.size()));
    }
    return average;
}

// Mixes along u twice and then along v: 0, 100, 200 and 300 at (0.5, 0.25) give 50 and 250, then
// 100. With u and v from 0 to 1 the result stays between the corners and fits 16 bits.
TargetColor YRipShadingBilerpColor(double u, double v, const std::array<TargetColor, 4>& corners) {
    const auto mix = [](float from, float to, double share) { return from + (to - from) * float(share); };
    TargetColor color;
    for (size_t index = 0; index < color.size(); ++index)
        color[index] = uint16_t(
            mix(mix(corners[0][index], corners[1][index], u), mix(corners[2][index], corners[3][index], u), v));
    return color;
}

QCColorValue shadingColorFrom(std::span<const QUFixed> outputs, const QCColorSpaceRec& space) {
    // Values in these spaces are not plain fractions of a full component, so the space has to
    // interpret them. For the others, the clamp keeps a value out of range from wrapping in the
    // cast.
    if (holdsLabValues(space) || space.type == ColorFamily::Indexed) return QCColorFromFixed(outputs, &space);
    QCColorValue color;
    for (size_t index = 0; index < outputs.size(); ++index)
        color[index] = uint16_t(std::clamp<QUFixed>(outputs[index], 0, fullComponent));
    return color;
}

QCColorValue YRipShadingEvalColor(const YRipShading& shading, std::span<const QUFixed> inputs) {
    std::array<QUFixed, maxColorComponents> storage;
    const std::span outputs(storage.data(), size_t(QCColorSpaceGetNumComps(shading.colorSpace)));
    const std::vector<FunctionPtr>& functions = shading.functions;
    // A single function yields all components at once; otherwise each yields one, and a component
    // without a function is evaluated with null.
    if (functions.size() == 1) {
        QDFunctionEval(functions[0].get(), inputs, outputs);
    } else {
        for (size_t index = 0; index < outputs.size(); ++index)
            QDFunctionEval(index < functions.size() ? functions[index].get() : nullptr, inputs,
                           outputs.subspan(index, 1));
    }
    return shadingColorFrom(outputs, *shading.colorSpace);
}

ShadingColors::ShadingColors(const YRipShading& shading, const ShadingOptions& options, const QCColorSpaceRec* target)
    : shading_(shading), conditions_{target, options.smoothness} {
    if (options.transfer) conditions_.transfer = *options.transfer;
    // Without a target no transform is made, and convert returns zeros before using it.
    if (target) transform_ = copyOfTransform(options.colorContext, shading.colorSpace, target);
}

int32_t ShadingColors::tolerance() const { return saturate<uint16_t>(conditions_.smoothness * fullComponent); }

TargetColor ShadingColors::convert(const QCColorValue& color) const {
    TargetColor result{};
    if (!conditions_.target) return result;
    const int32_t components = QCColorSpaceGetNumComps(conditions_.target);
    QCColorValue converted = QCColorTransformApply(&transform_, color);
    // Transfer functions work on the target's components, so they follow the transform.
    if (conditions_.transfer) applyTransfer(*conditions_.transfer, components, converted);
    std::copy_n(converted.data(), components, result.begin());
    return result;
}

TargetColor ShadingColors::at(double t) const {
    return convert(YRipShadingEvalColor(shading_, std::array{QUDoubleToFixedClamped(t)}));
}

TargetColor ShadingColors::at(FloatPoint point) const {
    const std::array inputs{QUDoubleToFixedClamped(point.x), QUDoubleToFixedClamped(point.y)};
    return convert(YRipShadingEvalColor(shading_, inputs));
}

}  // namespace nimbrel
