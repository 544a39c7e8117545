// The callbacks that draw. Each running stream has a painter of its own, on the renderer that receives its content.
#pragma once

#include "content/draw/session.h"
#include "render/frontend/front.h"

namespace nimbrel {

class QDFormRun;

/// When a path with a tiling pattern is painted by running the pattern once per tile, not from one rendered cell.
enum class TileRoute { Never, ForLargeCells, ForLargeCellsAndFewTiles };

/// A page's content, its forms and its annotations share one style. Patterns and masks have the default.
struct QDPaintStyle {
    TileRoute tileRoute = TileRoute::Never;
    bool colorReplace = false;
    /// The target is brought up to date now and then.
    bool flushes = false;
    /// The stream is the procedure of a Type 3 glyph.
    bool isGlyph = false;
};

class QDPainter final : public QDDrawCallbacks {
public:
    /// The painter of a page.
    QDPainter(QDDrawSession& drawSession, YRipRenderer& target, QDPaintStyle paintStyle);
    /// The painter of a stream that another invokes.
    QDPainter(const QDPainter& invoker, QabObj stream, YRipRenderer& target, QDPaintStyle paintStyle = {});
    ~QDPainter() override;

    QDPlayResult showText(const QDPlayStep& step, Play play) override;
    QDPlayResult paintPath(const QDPlayStep& step, Play play) override;
    QDPlayResult drawInlineImage(const QDPlayStep& step, Play play) override;
    QDPlayResult shadingFill(const QDPlayStep& step, Play play) override;
    QDPlayResult drawXObject(const QDPlayStep& step, Play play, YRipRect& drawnBox) override;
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

    QDDrawSession& session;
    YRipRenderer& renderer;
    const QDPaintStyle style;
    const RunningStream running;

private:
    QDPlayResult drawForm(const QDPlayStep& step, Play play, YRipRect& drawnBox);
    QDPlayResult drawImage(const QDPlayStep& step, Play play);

    // An XObject that takes more than one call.
    std::unique_ptr<QDFormRun> pendingForm_;
    YRipImageHandle pendingImage_;

    /// A glyph of the open text object has been shown in a clipping mode.
    bool textClipPending_ = false;
    /// The renderer's `text.outerAntialias`, in case this stream runs inside a text object of another.
    bool outerTextAntialias_ = false;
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
inline QDPlayResult continueIf(bool painted) { return painted ? QDPlayResult::Continue : QDPlayResult::Failed; }

}  // namespace nimbrel
