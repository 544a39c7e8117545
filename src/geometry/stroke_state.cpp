/*
 * Measures strokes in pixels, by scaling user-space widths with the CTM, to find how far they
 * reach and whether dash gaps show.
 */
#include "geometry/stroke_state.h"

#include <numbers>

namespace nimbrel {
namespace {

/// The longest that a line of one user unit can be in pixels. A skewed matrix stretches some lines more than either
/// axis.
double largestStretch(const FloatMatrix& m) {
    // This is the larger singular value. For a = c = d = 1, b = 0 it gives 1.618, though the axes
    // stretch by only 1 and 1.414.
    return (std::hypot(m.a + m.d, m.b - m.c) + std::hypot(m.a - m.d, m.b + m.c)) / 2;
}

}  // namespace

double YRipDeviceLineWidth(const StrokeState& state, float width) {
    if (std::abs(width) <= negligible) return 0;
    return width * std::max(state.ctm.xScale(), state.ctm.yScale());
}

void YRipSetHalfPixelWidth(StrokeState& state) {
    const double unit = YRipDeviceLineWidth(state, 1);
    // A CTM that flattens everything leaves the width unchanged, which avoids dividing by zero.
    if (unit > negligible) state.lineWidth = static_cast<float>(thinLine::halfPixel / unit);
}

double strokeReach(const StrokeState& state) {
    const bool squareCaps = state.lineCap != LineCap::Butt && state.lineCap != LineCap::Round;
    const bool miterJoins = state.lineJoin != LineJoin::Round && state.lineJoin != LineJoin::Bevel;
    // The corner of a square cap lies sqrt(2) half widths from the line's end.
    double factor = squareCaps ? std::numbers::sqrt2 : 1;
    if (miterJoins) factor = std::max<double>(factor, state.miterLimit);
    return factor * std::abs(state.lineWidth) * largestStretch(state.ctm) / 2;
}

bool YRipDashIsInvisible(const StrokeState& state, bool antialias) {
    // A single entry serves as both dash and gap. Without entries the gap is 0, which counts as
    // invisible.
    float widestGap = state.dashCount == 1 ? state.dash[0] : 0;
    for (size_t gap = 1; gap < state.dashCount; gap += 2) widestGap = std::max(widestGap, state.dash[gap]);
    const double smallestVisible = antialias ? 0.5 : 0.75;  // given
    return !(YRipDeviceLineWidth(state, widestGap) >= smallestVisible);
}

}  // namespace nimbrel
