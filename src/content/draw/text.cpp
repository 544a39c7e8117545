// The painter's callbacks for text.
#include <nimbrel/drawing.h>

#include "content/draw/colours.h"
#include "content/draw/sync.h"
#include "content/draw/type3.h"
#include "fonts/text/text_show.h"
#include "support/work_budget.h"

namespace nimbrel {
namespace {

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

/// The renderer is in a text mode only while glyphs are shown, so that no other path joins the text clip.
class TextModeScope {
public:
    TextModeScope(YRipRenderer& renderer, TextMode mode) : renderer_(renderer) {
        renderer.text.mode = mode;
        renderer.text.isOpen = true;
    }
    ~TextModeScope() { renderer_.text.mode = TextMode::Fill; }

private:
    YRipRenderer& renderer_;
};

}  // namespace

void Painter::beginText() {
    outerTextAntialias_ = renderer.text.outerAntialias;
    YRipTextBegin(renderer, TextMode::Fill);
}

void Painter::endText() {
    const TextModeScope mode(renderer, TextMode::ClipOnly);
    YRipTextEnd(renderer, std::exchange(textClipPending_, false));
    renderer.text.outerAntialias = outerTextAntialias_;
}

PlayResult Painter::showText(const QDPlayStep& step, Play play) {
    const TextMode mode = QDContentEffectiveTextMode(play.passMode, TextMode{step.state.renderMode});
    if (mode == TextMode::Invisible || play.playFlags & QDDrawNoText || !session.contentShows())
        return PlayResult::Continue;

    const bool isType3 = step.state.font->subtype == atom::Type3;
    const SyncNeeds needs{isType3 ? dirty::FillColor : colorsOfTextMode(mode), ReplacementMode::Text};
    QDDrawSyncState(*this, step.state, play.resources, needs);

    const auto& text = step.element.as<TextElement>();
    spendWork(text.count * cost::glyph);
    if (!isType3) {
        const TextModeScope scope(renderer, mode);
        QDTextShow(runOf(step.state, text, mode), renderer, session.fonts);
        if (clips(mode)) textClipPending_ = true;
    } else if (paintingOf(mode) != TextMode::Invisible) {
        QDDrawType3Text(*this, step.state, text, play.resources);
    }
    return PlayResult::Continue;
}

}  // namespace nimbrel
