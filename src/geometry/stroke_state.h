// The line parameters of the graphics state, and what they come to on the device.
#pragma once

#include "geometry/matrix.h"

#include <array>
#include <span>

namespace nimbrel {

/// Numbered as in PDF. Any other value acts as Square.
enum class LineCap : int32_t { Butt = 0, Round = 1, Square = 2 };

/// Numbered as in PDF. Any other value acts as Miter.
enum class LineJoin : int32_t { Miter = 0, Round = 1, Bevel = 2 };

/// The part of the graphics state that shapes a stroke.
struct StrokeState {
    static constexpr size_t maxDashCount = 10;

    FloatMatrix ctm;  ///< user space to device pixels
    float lineWidth = 1;
    LineCap lineCap = LineCap::Butt;
    LineJoin lineJoin = LineJoin::Miter;
    float miterLimit = 10;
    std::array<float, maxDashCount> dash{};
    size_t dashCount = 0;
    float dashPhase = 0;

    std::span<const float> dashPattern() const { return {dash.data(), dashCount}; }
};

/// The device widths up to which a line counts as thin. They are given.
namespace thinLine {
inline constexpr double aliased = 1.5;
inline constexpr double antialiased = 0.25;
inline constexpr double halfPixel = 0.5;
}  // namespace thinLine

/// The length in pixels of `width` user units, along the axis that the CTM stretches most.
double YRipDeviceLineWidth(const StrokeState& state, float width);

inline bool YRipLineIsThin(const StrokeState& state, double threshold) {
    return YRipDeviceLineWidth(state, state.lineWidth) <= threshold;
}

/// Makes the line half a pixel wide.
void YRipSetHalfPixelWidth(StrokeState& state);

/// How many pixels a stroke can stand out from its path, with miter tips and the corners of square caps.
double strokeReach(const StrokeState& state);

/// Whether the pattern has no gap that the device can show, so that the line is stroked solid.
bool YRipDashIsInvisible(const StrokeState& state, bool antialias);

}  // namespace nimbrel
