#include "content/graphics_state.h"

namespace nimbrel {

QDContentGStateStack::QDContentGStateStack(const QDContentGState* source) {
    constexpr size_t usualDepth = 4;
    states_.reserve(usualDepth);
    if (!source) {
        states_.emplace_back();
        return;
    }
    QDContentGState& state = states_.emplace_back(*source);
    state.ctmReal = {};
    state.lastExtGState = {};
}

void QDContentGStateStack::pop() {
    if (depth() == 0) return;
    // Marked content need not nest with q and Q.
    auto ocMarks = std::move(current().ocMarks);
    states_.pop_back();
    current().ocMarks = std::move(ocMarks);
}

YRipMatrix QDTextRenderMatrix(const QDContentGState& state, QUFixedPoint textPos) {
    const YRipMatrix glyphToText = {.a = state.fontSize * toFloat(state.horizScale),
                                    .d = state.fontSize,
                                    .e = toFloat(textPos.h),
                                    .f = toFloat(textPos.v) + toFloat(state.rise)};
    return YRipMatrixConcat(YRipMatrixConcat(glyphToText, state.textMatrixReal), state.ctmReal);
}

void QDTextAdvance(const QDContentGState& state, QUFixedPoint& textPos, QUFixed dx, QUFixed dy) {
    const double size = state.fontSize;
    textPos.h = QUDoubleToFixedClamped((textPos.h + dx * size * toFloat(state.horizScale)) / QUFixedOne);
    textPos.v = QUDoubleToFixedClamped((textPos.v + dy * size) / QUFixedOne);
}

}  // namespace nimbrel
