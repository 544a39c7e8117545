// The callbacks that draw. Each running stream has a painter of its own, on the renderer that receives its content.
#pragma once

#include "content/draw/session.h"
#include "render/frontend/front.h"

namespace nimbrel {

class QDFormRun;

/// When a path with a tiling pattern is painted by running the pattern once per tile, not from one rendered cell.
enum class TileRoute { Never, ForLargeCells, ForLargeCellsAndFewTiles };

/// A page's content, its forms and its annotations share one style. Patterns and masks have the default.
struct PaintStyle {
    TileRoute tileRoute = TileRoute::Never;
    bool colorReplace = false;
    /// The target is brought up to date now and then.
    bool flushes = false;
    /// The stream is the procedure of a Type 3 glyph.
    bool isGlyph = false;
};

class Painter final : public QDDrawCallbacks {
public:
    /// The painter of a page.
    Painter(DrawSession& drawSession, YRipRenderer& target, PaintStyle paintStyle);
    /// The painter of a stream that another invokes.
    Painter(const Painter& invoker, QabObj stream, YRipRenderer& target, PaintStyle paintStyle = {});
    ~Painter() override;

    PlayResult showText(const QDPlayStep& step, Play play) override;
    PlayResult paintPath(const QDPlayStep& step, Play play) override;
    PlayResult drawInlineImage(const QDPlayStep& step, Play play) override;
    PlayResult shadingFill(const QDPlayStep& step, Play play) override;
    PlayResult drawXObject(const QDPlayStep& step, Play play, YRipRect& drawnBox) override;
    void abandonXObject() override;
    void syncState(const QDPlayStep& step, Play play) override;
    void save() override;
    void restore() override;
    void beginText() override;
    void endText() override;
    void beginMarkedContent(QDContentGState& state, QUAtom tag, QabObj properties) override;
    void endMarkedContent(QDContentGState& state) override;
    void washPage() override;
    void yield() override;

    DrawSession& session;
    YRipRenderer& renderer;
    const PaintStyle style;
    const RunningStream running;

private:
    PlayResult drawForm(const QDPlayStep& step, Play play, YRipRect& drawnBox);
    PlayResult drawImage(const QDPlayStep& step, Play play);

    // An XObject that takes more than one call.
    std::unique_ptr<QDFormRun> pendingForm_;
    ImageHandle pendingImage_;
};

/// Saves a renderer's state for a scope.
class SavedRenderState {
public:
    explicit SavedRenderState(YRipRenderer& renderer) : renderer_(renderer) { YRipGSave(renderer); }
    ~SavedRenderState() { YRipGRestore(renderer_); }
    SavedRenderState(const SavedRenderState&) = delete;
    SavedRenderState& operator=(const SavedRenderState&) = delete;

private:
    YRipRenderer& renderer_;
};

/// What a renderer's "go on" answer means for the player.
inline PlayResult continueIf(bool painted) { return painted ? PlayResult::Continue : PlayResult::Failed; }

}  // namespace nimbrel
