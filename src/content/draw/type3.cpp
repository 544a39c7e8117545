/*
 * Paints Type 3 text by running the content stream of each glyph through a nested painter. The
 * text's matrix is worked out once and then moved along the line for each glyph. Depending on the
 * glyph, the nested stream starts either with the text's fill colour for everything or with
 * default colours and the text's opacity. The renderer is shared with the invoking painter, so its
 * state is saved around each glyph, and it must already hold the text's fill.
 */
#include "content/draw/type3.h"

#include "fonts/font_record.h"

namespace nimbrel {
namespace {

// Looks at the scaling and turning part alone: 32767 passes, 32768 does not, and the offsets are
// not checked.
bool hasSaneScale(const FloatMatrix& m) {
    constexpr float largest = 32767;
    return std::max({std::abs(m.a), std::abs(m.b), std::abs(m.c), std::abs(m.d)}) <= largest;
}

/// An uncoloured glyph also strokes with the text's fill.
QDContentGState startUncoloredGlyph(YRipRenderer& renderer, QDContentGState state) {
    // The paint is copied inside the renderer and the colour bits are cleared below, so that the
    // next sync does not hand the colours over again.
    renderer.state.strokePaint = renderer.state.fillPaint;
    renderer.state.strokeAlpha = renderer.state.fillAlpha;
    state.stroke = state.fill;
    state.strokeAlpha = state.fillAlpha;
    state.dirty &= ~dirty::Colors;
    state.font = nullptr;
    return state;
}

/// A coloured glyph has its own colours and lines, but is as opaque as the text.
QDContentGState startColoredGlyph(const QDContentGState& textState) {
    // The dirty bits make the first sync replace the text's colours and lines in the renderer by
    // these defaults.
    return {.dirty = dirty::Initially | dirty::ExtGState,
            .fillAlpha = textState.fillAlpha,
            .strokeAlpha = textState.strokeAlpha,
            .blendMode = textState.blendMode};
}

void QDDrawType3Glyph(const Painter& invoker, const QDContentGState& textState, const GlyphProgram& glyph,
                      QabObj resources, const FloatMatrix& glyphMatrix) {
    if (!invoker.running.mayInvoke(glyph.stream)) return;

    Painter painter(invoker, glyph.stream, invoker.renderer, {.isGlyph = true});
    painter.save();
    // Undoes the save on every way out. The start state is made after the save, because an
    // uncoloured glyph alters the renderer.
    const ScopeExit restore([&] { painter.restore(); });
    const QDContentGState state =
        glyph.uncoloured ? startUncoloredGlyph(painter.renderer, textState) : startColoredGlyph(textState);
    QDContentContext context({.doc = painter.session.doc,
                              .data = glyph.bytes,
                              .resources = resources,
                              .baseState = &state,
                              .measuresAfresh = true,
                              .recorded = &painter.session.nesting.recorded,
                              .stream = glyph.stream},
                             painter);
    context.setBaseMatrix(glyphMatrix);
    context.execute(noTimeLimit, painter.session.poll);
}

}  // namespace

void QDDrawType3Text(const Painter& painter, const QDContentGState& state, const TextElement& text,
                     QabObj pageResources) {
    const FloatMatrix textToPage = QDTextRenderMatrix(state, text.textPos);
    // The font's matrix comes first, taking glyph units to em; the text matrix then applies size,
    // position and CTM.
    const FloatMatrix glyphToPage = toMatrix(state.font->fontMatrixReal).then(textToPage);
    if (!hasSaneScale(glyphToPage)) return;

    const QabObj resources = resourcesOf(state.font->fontDict, pageResources);
    for (int32_t i = 0; i < text.count && !painter.session.poll.aborted(); ++i) {
        const auto glyph = glyphProgramOf(state.font, text.glyphs[i]);
        if (!glyph || glyph->bad) continue;
        const float along = toFloat(text.positions[i]);
        // Positions are in em, hence the scale of textToPage and not that of glyphToPage. At size
        // 12 with plain matrices, a position of 1.5 moves the glyph by 18.
        QDDrawType3Glyph(painter, state, *glyph, resources,
                         offsetMatrix(glyphToPage, along * textToPage.a, along * textToPage.b));
    }
}

}  // namespace nimbrel
