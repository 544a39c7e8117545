/*
 * Computes the blend function of each mode on rows of 16-bit components, where 65535 is full.
 * Alpha plays no part here; only the blended colour is written. Separable modes map one source and
 * one backdrop value to one result, while the other four work on whole pixels as three floats. The
 * scaled entry point takes a full value for each component from `units`, which only dodge and burn
 * need to know.
 */
#include "render/compose/blend.h"

#include "render/compose/pixel_math.h"

#include <cmath>

namespace nimbrel {
namespace {

using pixel::mul;
using pixel::one;

// The largest source whose double still fits below `one`. From 32768 on, `2 * source - one` is at
// least 1 and cannot wrap.
constexpr uint32_t half = 32767;

uint32_t exclusion(uint16_t source, uint16_t backdrop) { return source + backdrop - 2U * mul(source, backdrop); }

uint32_t colorDodge(uint32_t source, uint32_t backdrop, uint32_t unit) {
    // The order of the tests matters: a black backdrop stays black even under a full source. Past
    // the second test `unit - source` exceeds the backdrop, so the divisor is not zero and the
    // quotient is below one. Source 45535 and backdrop 10000 give 10000 / 20000, half of the unit.
    if (backdrop == 0) return 0;
    if (source + backdrop >= unit) return unit;
    return mul(backdrop * one / (unit - source), unit);
}

uint32_t colorBurn(uint32_t source, uint32_t backdrop, uint32_t unit) {
    // The mirror of dodge: a full backdrop stays full even under a zero source. The second test
    // also catches every remaining zero source before the division. Source 40000 and backdrop
    // 45535 give 20000 / 40000, half of the unit.
    if (backdrop >= unit) return unit;
    if (source + backdrop <= unit) return 0;
    return mul((source + backdrop - unit) * one / source, unit);
}

uint32_t hardLight(uint32_t source, uint32_t backdrop) {
    // A dark source multiplies with twice its value; a light one screens with `2 * source - one`.
    // Overlay uses the same function with its operands exchanged.
    return source <= half ? 2U * mul(source, backdrop) : mul(2 * source - one, one - backdrop) + backdrop;
}

/// D(x) of the SoftLight formula: a cubic below one quarter, the square root from there on.
uint32_t YRipSoftLightCurve(uint32_t x) {
    constexpr uint32_t quarter = 16384;
    if (x >= quarter) return static_cast<uint32_t>(std::sqrt(x / 65535.0) * 65535.0);
    // The cubic 16x³ - 12x² + 4x, factored so that no unsigned difference goes below zero while x
    // is under a quarter. For x = 1/8 it gives about 0.344.
    return mul(quarter - mul(3 * quarter - x, x), x) * 16U;
}

uint32_t softLight(uint32_t source, uint32_t backdrop) {
    if (source <= half) return backdrop - mul(mul(one - 2 * source, backdrop), one - backdrop);
    // Truncation leaves the curve below its argument for the first few values.
    const uint32_t lifted = std::max(YRipSoftLightCurve(backdrop), backdrop);
    return backdrop + mul(lifted - backdrop, 2 * source - one);
}

using Rgb = std::array<float, 3>;

float luminosity(const Rgb& color) {
    // The weights add up to 256 / 256, so a gray keeps its value. Being linear, the sum also works
    // on differences, which may be negative.
    return color[0] * (77 / 256.0F) + color[1] * (151 / 256.0F) + color[2] * (28 / 256.0F);  // given
}

float saturation(const Rgb& color) { return std::ranges::max(color) - std::ranges::min(color); }

Rgb scaleChroma(Rgb color, float gray, float factor) {
    for (float& component : color) component = (component - gray) * factor + gray;
    return color;
}

/// Draws a colour of luminosity `gray` towards that gray until it lies within [0, 1].
Rgb clipColor(const Rgb& color, float gray) {
    const auto [low, high] = std::ranges::minmax(color);
    float factor = 1;
    // Scaling about `gray` leaves the luminosity alone. With gray 0.5 and a high of 1.5 the factor
    // is 0.5 / 1.0, which brings the high to 1. The smaller factor wins when both ends are out of
    // range.
    if (low < 0 && low < gray) factor = gray / (gray - low);
    if (high > 1 && high > gray) factor = std::min(factor, (1 - gray) / (high - gray));
    return factor == 1 ? color : scaleChroma(color, gray, factor);
}

Rgb YRipBlendSetLum(Rgb color, const Rgb& model) {
    const float shift = luminosity({model[0] - color[0], model[1] - color[1], model[2] - color[2]});
    for (float& component : color) component += shift;
    return clipColor(color, luminosity(model));
}

Rgb YRipBlendSetSat(const Rgb& color, const Rgb& model) {
    const float chroma = saturation(color);
    // A gray has no hue to stretch, and its zero chroma cannot be a divisor.
    if (chroma == 0) return color;
    const float gray = luminosity(color);
    return clipColor(scaleChroma(color, gray, saturation(model) / chroma), gray);
}

Rgb blendRgb(const Rgb& source, const Rgb& backdrop, BlendMode mode) {
    switch (mode) {
        // Luminosity is set first and survives the second step, which scales about it. The result
        // has the hue of the source with the backdrop's saturation and luminosity.
        case BlendMode::Hue: return YRipBlendSetSat(YRipBlendSetLum(source, backdrop), backdrop);
        case BlendMode::Saturation: return YRipBlendSetSat(backdrop, source);
        case BlendMode::Color: return YRipBlendSetLum(source, backdrop);
        default: return YRipBlendSetLum(backdrop, source);
    }
}

void blendNonSeparable(const BlendOperands& row, BlendMode mode, int32_t components) {
    // This is the whole result below three components, and the value that a fourth keeps. It is
    // written before the operands are read, so `result` must not share memory with the operand
    // that is not copied.
    std::copy_n(mode == BlendMode::Luminosity ? row.source : row.backdrop, row.count, row.result);
    if (components < 3) return;
    const auto toRgb = [](const uint16_t* c) { return Rgb{c[0] / 65535.0F, c[1] / 65535.0F, c[2] / 65535.0F}; };
    const auto toComponent = [](float c) { return static_cast<uint16_t>(std::clamp(c, 0.0F, 1.0F) * 65535.0F + 0.5F); };
    // `count` is in components, not pixels, hence the stride.
    for (int32_t i = 0; i < row.count; i += components)
        std::ranges::transform(blendRgb(toRgb(row.source + i), toRgb(row.backdrop + i), mode), row.result + i,
                               toComponent);
}

void blendEach(BlendOperands row, auto blend) {
    for (int32_t i = 0; i < row.count; ++i)
        row.result[i] = static_cast<uint16_t>(blend(row.source[i], row.backdrop[i]));
}

void blendEach(BlendOperands row, const uint16_t* units, auto blend) {
    for (int32_t i = 0; i < row.count; ++i)
        row.result[i] = static_cast<uint16_t>(blend(row.source[i], row.backdrop[i], units[i]));
}

}  // namespace

void YRipBlendRow(const BlendOperands& row, BlendMode mode, int32_t components) {
    using Value = uint16_t;
    switch (mode) {
        case BlendMode::Normal: return blendEach(row, [](Value s, Value) { return s; });
        case BlendMode::Multiply: return blendEach(row, [](Value s, Value b) { return mul(s, b); });
        case BlendMode::Screen: return blendEach(row, [](Value s, Value b) { return pixel::unite(s, b); });
        case BlendMode::Overlay: return blendEach(row, [](Value s, Value b) { return hardLight(b, s); });
        case BlendMode::Darken: return blendEach(row, [](Value s, Value b) { return std::min(s, b); });
        case BlendMode::Lighten: return blendEach(row, [](Value s, Value b) { return std::max(s, b); });
        case BlendMode::ColorDodge: return blendEach(row, [](Value s, Value b) { return colorDodge(s, b, one); });
        case BlendMode::ColorBurn: return blendEach(row, [](Value s, Value b) { return colorBurn(s, b, one); });
        case BlendMode::HardLight: return blendEach(row, [](Value s, Value b) { return hardLight(s, b); });
        case BlendMode::SoftLight: return blendEach(row, [](Value s, Value b) { return softLight(s, b); });
        case BlendMode::Difference: return blendEach(row, [](Value s, Value b) { return s > b ? s - b : b - s; });
        case BlendMode::Exclusion: return blendEach(row, [](Value s, Value b) { return exclusion(s, b); });
        case BlendMode::Hue:
        case BlendMode::Saturation:
        case BlendMode::Color:
        case BlendMode::Luminosity: return blendNonSeparable(row, mode, components);
    }
}

void YRipBlendRowScaled(const BlendOperands& row, const uint16_t* units, BlendMode mode) {
    switch (mode) {
        // Each value is measured against its own unit: with a unit of 30000, source 20000 and
        // backdrop 10000 already reach it and dodge gives 30000, not 65535.
        case BlendMode::ColorDodge: return blendEach(row, units, colorDodge);
        case BlendMode::ColorBurn: return blendEach(row, units, colorBurn);
        default: return YRipBlendRow(row, mode, 1);  // these commute with scaling
    }
}

}  // namespace nimbrel
