#include "edit/parse/state.h"

#include "edit/resources/colour_space.h"

namespace nimbrel {
namespace {

/// By how much the lines of text are widened. A CTM that hardly differs from the identity counts as that.
double lineScaleOf(const FloatMatrix& ctm) {
    constexpr double tolerance = 1e-6;
    const double scale = (ctm.xScale() + ctm.yScale()) / 2;
    return std::abs(scale - 1) <= tolerance ? 1 : scale;
}

QUFixed scaled(QUFixed length, double scale) { return QUDoubleToFixedClamped(length * scale / QUFixedOne); }

}  // namespace

QDEParseGState::QDEParseGState(QDEColorSpaceRec* gray) : paint_(initialGState(gray)) {}

void QDEParseGState::setFontSize(float size) {
    fontSize = size;
    text.fontSize = QUDoubleToFixedClamped(size);
    text.setFlags |= QDEFontSizeSet;
}

const GStatePtr& QDEParseGState::forElement() {
    if (!forElements_) forElements_ = QDEGStateIntern(paint_);
    return forElements_;
}

const GStatePtr& QDEParseGState::forText() {
    const double scale = lineScaleOf(ctm);
    if (scale == 1) return forElement();
    if (forText_ && unscaled_ == forElement() && lineScale_ == scale) return forText_;

    QDEGraphicState state = paint_;
    state.lineWidth = scaled(state.lineWidth, scale);
    state.dash.phase = scaled(state.dash.phase, scale);
    for (QUFixed& length : state.dash.lengths) length = scaled(length, scale);
    forText_ = QDEGStateIntern(state);
    unscaled_ = forElement();
    lineScale_ = scale;
    return forText_;
}

}  // namespace nimbrel
