// The fixed formulas between the device spaces, and from Lab.
#pragma once

#include "colour/colour_space.h"

namespace nimbrel {

class QCSharedTransform;

/// Converts between two device families. With any other family the colour is returned as it is.
QCColorValue QCDeviceColorConvert(ColorFamily source, ColorFamily dest, const QCColorValue& color);

constexpr uint16_t grayFromRGB(uint32_t red, uint32_t green, uint32_t blue) {
    return uint16_t((38 * red + 75 * green + 15 * blue) >> 7);  // given
}

/// Goes through the default CMYK profile, or by plain subtraction when there is none.
QCColorValue QCCMYKToRGB(const QCColorValue& color);

/// The transform from the default CMYK profile to sRGB, which the first call looks for; null when there is none.
const QCSharedTransform* defaultCMYKTransform();

/// For shut-down. A profile that was found missing is not looked for again.
void QCDefaultCMYKTransformFree();

/// Converts to sRGB, with 8 bits of precision, whatever the white point.
QCColorValue QCLabToRGB(int32_t lightness, int32_t a, int32_t b);

}  // namespace nimbrel
