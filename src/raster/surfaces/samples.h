// The 8-bit samples of rasters, and the 16-bit components of colours. In both, the largest value stands for 1.0.
#pragma once

#include <cstdint>

namespace nimbrel {

/// The component for a sample, so that 255 becomes 65535.
constexpr uint16_t widen(uint8_t sample) { return static_cast<uint16_t>(sample * 257); }

/// The sample for a component, without rounding.
constexpr uint8_t highByte(uint32_t component) { return static_cast<uint8_t>(static_cast<uint16_t>(component) >> 8); }

/// The product of two samples, rounded down.
constexpr uint8_t scaleSample(int32_t sample, int32_t factor) {
    return static_cast<uint8_t>(static_cast<uint16_t>(sample * factor) / 255);
}

}  // namespace nimbrel
