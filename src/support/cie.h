// The CIE formulas that both the drawing of colours and the palettes for hosts are worked out with.
#pragma once

#include <array>

namespace nimbrel {

/// The function g of ISO 32000-1, 8.6.5.4, which leads from L*a*b* towards XYZ.
constexpr double QCLabFInverse(double t) { return t >= 6.0 / 29 ? t * t * t : (t - 4.0 / 29) * (108.0 / 841); }

/// To the primaries of sRGB, before any gamma.
constexpr std::array<double, 3> xyzToLinearRGB(double x, double y, double z) {
    return {3.240479 * x - 1.53715 * y - 0.498535 * z,    //
            -0.969256 * x + 1.875992 * y + 0.041556 * z,  //
            0.055648 * x - 0.204043 * y + 1.057311 * z};
}

}  // namespace nimbrel
