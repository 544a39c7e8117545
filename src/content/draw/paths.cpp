// The painter's callback for paths.
#include "content/draw/paths.h"

#include <nimbrel/drawing.h>

#include "content/display_list/path_ops.h"
#include "content/draw/colours.h"
#include "content/draw/forms.h"
#include "content/draw/sync.h"

namespace nimbrel {
namespace {

using enum PlayResult;

// Paints and clips with one path element. It decides for each side whether a tiling pattern is run
// tile by tile or left to the renderer, and it brings the renderer in step with the state before
// either.
class PathPainting {
public:
    PathPainting(const Painter& painter, const QDPlayStep& step, const QDContentPlayState& play)
        : painter_(painter),
          renderer_(painter.renderer),
          state_(step.state),
          path_(step.element.as<PathElement>()),
          play_(play) {}

    PlayResult paint() {
        const bool fills = path_.paint.fills(), strokes = path_.paint.strokes();
        const bool tiledFill = fills && mayTile(state_.fill), tiledStroke = strokes && mayTile(state_.stroke);
        // isTransparent comes last because it syncs the state, which is needed only when both
        // sides are painted and one of them could be tiled.
        if ((!tiledFill && !tiledStroke) || (fills && strokes && isTransparent()))
            return QDDrawPaintPathElement(fills, strokes);

        // The fill goes first so that the stroke lies on top, and a fill that does not answer
        // Continue stops the stroke.
        const PlayResult result = fills ? paintSide(PaintSide::Fill, tiledFill) : Continue;
        return strokes && result == Continue ? paintSide(PaintSide::Stroke, tiledStroke) : result;
    }

    // Sets the matrix and loads the path itself, since a path that is hidden or only clips has not
    // been through paint.
    PlayResult clip() {
        YRipSetCTM(renderer_, state_.ctmReal);
        loadPath(renderer_, path_);
        YRipSetClipRule(renderer_, path_.evenOddClip ? FillRule::EvenOdd : FillRule::NonZero);
        return continueIf(YRipClip(renderer_));
    }

private:
    bool mayTile(const ContentColor& color) const {
        return color.isPattern() && painter_.style.tileRoute != TileRoute::Never && QDPatternIsTiling(color);
    }

    // The argument holds the dirty bits of the sides whose pattern is to be built now. With 0, a
    // pattern's colour stays dirty until a later sync asks for it.
    void sync(uint32_t patterns) {
        QDDrawSyncState(painter_, state_, play_.resources, {patterns, ReplacementMode::Paths});
        if (play_.playFlags & QDDrawThinLines) {
            YRipSetLineWidth(renderer_, 0);
            // The renderer now differs from the state, so the next sync must set the real width
            // again.
            state_.dirty |= dirty::LineWidth;  // Text keeps its width.
        }
    }

    /// A transparent path goes to the renderer in one piece, so that the fill does not show through the stroke.
    bool isTransparent() {
        // Alpha, blend mode and mask may still be waiting in the state, so the renderer can answer
        // only after a sync.
        sync(0);
        return renderer_.state.isTransparent();
    }

    PlayResult paintSide(PaintSide side, bool tiled) {
        if (tiled) {
            // Leaves the pattern unbuilt, as running the tiles directly does not need it. If that
            // is declined, the sync in QDDrawPaintPathElement still finds the bit dirty and builds
            // it.
            sync(0);
            const Stopwatch stopwatch(painter_.session.timings, &DrawTimings::pattern);
            if (QDDrawTilingPatternDirect(painter_, state_, path_, side)) return Continue;
        }
        return QDDrawPaintPathElement(side == PaintSide::Fill, side == PaintSide::Stroke);
    }

    // A pattern on a painted side takes precedence; a plain fill and stroke together count as
    // stroke.
    Stopwatch::Counter counterFor(bool fills, bool strokes) const {
        if ((fills && state_.fill.isPattern()) || (strokes && state_.stroke.isPattern())) return &DrawTimings::pattern;
        return strokes ? &DrawTimings::stroke : &DrawTimings::fill;
    }

    PlayResult QDDrawPaintPathElement(bool fills, bool strokes) {
        const Stopwatch stopwatch(painter_.session.timings, counterFor(fills, strokes));
        // With only a fill, a pattern in the stroke colour is neither built nor marked as done.
        const uint32_t patterns = (fills ? dirty::FillColor : 0u) | (strokes ? dirty::StrokeColor : 0u);
        sync(patterns);
        loadPath(renderer_, path_);
        if (!strokes) return continueIf(YRipFill(renderer_, path_.paint.fillRule()));
        return continueIf(fills ? YRipFillStroke(renderer_, path_.paint.fillRule()) : YRipStroke(renderer_));
    }

    const Painter& painter_;
    YRipRenderer& renderer_;
    QDContentGState& state_;
    const PathElement& path_;
    const QDContentPlayState& play_;
};

}  // namespace

PlayResult Painter::paintPath(const QDPlayStep& step, Play play) {
    const auto& path = step.element.as<PathElement>();
    PathPainting painting(*this, step, play);
    // Hidden content answers Continue, so its clip still takes effect on what follows.
    const PlayResult result = path.paint.paints() && session.contentShows() ? painting.paint() : Continue;
    return path.clip && result == Continue ? painting.clip() : result;
}

}  // namespace nimbrel
