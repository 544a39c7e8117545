// From the colours of the content's graphics state to the paints of a renderer.
#pragma once

#include "content/draw/painter.h"

namespace nimbrel {

inline const QDContentColor& colorOf(const QDContentGState& state, YRipPaintSide side) {
    return side == YRipPaintSide::Fill ? state.fill : state.stroke;
}

inline uint32_t dirtyBitOf(YRipPaintSide side) {
    return side == YRipPaintSide::Fill ? dirty::FillColor : dirty::StrokeColor;
}

/// The dirty bits of the colours that a text rendering mode paints with.
inline uint32_t colorsOfTextMode(TextMode mode) {
    constexpr uint32_t byPainting[] = {dirty::FillColor, dirty::StrokeColor, dirty::Colors, 0};
    return byPainting[int32_t(paintingOf(mode))];
}

/// The colour itself; for a pattern, the one in its underlying space.
QDContentColor solidColorOf(const QDContentColor& color);

struct ParsedColor {
    const QCColorSpaceRec* space = nullptr;
    QCColorValue value;
};

/// Parses the solid colour.
ParsedColor parseColor(const QDContentColor& color, QCColorContext* context);

bool QDPatternIsTiling(const QDContentColor& color);

/// The cell of a tiling pattern, with a matrix into the default space of the stream that is being played.
YRipPatternCellDesc QDPatternGetCellDesc(const QDContentColor& color);

void QDDrawSetColor(const QDPainter& painter, const QDContentColor& color, YRipPaintSide side,
                    QDReplacementMode replacement);

/// Covers the page with the paper of the colour-replacement preference.
void QDDrawFillBackground(YRipRenderer& renderer);

}  // namespace nimbrel
