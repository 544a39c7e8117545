/*
 * Implements the stack of graphics states and the arithmetic of text positions. A nested stream
 * starts from a copy of its invoker's state, and text matrices are built from whichever state is
 * passed in.
 */
#include "content/graphics_state.h"

#include <algorithm>

namespace nimbrel {

// Full components are white in gray and RGB, zero ones in CMYK: 1 1 1 and 0 0 0 0. Other families
// always give false.
bool ContentColor::isWhite() const {
    const bool additive = family == atom::DeviceGray || family == atom::DeviceRGB;
    if (!additive && family != atom::DeviceCMYK) return false;
    return std::ranges::all_of(components(), [&](QUFixed value) { return value == (additive ? QUFixedOne : 0); });
}

QDContentGStateStack::QDContentGStateStack(const QDContentGState* source) {
    constexpr size_t usualDepth = 4;
    states_.reserve(usualDepth);
    if (!source) {
        states_.emplace_back();
        return;
    }
    QDContentGState& state = states_.emplace_back(*source);
    state.ctmReal = state.baseMatrix = {};
    state.lastExtGState = {};
}

void QDContentGStateStack::pop() {
    if (depth() == 0) return;
    // Marked content need not nest with q and Q.
    auto ocMarks = std::move(current().ocMarks);
    // The marks are carried over to the state below, so a Q neither closes nor reopens a sequence.
    states_.pop_back();
    current().ocMarks = std::move(ocMarks);
}

FloatMatrix QDTextRenderMatrix(const QDContentGState& state, QURealPoint textPos) {
    const FloatMatrix glyphToText = {.a = state.fontSize * toFloat(state.horizScale),
                                     .d = state.fontSize,
                                     .e = textPos.x,
                                     .f = textPos.y + state.rise};
    return glyphToText.then(state.textMatrixReal).then(state.ctmReal);
}

void QDTextAdvance(const QDContentGState& state, QURealPoint& textPos, QUFixed dx, QUFixed dy) {
    // Only the horizontal move is scaled by horizScale: at size 10 and half scale, 0.6 em advances
    // by 3.
    textPos.x += toFloat(dx) * state.fontSize * toFloat(state.horizScale);
    textPos.y += toFloat(dy) * state.fontSize;
}

}  // namespace nimbrel
