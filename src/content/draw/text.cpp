// The painter's callbacks for text.
#include <nimbrel/drawing.h>

#include "content/draw/colours.h"
#include "content/draw/sync.h"
#include "content/draw/type3.h"
#include "fonts/text/text_show.h"
#include "support/work_budget.h"

namespace nimbrel {
namespace {

QDTextRun runOf(const QDContentGState& state, const QDTextElement& text, int32_t mode) {
    const size_t count = text.count;
    int32_t ligatures = 0;
    for (const QDGlyphRun& run : text.runs) ligatures += run.ligatures;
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
    TextModeScope(YRipRenderer& renderer, int32_t mode) : renderer_(renderer) {
        renderer.textMode = mode;
        renderer.textClip = true;
    }
    ~TextModeScope() { renderer_.textMode = textMode::Fill; }

private:
    YRipRenderer& renderer_;
};

}  // namespace

void QDPainter::beginText() {
    outerSavedAntialias_ = renderer.savedAntialias;
    YRipTextBegin(renderer, textMode::Fill, /*keepCTM=*/true);
}

void QDPainter::endText() {
    const TextModeScope mode(renderer, textMode::ClipOnly);
    YRipTextEnd(renderer, std::exchange(textClipPending_, false));
    renderer.savedAntialias = outerSavedAntialias_;
}

QDPlayResult QDPainter::showText(const QDPlayStep& step, Play play) {
    const int32_t mode = QDContentEffectiveTextMode(play.passMode, step.state.renderMode);
    if (mode == textMode::Invisible || play.playFlags & QDDrawNoText || !session.contentShows())
        return QDPlayResult::Continue;

    const bool isType3 = step.state.font->subtype == atom::Type3;
    const SyncNeeds needs{isType3 ? dirty::FillColor : colorsOfTextMode(mode), QDReplacementMode::Text};
    const QDPlayResult result = QDDrawSyncState(*this, step.state, play.resources, needs);
    if (result != QDPlayResult::Continue) return result;

    const auto& text = step.element.as<QDTextElement>();
    spendWork(text.count * cost::glyph);
    if (!isType3) {
        const TextModeScope scope(renderer, mode);
        QDTextShow(runOf(step.state, text, mode), renderer);
        if (textMode::clips(mode)) textClipPending_ = true;
    } else if (textMode::paintingOf(mode) != textMode::Invisible) {
        QDDrawType3Text(*this, step.state, text, play.resources);
    }
    return QDPlayResult::Continue;
}

}  // namespace nimbrel
