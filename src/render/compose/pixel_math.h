#pragma once

// Compositing arithmetic: 16-bit fractions in which 65535 stands for 1.0, with truncating division.

#include <algorithm>
#include <array>
#include <cstdint>

#include "raster/surfaces/samples.h"

namespace nimbrel::pixel {

inline constexpr uint16_t one = 65535;

constexpr uint16_t complement(uint16_t value) { return static_cast<uint16_t>(~value); }

/// floor(a b / 65535), in 16-bit steps that the compiler turns into vector instructions.
constexpr uint16_t mul(uint32_t a, uint32_t b) {
    const uint32_t left = static_cast<uint16_t>(a);
    const uint32_t right = static_cast<uint16_t>(b);
    const auto high = static_cast<uint16_t>((left * right) >> 16);
    const auto low = static_cast<uint16_t>(left * right);
    return static_cast<uint16_t>(high + (low >= complement(high)));
}

/// a / b as a fraction, at most 1.0; 0 when a is 0.
constexpr uint16_t ratio(uint16_t a, uint16_t b) {
    if (a == 0 || b == one) return a;
    return a >= b ? one : static_cast<uint16_t>(uint32_t{a} * one / b);
}

/// The alpha of two layers together.
constexpr uint16_t unite(uint16_t a, uint16_t b) { return static_cast<uint16_t>(a + b - mul(a, b)); }

/// An opacity of the graphics state as a fraction.
constexpr uint16_t fromOpacity(float opacity) {
    return opacity > 0 ? static_cast<uint16_t>(std::min(opacity, 1.0F) * 65535.0) : uint16_t{0};
}

/// 255 / b in 16.16, rounded up, which keeps quotient() exact for every pair of bytes.
inline constexpr auto YRipQuotientTable = [] {
    std::array<uint32_t, 256> table{};
    for (uint32_t b = 1; b < table.size(); ++b) table[b] = ((255U << 16) + b - 1) / b;
    return table;
}();

/// floor(255 a / b), and 0 when b is 0.
constexpr uint32_t quotient(uint8_t a, uint8_t b) { return (a * YRipQuotientTable[b]) >> 16; }

/// The straight colour of a premultiplied component.
constexpr uint8_t unpremultiply(uint8_t component, uint8_t alpha) {
    return static_cast<uint8_t>(std::min(quotient(component, alpha), 255U));
}

}  // namespace nimbrel::pixel
