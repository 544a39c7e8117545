// From the colours of the content's graphics state to the paints of a renderer.
#pragma once

#include "content/draw/painter.h"

namespace nimbrel {

inline const ContentColor& colorOf(const QDContentGState& state, PaintSide side) {
    return side == PaintSide::Fill ? state.fill : state.stroke;
}

inline uint32_t dirtyBitOf(PaintSide side) { return side == PaintSide::Fill ? dirty::FillColor : dirty::StrokeColor; }

/// The dirty bits of the colours that a text rendering mode paints with.
inline uint32_t colorsOfTextMode(TextMode mode) {
    constexpr uint32_t byPainting[] = {dirty::FillColor, dirty::StrokeColor, dirty::Colors, 0};
    return byPainting[int32_t(paintingOf(mode))];
}

/// The colour itself; for a pattern, the one in its underlying space.
ContentColor solidColorOf(const ContentColor& color);

struct ParsedColor {
    const QCColorSpaceRec* space = nullptr;
    QCColorValue value;
};

/// Parses the solid colour.
ParsedColor parseColor(const ContentColor& color, QCColorContext* context);

bool QDPatternIsTiling(const ContentColor& color);

/// The cell of a tiling pattern, with a matrix into the default space of the stream that is being played.
YRipPatternCellDesc QDPatternGetCellDesc(const ContentColor& color);

void QDDrawSetColor(const Painter& painter, const ContentColor& color, PaintSide side, ReplacementMode replacement);

/// Covers the page with the paper of the colour-replacement preference.
void QDDrawFillBackground(YRipRenderer& renderer);

}  // namespace nimbrel
