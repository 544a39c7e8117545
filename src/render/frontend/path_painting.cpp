// Painting and clipping with the current path, and the text objects that collect paths for a clip.
#include <utility>

#include "render/frontend/front.h"
#include "support/call_bounds.h"
#include "support/error.h"

namespace nimbrel {
namespace {

/// Gives a flag a value for a scope.
class FlagOverride {
public:
    FlagOverride(bool& flag, bool value) : flag_(flag), before_(std::exchange(flag, value)) {}
    ~FlagOverride() { flag_ = before_; }
    // A copy would put the old value back a second time, perhaps after the flag had been changed
    // again.
    FlagOverride(const FlagOverride&) = delete;
    FlagOverride& operator=(const FlagOverride&) = delete;

private:
    bool& flag_;
    bool before_;
};

/// Runs a path operation. Neither the path nor its pending clip outlives it, even when it fails.
template <class Operation>
bool usePath(YRipRenderer& renderer, Operation operation) {
    const auto dropPath = [&renderer] {
        YRipPathFree(renderer.path);
        renderer.pendingClip.reset();
    };
    // Covers exceptions from the operation and from the checks below; on success it is dismissed,
    // and the path is dropped directly instead.
    ScopeExit onFailure(dropPath);
    const bool goOn = operation();
    // In a clipping text mode the path is also collected for YRipTextEnd, after it was painted and
    // even if the operation asked to stop. The limit is tested before appending, so the last path
    // may take the total past it.
    if (renderer.text.isOpen && clips(renderer.text.mode)) {
        constexpr size_t longestTextClip = 1 << 21;  // tens of thousands of glyphs
        require(renderer.text.clipPath.elements.size() < longestTextClip, error::TooComplex);
        checkTime();
        YRipPathAppendPath(renderer.text.clipPath, renderer.path);
    }
    onFailure.dismiss();
    dropPath();
    return goOn;
}

// Snapping is off for this one clip() call and comes back however the call ends, so later fills
// are not affected.
bool clipUnsnapped(YRipRenderer& renderer) {
    const FlagOverride noSnapping(renderer.snapRects, false);
    return renderer.clip();
}

bool paintPath(YRipRenderer& renderer, std::optional<FillRule> fillRule, bool wantsStroke) {
    const bool fills = fillRule && !renderer.state.fillPaint.sepNone;
    const bool strokes = wantsStroke && !renderer.state.strokePaint.sepNone;
    return usePath(renderer, [&] {
        // An empty path never reaches the renderer. A pending clip is then dropped without effect,
        // and the draw goes on.
        if (YRipPathIsEmpty(renderer.path)) return true;
        if (fills) return strokes ? renderer.fillStroke(*fillRule) : renderer.fill(*fillRule);
        // With neither side to paint, as for the colourant None, the path still goes to clip(), so
        // that a pending clip is not lost.
        return strokes ? renderer.stroke() : clipUnsnapped(renderer);
    });
}

/// The margin that a box gets when it is so small that rounding could clip its content away.
float marginOfSmallBox(const YRipRect& box) {
    // Both sides must be small: a box of 5 by 5 gets a margin of 0.5, one of 5 by 100 gets none.
    constexpr float smallSize = 8;
    return box.width() < smallSize && box.height() < smallSize ? 0.5F : 0;
}

void addClipRect(YRipRenderer& renderer, const YRipRect& rect) {
    addCorners(renderer.path, rect);
    YRipClosePath(renderer);
}

void clipWithHardEdges(YRipRenderer& renderer) {
    const FlagOverride hardEdges(renderer.params.antialias, false);
    // For rectangles drawn the same way round, this rule unites overlaps where the even-odd rule
    // would cut holes.
    YRipSetClipRule(renderer, FillRule::NonZero);
    YRipClip(renderer);
}

}  // namespace

bool YRipFill(YRipRenderer& renderer, FillRule rule) { return paintPath(renderer, rule, /*wantsStroke=*/false); }

bool YRipStroke(YRipRenderer& renderer) { return paintPath(renderer, std::nullopt, /*wantsStroke=*/true); }

bool YRipFillStroke(YRipRenderer& renderer, FillRule rule) { return paintPath(renderer, rule, /*wantsStroke=*/true); }

bool YRipClip(YRipRenderer& renderer) {
    return usePath(renderer, [&] { return YRipPathIsEmpty(renderer.path) || clipUnsnapped(renderer); });
}

void YRipSetInitialClip(YRipRenderer& renderer, std::span<const YRipRect> rects) {
    // No rectangles means no limit, rather than a clip that hides everything.
    if (rects.empty()) return;
    // All rectangles go into one path before the single clip, because clipping to them one by one
    // would leave only their intersection.
    for (const YRipRect& rect : rects) {
        const float margin = marginOfSmallBox(rect);
        addClipRect(renderer, widenRect(rect, margin, margin));
    }
    clipWithHardEdges(renderer);
}

void clipToBox(YRipRenderer& renderer, const YRipRect& box) {
    // Turns the margin into user units, with scales below 1 counted as 1. At a scale of 4 it is
    // 0.5 / 4 = 0.125 units, half a pixel; at 0.5 it stays 0.5 units, a quarter of a pixel.
    const auto marginAt = [&box](double scale) {
        return static_cast<float>(marginOfSmallBox(box) / std::max(scale, 1.0));
    };
    const FloatMatrix& ctm = renderer.state.ctm;
    addClipRect(renderer, widenRect(box, marginAt(ctm.xScale()), marginAt(ctm.yScale())));
    clipWithHardEdges(renderer);
}

void YRipTextBegin(YRipRenderer& renderer, TextMode mode) {
    OpenText& text = renderer.text;
    // An enclosing text object is moved aside before `text` is overwritten, and YRipTextEnd brings
    // it back.
    auto outer = text.isOpen ? std::make_unique<OpenText>(std::move(text)) : nullptr;
    text = {.isOpen = true,
            .mode = mode,
            .clipsAtEnd = clips(mode),
            .outerCTM = renderer.state.ctm,
            .outerAntialias = std::exchange(renderer.params.antialias, renderer.params.textAntialias),
            .outer = std::move(outer)};
}

bool YRipPaintGlyphPath(YRipRenderer& renderer, FillRule rule) {
    // A clip that is waiting takes the glyph's own fill rule in place of the one it was set with.
    if (renderer.pendingClip) renderer.pendingClip = rule;
    switch (paintingOf(renderer.text.mode)) {
        case TextMode::Fill: return YRipFill(renderer, rule);
        case TextMode::Stroke: return YRipStroke(renderer);
        case TextMode::FillAndStroke: return YRipFillStroke(renderer, rule);
        // Modes that neither fill nor stroke come here. The path must still pass through usePath,
        // which collects it for a text clip and then drops it.
        default: return YRipClip(renderer);
    }
}

void YRipTextEnd(YRipRenderer& renderer) {
    // The text object is closed first; otherwise usePath below would add the collected path to the
    // text clip once more.
    OpenText text = std::exchange(renderer.text, {});
    // Runs on every way out, but after the clip, which is therefore still made with the
    // anti-aliasing of the text.
    const ScopeExit restore([&] {
        renderer.state.ctm = text.outerCTM;
        renderer.params.antialias = text.outerAntialias;
        if (text.outer) renderer.text = std::move(*text.outer);
    });
    if (!text.clipsAtEnd) return;
    renderer.path = std::move(text.clipPath);
    YRipSetClipRule(renderer, FillRule::NonZero);
    // Unlike any other empty path, text without glyphs clips everything away.
    usePath(renderer, [&] { return clipUnsnapped(renderer); });
}

}  // namespace nimbrel
