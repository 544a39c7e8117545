// The transparency model of ISO 32000-1, 11.3 and 11.4, in doubles: the witness for the integer arithmetic.
#pragma once

#include <algorithm>
#include <array>
#include <cmath>

#include "render/compose/blend.h"

namespace nimbrel::test::model {

using Color = std::array<double, 3>;

// Here b is the backdrop and s the source, both from 0 to 1. Modes that work on whole colours are
// handled in blend and would fall to the default here.
inline double blendComponent(BlendMode mode, double b, double s) {
    switch (mode) {
        case BlendMode::Multiply: return b * s;
        case BlendMode::Screen: return b + s - b * s;
        case BlendMode::Overlay: return blendComponent(BlendMode::HardLight, s, b);
        case BlendMode::Darken: return std::min(b, s);
        case BlendMode::Lighten: return std::max(b, s);
        // The test on s avoids a division by zero at full source. For b = 0.3 and s = 0.6 the
        // result is 0.3 / 0.4 = 0.75.
        case BlendMode::ColorDodge: return s < 1 ? std::min(1.0, b / (1 - s)) : 1;
        // A source of 0 is treated apart for the same reason. For b = 0.8 and s = 0.5 the result
        // is 1 - 0.2 / 0.5 = 0.6.
        case BlendMode::ColorBurn: return s > 0 ? 1 - std::min(1.0, (1 - b) / s) : 0;
        case BlendMode::HardLight: return s <= 0.5 ? 2 * b * s : blendComponent(BlendMode::Screen, b, 2 * s - 1);
        case BlendMode::SoftLight: {
            const double lifted = b <= 0.25 ? ((16 * b - 12) * b + 4) * b : std::sqrt(b);
            return s <= 0.5 ? b - (1 - 2 * s) * b * (1 - b) : b + (2 * s - 1) * (lifted - b);
        }
        case BlendMode::Difference: return std::abs(b - s);
        case BlendMode::Exclusion: return b + s - 2 * b * s;
        default: return s;
    }
}

inline double lum(const Color& c) { return 0.3 * c[0] + 0.59 * c[1] + 0.11 * c[2]; }
inline double sat(const Color& c) { return std::ranges::max(c) - std::ranges::min(c); }

inline Color setLum(Color c, double l) {
    const double shift = l - lum(c);
    for (double& v : c) v += shift;
    // The extremes are copied before the loop changes c. If low is negative, the scaling below
    // moves it to exactly 0, and a high above 1 moves to exactly 1, while the luminosity stays at
    // l.
    const auto [low, high] = std::ranges::minmax(c);
    for (double& v : c) {
        if (low < 0) v = l + (v - l) * l / (l - low);
        if (high > 1) v = l + (v - l) * (1 - l) / (high - l);
    }
    return c;
}

inline Color setSat(Color c, double s) {
    const auto [low, high] = std::ranges::minmax(c);
    // The smallest component becomes 0 and the largest s: {0.2, 0.5, 0.8} with s = 0.3 turns into
    // {0, 0.15, 0.3}. A gray has no spread to scale, so it becomes black instead of dividing by
    // zero.
    for (double& v : c) v = high > low ? (v - low) * s / (high - low) : 0;
    return c;
}

inline Color blend(BlendMode mode, const Color& b, const Color& s) {
    switch (mode) {
        case BlendMode::Hue: return setLum(setSat(s, sat(b)), lum(b));
        case BlendMode::Saturation: return setLum(setSat(b, sat(s)), lum(b));
        case BlendMode::Color: return setLum(s, lum(b));
        case BlendMode::Luminosity: return setLum(b, lum(s));
        default:
            return {blendComponent(mode, b[0], s[0]), blendComponent(mode, b[1], s[1]),
                    blendComponent(mode, b[2], s[2])};
    }
}

struct Object {
    Color color;
    double shape = 1;
    double opacity = 1;
    BlendMode mode = BlendMode::Normal;
};

inline double unite(double a, double b) { return a + b - a * b; }

/// One pixel of a group.
struct Group {
    Color backdrop{};
    double backdropAlpha = 0;
    bool knockout = false;
    Color color = backdrop;
    // These two leave out the backdrop and count just what was painted in the group. The full
    // alpha comes from alpha(), which unites ownAlpha with the backdrop's.
    double ownAlpha = 0;
    double ownShape = 0;

    double alpha() const { return unite(backdropAlpha, ownAlpha); }

    Group child(bool isolated, bool childKnockout) const {
        // A knockout parent passes on its own backdrop, not what it has gathered so far. Isolation
        // sets just the alpha to 0, which takes all weight from the colour that is passed along.
        return {knockout ? backdrop : color, isolated ? 0 : knockout ? backdropAlpha : alpha(), childKnockout};
    }

    void paint(const Object& object) {
        const double f = object.shape;
        const double a = f * object.opacity;
        const Color under = knockout ? backdrop : color;
        const double underAlpha = knockout ? backdropAlpha : alpha();
        const double oldAlpha = alpha();
        const Color blended = blend(object.mode, under, object.color);
        // The part f - a is covered by the shape but not painted. It keeps the earlier alpha in an
        // ordinary group and loses it in a knockout group. With ownAlpha 0.6, shape 1 and opacity
        // 0.5 the result is 0.8 or 0.5.
        ownAlpha = (1 - f) * ownAlpha + (f - a) * (knockout ? 0 : ownAlpha) + a;
        ownShape = unite(ownShape, f);
        for (size_t k = 0; k < color.size(); ++k) {
            const double source = (1 - underAlpha) * object.color[k] + underAlpha * blended[k];
            // The sum is weighted by alpha, so it is divided by the new alpha, which already
            // includes this object and has to be above zero. That is why oldAlpha was saved before
            // ownAlpha changed.
            color[k] = ((1 - f) * oldAlpha * color[k] + (f - a) * underAlpha * under[k] + a * source) / alpha();
        }
    }

    Object result(double opacity, BlendMode mode) const {
        Color own = color;
        // This takes the backdrop's share out of the colour, since the parent will mix it in
        // again. With colour 0.5, backdrop 0.3 at alpha 1 and ownAlpha 0.5, the group's own colour
        // is 0.5 + 0.2 * 1 = 0.7.
        for (size_t k = 0; k < own.size(); ++k)
            own[k] += (color[k] - backdrop[k]) * (backdropAlpha / ownAlpha - backdropAlpha);
        // Dividing by ownShape makes shape times opacity equal ownAlpha again in the parent's
        // paint. The group must have painted something, or both divisions here are by zero.
        return {own, ownShape, ownAlpha / ownShape * opacity, mode};
    }
};

}  // namespace nimbrel::test::model
