/*
 * Converts single colours by the route laid down in a `QCColorTransform`. Indexed lookups and tint
 * functions are followed first, until the colour lies in an ordinary space. From there it goes
 * through the device formulas, through a shared profile transform, or through both with sRGB as
 * the meeting point. Lab and other sources left without a profile transform have fallbacks of
 * their own at the end. Nothing here changes a transform or a space.
 */
#include "colour/colour_transform.h"

#include "colour/device_colour.h"
#include "colour/functions/function.h"
#include "colour/profile_transform.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

/// 65535 and 1.0 correspond; the odd one is made up in the upper half.
QUFixed fixedFromComponent(uint16_t component) { return component < 0x8000 ? component : component + 1; }

QCColorValue lookUp(const QCColorSpaceRec& indexed, uint16_t index) {
    const int32_t count = QCColorSpaceGetNumComps(indexed.indexedBase);
    // An index above `hival` takes the last entry: with an RGB base and `hival` 3, index 9 reads
    // bytes 9 to 11. With a null base the count is 0, the loop does not run and the colour stays
    // all 0.
    const size_t entry = size_t(std::min<int32_t>(index, indexed.hival) * count);
    QCColorValue color;
    for (int32_t component = 0; component < count; ++component) {
        const uint8_t sample = indexed.lookup[entry + size_t(component)];
        color[size_t(component)] = holdsLabValues(*indexed.indexedBase)
                                       ? defaultDecodeRange(*indexed.indexedBase, component).decode(sample)
                                       : widen(sample);
    }
    return color;
}

// The alternate must not be null. The buffers are not initialised, so the spans are cut to the
// actual component counts.
QCColorValue applyTint(const QCColorSpaceRec& space, const QCColorValue& tints) {
    const QCColorSpaceRec& alternate = *underlyingSpace(space);
    const auto inputCount = size_t(QCColorSpaceGetNumComps(&space));
    const auto outputCount = size_t(QCColorSpaceGetNumComps(&alternate));

    std::array<QUFixed, maxColorComponents> inputs;
    std::array<QUFixed, maxColorComponents> outputs;
    for (size_t index = 0; index < inputCount; ++index) inputs[index] = fixedFromComponent(tints[index]);
    const FunctionPtr& tint = space.type == ColorFamily::Separation ? space.sepTint : space.devnTint;
    QDFunctionEval(tint.get(), {inputs.data(), inputCount}, {outputs.data(), outputCount});
    return colorFromFunctionOutputs({outputs.data(), outputCount}, alternate);
}

QCColorValue labToRGB(const QCColorSpaceRec& lab, const QCColorValue& color) {
    const auto chroma = [&](size_t component) {
        const float* range = &lab.labRange[2 * (component - 1)];
        // Undoes the (a + 128) x 256 encoding and drops the fraction towards zero: 40000 gives
        // 28.25 and so 28, 20000 gives -49.875 and so -49.
        const auto value = float(int32_t(color[component] / 256.0 - 128));
        // Unlike `std::clamp`, this order is also defined for a range whose minimum exceeds its
        // maximum; the maximum then wins.
        return saturate(std::min(std::max(value, range[0]), range[1]));
    };
    // Adding half the divisor rounds to the nearest whole lightness; 32640 gives 50.
    const int32_t lightness = std::min((color[0] * 100 + fullLightness / 2) / fullLightness, 100);
    return QCLabToRGB(lightness, chroma(1), chroma(2));
}

}  // namespace

QCColorValue colorFromFunctionOutputs(std::span<const QUFixed> outputs, const QCColorSpaceRec& space) {
    // Results for these spaces are in the units of the space, such as a lightness up to 100 or an
    // index, and need its own scaling.
    if (holdsLabValues(space) || space.type == ColorFamily::Indexed) return QCColorFromFixed(outputs, &space);
    QCColorValue color;
    for (size_t index = 0; index < outputs.size(); ++index) {
        const QUFixed value = outputs[index];
        // The reverse of `fixedFromComponent`: 65536, which is 1.0, becomes 65535, and both 32768
        // and 32767 become 32767. Negative results become 0.
        color[index] = uint16_t(std::clamp<QUFixed>(value > 0x7FFF ? value - 1 : value, 0, fullComponent));
    }
    return color;
}

const QCColorSpaceRec* resolveSpecialSpaces(const QCColorSpaceRec* space, QCColorValue& color) {
    for (; isSpecialFamily(space->type); space = underlyingSpace(*space)) {
        color = space->type == ColorFamily::Indexed ? lookUp(*space, color[0]) : applyTint(*space, color);
        // An Indexed space without a base ends the chain here and is itself returned; another step
        // would dereference null.
        if (!underlyingSpace(*space)) break;
    }
    return space;
}

ColorFamily deviceFamilyFor(const QCColorSpaceRec& space) {
    switch (QCColorSpaceGetNumComps(&space)) {
        case 3: return ColorFamily::DeviceRGB;
        case 4: return ColorFamily::DeviceCMYK;
        default: return ColorFamily::DeviceGray;
    }
}

bool takesLabFormula(const QCColorTransform& transform) {
    const QCColorSpaceRec* requested = transform.requested;
    // Looks through one lookup table only; a Separation space with a Lab alternate does not
    // qualify.
    const QCColorSpaceRec* reached = QCColorSpaceIsIndexed(requested) ? requested->indexedBase : requested;
    return QCColorSpaceIsLab(reached) && QCColorSpaceBaseIsDevice(transform.dest);
}

QCColorValue QCColorTransformApply(const QCColorTransform* transform, const QCColorValue& input) {
    if (!transform) return input;
    QCColorValue color = input;
    // The returned space is ignored because `source` already names it, or the space substituted
    // for it.
    resolveSpecialSpaces(transform->requested, color);

    const QCColorSpaceRec& source = *transform->source;
    if (transform->kind == QCColorTransform::Kind::DeviceFormulas)
        return QCDeviceColorConvert(source.type, transform->dest->type, color);
    // This must come before the plain use of `shared`, which here expects sRGB and not colours of
    // the source.
    if (transform->fromRGB)
        return transform->shared->convert(QCDeviceColorConvert(deviceFamilyFor(source), ColorFamily::DeviceRGB, color));
    if (transform->shared && !transform->throughRGB) return transform->shared->convert(color);

    const ColorFamily dest = deviceFamilyFor(*transform->dest);
    if (transform->shared) return QCDeviceColorConvert(ColorFamily::DeviceRGB, dest, transform->shared->convert(color));
    if (source.type == ColorFamily::Lab)
        return QCDeviceColorConvert(ColorFamily::DeviceRGB, dest, labToRGB(source, color));

    const int32_t count = QCColorSpaceGetNumComps(&source);
    const bool resemblesDeviceSpace = count == 1 || count == 3 || count == 4;
    // Other counts, such as 2 or 5, have no device formulas; `deviceFamilyFor` calls them gray,
    // and the all-zero colour makes them black.
    return QCDeviceColorConvert(deviceFamilyFor(source), dest, resemblesDeviceSpace ? color : QCColorValue{});
}

}  // namespace nimbrel
