/*
 * Turns the state that operators change into records that elements can share. Operators write
 * through changePaint, which drops the stored record, and forElement interns a new one when next
 * asked. forText builds on that record and scales its line parameters by the CTM.
 */
#include "edit/parse/state.h"

#include "edit/resources/colour_space.h"

namespace nimbrel {
namespace {

/// By how much the lines of text are widened. A CTM that hardly differs from the identity counts as that.
double lineScaleOf(const FloatMatrix& ctm) {
    constexpr double tolerance = 1e-6;
    const double scale = (ctm.xScale() + ctm.yScale()) / 2;
    // Unequal scales are averaged: 2 and 4 give 3, so a line width of 1 becomes 3.
    return std::abs(scale - 1) <= tolerance ? 1 : scale;
}

}  // namespace

QDEParseGState::QDEParseGState(QDEColorSpaceRec* gray) : paint_(initialGState(gray)) {}

QDETextState QDEParseGState::textForElement() const {
    QDETextState state = text;
    state.fontSize = QUDoubleToFixedClamped(fontSize);
    state.charSpacing = QUDoubleToFixedClamped(charSpacing);
    state.wordSpacing = QUDoubleToFixedClamped(wordSpacing);
    state.rise = QUDoubleToFixedClamped(rise);
    return state;
}

const GStatePtr& QDEParseGState::forElement() {
    if (!forElements_) forElements_ = QDEGStateIntern(paint_);
    return forElements_;
}

const GStatePtr& QDEParseGState::forText() {
    const double scale = lineScaleOf(ctm);
    if (scale == 1) return forElement();
    // changePaint leaves `forText_` alone. A change shows here instead, as forElement then returns
    // another record than `unscaled_`.
    if (forText_ && unscaled_ == forElement() && lineScale_ == scale) return forText_;

    GState state = paint_;
    state.lineWidth = contentLength(state.lineWidth * scale);
    state.dash.phase = contentLength(state.dash.phase * scale);
    for (double& length : state.dash.lengths) length = contentLength(length * scale);
    forText_ = QDEGStateIntern(state);
    unscaled_ = forElement();
    lineScale_ = scale;
    return forText_;
}

}  // namespace nimbrel
