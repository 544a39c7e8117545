// Fixed-point scalars: arithmetic, conversions and decimal text.
#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "geometry/public_types.h"
#include "support/format.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

// Stands for a division by zero and for numbers that are out of range or NaN.
constexpr QUFixed unrepresentable = INT32_MIN;
constexpr double largestWhole = 32767;
constexpr int mostDecimals = 9;
constexpr double tenths[] = {1, 0.1, 0.01, 0.001, 0.0001, 1e-5, 1e-6, 1e-7, 1e-8, 1e-9};

/// The point and the decimals of a fraction that is already rounded; nothing when they are all zero.
std::string fractionText(double fraction, int decimals) {
    uint32_t digits = 0;
    int count = 0;
    while (count < decimals) {
        fraction *= 10;
        digits = uint32_t(fraction);
        // Stops once the rest is below a tenth of the last decimal asked for. The test itself
        // raises the count, so that it matches the digits on either way out.
        if (fraction - digits < tenths[decimals - count++]) break;
    }
    if (digits == 0) return "";
    for (; digits % 10 == 0; --count) digits /= 10;
    std::string text = std::to_string(digits);
    // Restores the zeros that the integer lost: digits 5 with a count of 2 become .05.
    return text.insert(0, count - text.size(), '0').insert(0, ".");
}

}  // namespace

// 40000 becomes 32767.0 here, but INT32_MAX in QURealToFixedClamped.
QUFixed QUDoubleToFixedClamped(double value) { return FloatToQUFixed(std::clamp(value, -largestWhole, largestWhole)); }

QUFixed QURealToFixedClamped(float value) {
    return value > largestWhole ? INT32_MAX : value < -largestWhole ? INT32_MIN : FloatToQUFixed(value);
}

}  // namespace nimbrel

using namespace nimbrel;

// The product needs 64 bits, since 2.0 times 2.0 is already 2^34 before the division.
QUFixed QUFixedMul(QUFixed x, QUFixed y) { return QUFixed(int64_t(x) * y / QUFixedOne); }

QUFixed QUFixedDiv(QUFixed x, QUFixed y) {
    return y == 0 ? unrepresentable : FloatToQUFixed(QUFixedToFloat(x) / QUFixedToFloat(y));
}

float QUFixedToFloat(QUFixed value) { return toFloat(value); }

QUFixed FloatToQUFixed(double value) {
    // Rounds halves away from zero, as the cast truncates: -0.1 gives -6554.1 and so -6554. NaN
    // fails the comparison below.
    const double scaled = value * 65536 + (value >= 0 ? 0.5 : -0.5);
    return std::abs(scaled) < 0x1p31 ? QUFixed(scaled) : unrepresentable;
}

QUFixed QUCStringToFixed(const char* text) {
    if (!text) return 0;
    // from_chars accepts neither leading space nor a plus sign. It leaves the value at 0 when it
    // can read no number, and text after the number is ignored.
    text += std::strspn(text, " \t\n\v\f\r");
    if (*text == '+') ++text;
    double value = 0;
    std::from_chars(text, text + std::strlen(text), value);
    return FloatToQUFixed(value);
}

void QUFixedToCString(QUFixed value, char* buffer, int32_t size, int16_t decimals) {
    // Half a unit of the last decimal, and of the value itself. The numbers are given.
    constexpr uint32_t halves[mostDecimals + 1] = {32768, 3276, 327, 32, 3};
    constexpr double halfUnit = 7.62939e-6;
    const int count = std::clamp<int>(decimals, 0, mostDecimals);
    // Rounding before the split lets a carry reach the whole part: 1.999 with two decimals is
    // 131006 + 327, or 2 and 261/65536, which prints as 2.
    const uint32_t magnitude = uint32_t(value < 0 ? fixedNegate(value) : value) + halves[count];
    const uint32_t fraction = magnitude & 0xFFFF;
    const std::string text = (value < 0 ? "-" : "") + std::to_string(magnitude >> 16) +
                             (fraction ? fractionText(fraction / 65536.0 + halfUnit, count) : "");
    copyToBuffer(text, buffer, size);
}
