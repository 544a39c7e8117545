#include "fonts/engine/face_scale.h"

#include "support/checked.h"

namespace nimbrel {
namespace {

/// Larger glyphs are loaded at this size and enlarged by the residual matrix.
constexpr double largestPixelSize = 2000;
/// Smaller ones are reduced to their exact size from this one: the fraction of a pixel is much of their ink.
constexpr double smallestPixelSize = 6;

double length(double x, double y) { return std::sqrt(x * x + y * y); }

/// Entries below a 4096th of a pixel per em are rounding noise.
bool isZero(double entry) { return std::abs(entry) * 2048 < 0.5; }  // given

int32_t fixed(double value) { return saturate(value * QUFixedOne); }
/// Rounds up only from 0.7: a glyph that is a little small reads better than one that runs into its neighbours.
uint32_t wholePixels(double size) { return uint32_t(size + 0.3); }  // given

int32_t fixedSign(double value) { return isZero(value) ? 0 : fixed(value < 0 ? -1 : 1); }

}  // namespace

bool QDFontMatrixAspectOK(const FloatMatrix& m) {
    constexpr double widestAspect = 300, narrowestAspect = 0.003;  // given
    const double first = length(m.a, m.b), second = length(m.c, m.d);
    return second * QUFixedOne >= 1 && first / second <= widestAspect && first / second >= narrowestAspect;
}

FloatPoint QDFontMatrixScaleFactors(const FloatMatrix& m) {
    return {std::max(1.0, length(m.a, m.c)), std::max(1.0, length(m.b, m.d))};
}

FaceScale splitGlyphMatrix(const FloatMatrix& m) {
    const double xx = m.a, xy = m.c, yx = -m.b, yy = -m.d;
    const double sx = length(xx, xy), sy = length(yx, yy), ratio = sx / sy;
    const bool skewed = !isZero(xy) || !isZero(yx);
    // Whether both axes are scaled alike enough for whole pixel sizes to stand for them.
    const bool even = skewed ? ratio > 0.99 && ratio <= 1.01 : ratio > 0.5 && ratio <= 2.0;  // given
    const bool alongAxes = !skewed || (isZero(xx) && isZero(yy));

    FaceScale scale;
    if (even && alongAxes && std::min(sx, sy) >= smallestPixelSize && std::max(sx, sy) <= largestPixelSize) {
        scale = {wholePixels(sx), wholePixels(sy), {fixedSign(xx), fixedSign(xy), fixedSign(yx), fixedSign(yy)}};
    } else {
        const auto size = uint32_t(std::clamp(std::min(sx, sy), smallestPixelSize, largestPixelSize));
        scale = {size, size, {fixed(xx / size), fixed(xy / size), fixed(yx / size), fixed(yy / size)}};
    }
    return scale;
}

}  // namespace nimbrel
