// The painter's callbacks for text.
#include <nimbrel/drawing.h>

#include "content/draw/colours.h"
#include "content/draw/sync.h"
#include "content/draw/type3.h"
#include "fonts/text/text_show.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

// Gathers what showing needs from the state and the recorded element. The codes, positions, widths
// and glyphs are views, so the element must outlive the run. Positions hold one entry more than
// codes: 3 codes come with 4 positions.
QDTextRun runOf(const QDContentGState& state, const TextElement& text, TextMode mode) {
    const size_t count = text.count;
    int32_t ligatures = 0;
    for (const GlyphRun& run : text.runs) ligatures += run.ligatures;
    return {.font = state.font,
            .fontSize = state.fontSize,
            .horizScale = state.horizScale,
            .rise = state.rise,
            .renderMode = mode,
            .textMatrix = toReal(state.textMatrixReal),
            .ctm = toReal(state.ctmReal),
            .origin = text.textPos,
            .codes = {text.codes, count},
            .positions = {text.positions, count + 1},
            .widths = {text.widths, count},
            .glyphAtoms = {text.glyphs, count},
            .vertical = text.vertical,
            .ligatureCount = ligatures};
}

}  // namespace

void Painter::beginText() { YRipTextBegin(renderer, TextMode::Fill); }

void Painter::endText() { YRipTextEnd(renderer); }

PlayResult Painter::showText(const QDPlayStep& step, Play play) {
    TextMode mode = QDContentEffectiveTextMode(play.passMode, TextMode{step.state.renderMode});
    const bool isType3 = step.state.font->subtype == atom::Type3;
    // Type 3 text never adds to the text clip, whatever its mode says.
    const bool clipsHere = clips(mode) && !isType3;
    if (play.playFlags & QDDrawNoText) {
        // What is painted in the shape of letters is text too.
        if (clipsHere) renderer.text.clipsAtEnd = true;
        return PlayResult::Continue;
    }
    // Hidden text must still clip what follows, so a clipping mode is cut down to ClipOnly; the
    // rest becomes Invisible and returns on the next line.
    if (!session.contentShows()) mode = clipsHere ? TextMode::ClipOnly : TextMode::Invisible;
    if (mode == TextMode::Invisible) return PlayResult::Continue;

    // The fill colour is enough for Type 3, as an uncoloured glyph strokes with it too.
    const SyncNeeds needs{isType3 ? dirty::FillColor : colorsOfTextMode(mode), ReplacementMode::Text};
    // This must precede the Type 3 branch, where an uncoloured glyph copies the fill paint
    // straight from the renderer.
    QDDrawSyncState(*this, step.state, play.resources, needs);

    const auto& text = step.element.as<TextElement>();
    checkTime();
    if (!isType3) {
        renderer.text.mode = mode;
        // No path but those of glyphs joins the text clip.
        const ScopeExit resetMode([&] { renderer.text.mode = TextMode::Fill; });
        QDTextShow(runOf(step.state, text, mode), renderer, session.fonts);
        if (clipsHere) renderer.text.clipsAtEnd = true;
    } else if (paintingOf(mode) != TextMode::Invisible) {
        // Reached only when something is left to paint once clipping is set aside.
        QDDrawType3Text(*this, step.state, text, play.resources);
    }
    return PlayResult::Continue;
}

}  // namespace nimbrel
