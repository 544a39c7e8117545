#pragma once

// The blend functions B(Cb, Cs) of ISO 32000-1, 11.3.5, on 16-bit components.

#include <cstdint>

#include "render/frontend/blend_mode.h"

namespace nimbrel {

/// The components of a run of pixels, one pixel after the other.
struct BlendOperands {
    uint16_t* result;
    const uint16_t* source;
    const uint16_t* backdrop;
    int32_t count;  ///< of components in all
};

/// Blends straight colours of `components` components. The non-separable modes work on the first three; any
/// further one, and all of a colour with fewer, is the backdrop's, or for Luminosity the source's.
void YRipBlendRow(const BlendOperands& row, BlendMode mode, int32_t components);

/// Blends components that are premultiplied by their entry in `units`, giving results that are too.
/// Only for the modes of blendsScaled().
void YRipBlendRowScaled(const BlendOperands& row, const uint16_t* units, BlendMode mode);

/// Whether the mode can work on premultiplied values as they are.
constexpr bool blendsScaled(BlendMode mode) {
    return mode == BlendMode::Darken || mode == BlendMode::Lighten || mode == BlendMode::ColorDodge ||
           mode == BlendMode::ColorBurn || mode == BlendMode::Difference;
}

}  // namespace nimbrel
