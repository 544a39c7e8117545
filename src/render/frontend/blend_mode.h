#pragma once

#include <cstdint>

namespace nimbrel {

/// In the order of ISO 32000-1, 11.3.5.
enum class BlendMode : uint8_t {
    Normal,
    Multiply,
    Screen,
    Overlay,
    Darken,
    Lighten,
    ColorDodge,
    ColorBurn,
    HardLight,
    SoftLight,
    Difference,
    Exclusion,
    Hue,
    Saturation,
    Color,
    Luminosity,
};

}  // namespace nimbrel
