/*
 * Converts colours between gray, RGB and CMYK with fixed arithmetic, and Lab to RGB by way of XYZ.
 * CMYK to RGB is the exception: it prefers a transform built from a CMYK profile and subtracts
 * inks only when there is none. One shared holder keeps that transform from the first request
 * until QCDefaultCMYKTransformFree makes the holder forget it.
 */
#include "colour/device_colour.h"

#include <cmath>

#include "colour/profile_transform.h"
#include "platform/system.h"
#include "support/cie.h"
#include "support/ownership.h"
#include "support/text/code_pages.h"

namespace nimbrel {
namespace {

struct DefaultCMYK : MadeOnce<std::shared_ptr<const QCSharedTransform>> {};

Profile openDefaultCMYKProfile() {
    if (Profile profile = Profile::fromBytes(QUCMYKDataLoad())) return profile;
    for (const char* name : {"USWebCoatedSWOP.icc", "WebCoatedSWOP2006Grade3.icc", "WebCoatedSWOP2006Grade5.icc"})
        if (Profile profile = Profile::fromFile(systemColorDirectory() + "/" + name)) return profile;
    return {};
}

std::shared_ptr<const QCSharedTransform> QCDefaultCMYKTransformBuild() {
    Profile profile = openDefaultCMYKProfile();
    // A profile without four channels also gives null, which sends QCCMYKToRGB to its subtraction;
    // the remaining files are not tried.
    if (!profile || profile.channels() != 4) return nullptr;
    return QCSharedTransform::create(std::move(profile), Profile::sRGB());
}

// The limit matters because ink plus black can exceed fullComponent, and the subtraction would
// then wrap round instead of giving 0.
uint16_t complement(uint32_t amount) { return uint16_t(fullComponent - std::min<uint32_t>(amount, fullComponent)); }

/// Cyan, magenta and yellow darken by 30, 59 and 11 percent, and black dims what they leave.
uint16_t grayFromCMYK(const QCColorValue& color) {
    // The weights add up to 100, so 25500 is 100 times 255 and the sum cannot drop below 0. Full
    // cyan alone leaves 17850, which gives 17850 * 255 / 25500 = 178.
    const int32_t unInked = 25500 - 30 * color.byte(0) - 59 * color.byte(1) - 11 * color.byte(2);
    return widen(uint8_t(unInked * (255 - color.byte(3)) / 25500));
}

/// The transfer curve of IEC 61966-2-1.
double QCSRGBEncode(double linear) {
    return linear <= 0.0031308 ? 12.92 * linear : 1.055 * std::pow(linear, 1 / 2.4) - 0.055;
}

uint16_t componentFromLinear(double linear) {
    const double encoded = linear > 0 ? QCSRGBEncode(linear) : 0;
    // Truncation would turn 0.999 into 254, so values from there on count as full, which also
    // keeps the cast within 8 bits.
    return encoded >= 0.999 ? fullComponent : widen(uint8_t(encoded * 255));  // given
}

}  // namespace

const QCSharedTransform* defaultCMYKTransform() {
    return immortal<DefaultCMYK>().get(QCDefaultCMYKTransformBuild).get();
}

void QCDefaultCMYKTransformFree() { immortal<DefaultCMYK>().forget(); }

QCColorValue QCCMYKToRGB(const QCColorValue& color) {
    if (const QCSharedTransform* transform = defaultCMYKTransform()) return transform->convert(color);
    const uint32_t black = color[3];
    return {complement(color[0] + black), complement(color[1] + black), complement(color[2] + black)};
}

QCColorValue QCDeviceColorConvert(ColorFamily source, ColorFamily dest, const QCColorValue& color) {
    using enum ColorFamily;
    if (source == dest || !isDeviceFamily(source) || !isDeviceFamily(dest)) return color;
    if (source == DeviceGray) {
        if (dest == DeviceRGB) return {color[0], color[0], color[0]};
        return {0, 0, 0, complement(color[0])};
    }
    if (source == DeviceRGB) {
        if (dest == DeviceGray) return {grayFromRGB(color[0], color[1], color[2])};
        return {complement(color[0]), complement(color[1]), complement(color[2]), 0};
    }
    return dest == DeviceGray ? QCColorValue{grayFromCMYK(color)} : QCCMYKToRGB(color);
}

QCColorValue QCLabToRGB(int32_t lightness, int32_t a, int32_t b) {
    // Lightness 100 with a and b at 0 makes fy 1, so X, Y and Z all become 1.
    const double fy = (lightness + 16.0) / 116;
    const double x = QCLabFInverse(fy + a / 500.0);
    const double y = QCLabFInverse(fy);
    const double z = QCLabFInverse(fy - b / 200.0);
    const auto [red, green, blue] = xyzToLinearRGB(x, y, z);
    // The factors bring X = Y = Z = 1 to white. They are given.
    return {componentFromLinear(red * 0.830026f), componentFromLinear(green * 1.05452f),
            componentFromLinear(blue * 1.1003f)};
}

}  // namespace nimbrel
