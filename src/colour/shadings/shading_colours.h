// The colours of a shading in the space of its target.
#pragma once

#include "colour/colour_transform.h"
#include "colour/shadings/shading.h"

namespace nimbrel {

/// Components that the target does not have are 0.
using TargetColor = std::array<uint16_t, 4>;
using TargetPixel = std::array<uint8_t, 4>;

inline TargetPixel pixelOf(const TargetColor& color) {
    return {highByte(color[0]), highByte(color[1]), highByte(color[2]), highByte(color[3])};
}

/// Whether no component differs by more than `tolerance` among the colours.
bool agreeWithin(std::span<const TargetColor> colors, int32_t tolerance);

TargetColor averageOf(std::span<const TargetColor> colors);

/// The colour at (u, v) in a unit square whose corners have the colours (0, 0), (1, 0), (0, 1) and (1, 1).
TargetColor YRipShadingBilerpColor(double u, double v, const std::array<TargetColor, 4>& corners);

/// The colour that the results of a shading's functions stand for.
QCColorValue shadingColorFrom(std::span<const QUFixed> outputs, const QCColorSpaceRec& space);

/// The colour that a shading's functions give for their inputs, in the shading's space.
QCColorValue YRipShadingEvalColor(const YRipShading& shading, std::span<const QUFixed> inputs);

class ShadingColors {
public:
    /// All that the converted colours depend on. Those of one render serve the next while this stays the same.
    struct Conditions {
        const QCColorSpaceRec* target = nullptr;  ///< null when only a mask is painted
        float smoothness = 0;
        std::optional<TransferTables> transfer;

        bool operator==(const Conditions&) const = default;
    };

    ShadingColors(const YRipShading& shading, const ShadingOptions& options, const QCColorSpaceRec* target);

    const Conditions& conditions() const { return conditions_; }

    /// The difference in a component that counts as invisible.
    int32_t tolerance() const;

    /// Takes a colour of the shading's space through the transform and the transfer functions.
    TargetColor convert(const QCColorValue& color) const;

    TargetColor at(double t) const;
    TargetColor at(FloatPoint point) const;

private:
    const YRipShading& shading_;
    Conditions conditions_;
    QCColorTransform transform_;
};

/// Converted colours that are kept from one render to the next.
template <class Colors>
class KeptColors {
public:
    /// The colours for this render; `convert` makes them anew when the conditions have changed.
    template <class Convert>
    const Colors& get(const ShadingColors& colors, Convert convert) {
        if (conditions_ != colors.conditions()) {
            colors_ = convert();
            conditions_ = colors.conditions();
        }
        return colors_;
    }

    void forget() { conditions_.reset(); }

private:
    std::optional<ShadingColors::Conditions> conditions_;
    Colors colors_;
};

}  // namespace nimbrel
