// The painter's small callbacks. Those for paths, text and XObjects have files of their own.
#include "content/draw/painter.h"

#include "content/draw/forms.h"
#include "content/draw/sync.h"

namespace nimbrel {

QDPainter::QDPainter(QDDrawSession& drawSession, YRipRenderer& target, QDPaintStyle paintStyle)
    : session(drawSession), renderer(target), style(paintStyle), running(drawSession.nesting) {}

QDPainter::QDPainter(const QDPainter& invoker, QabObj stream, YRipRenderer& target, QDPaintStyle paintStyle)
    : session(invoker.session), renderer(target), style(paintStyle), running(invoker.running, stream) {}

QDPainter::~QDPainter() = default;

void QDPainter::syncState(const QDPlayStep& step, Play play) { QDDrawSyncState(*this, step.state, play.resources); }

void QDPainter::save() { YRipGSave(renderer); }

void QDPainter::restore() { YRipGRestore(renderer); }

QDPlayResult QDPainter::shadingFill(const QDPlayStep& step, Play play) {
    if (!session.contentShows()) return QDPlayResult::Continue;
    syncState(step, play);
    YRipShFill(renderer, step.element.as<QDShadingElement>().shading);
    return QDPlayResult::Continue;
}

void QDPainter::beginMarkedContent(QDContentGState&, QUAtom, QabObj properties) {
    if (session.ocContext) QDOCContextPushOCDict(session.ocContext.get(), properties);
}

void QDPainter::endMarkedContent(QDContentGState&) {
    if (session.ocContext) QDOCContextPopOCMD(session.ocContext.get());
}

void QDPainter::yield() {
    if (style.flushes) YRipRendererFlush(renderer);
}

}  // namespace nimbrel
