// The painter's small callbacks. Those for paths, text and XObjects have files of their own.
#include "content/draw/painter.h"

#include "content/draw/forms.h"
#include "content/draw/sync.h"

namespace nimbrel {

Painter::Painter(DrawSession& drawSession, YRipRenderer& target, PaintStyle paintStyle)
    : session(drawSession), renderer(target), style(paintStyle), running(drawSession.nesting) {}

// The chain of running streams grows by this one, which is what mayInvoke consults to stop a
// stream from running inside itself.
Painter::Painter(const Painter& invoker, QabObj stream, YRipRenderer& target, PaintStyle paintStyle)
    : session(invoker.session), renderer(target), style(paintStyle), running(invoker.running, stream) {}

// Defined here because QDFormRun, which pendingForm_ owns, is only declared in the header.
Painter::~Painter() = default;

void Painter::syncState(const QDPlayStep& step, Play play) { QDDrawSyncState(*this, step.state, play.resources); }

void Painter::save() { YRipGSave(renderer); }

void Painter::restore() { YRipGRestore(renderer); }

PlayResult Painter::shadingFill(const QDPlayStep& step, Play play) {
    // Hidden content skips the sync too; its dirty bits wait for the next thing that is painted.
    if (!session.contentShows()) return PlayResult::Continue;
    syncState(step, play);
    YRipShFill(renderer, step.element.as<ShadingElement>().shading);
    return PlayResult::Continue;
}

void Painter::beginMarkedContent(QDContentGState&, QUAtom, QabObj properties) {
    if (session.ocContext) QDOCContextPushOCDict(session.ocContext.get(), properties);
}

// Tests the same pointer as beginMarkedContent, so pushes and pops stay paired.
void Painter::endMarkedContent(QDContentGState&) {
    if (session.ocContext) QDOCContextPopOCMD(session.ocContext.get());
}

void Painter::yield() {
    // Streams with the default style, such as cells and masks, do not flush.
    if (style.flushes) YRipRendererFlush(renderer);
}

}  // namespace nimbrel
