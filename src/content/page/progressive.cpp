// Drawing a page into a host's bitmap in slices of time.
#include "content/page/memory_target.h"
#include "content/page/page_draw.h"
#include "document/page.h"
#include "platform/system.h"

using namespace nimbrel;

struct QDPageDrawProgressRec {
    YRipSurfacePtr surface;
    /// Empty for a page with nothing to draw.
    std::optional<QDPageDraw> draw;
    /// Of the last interval.
    int16_t result = QDDrawUnfinished;
};

namespace {

bool isBlank(QDPage page) { return !has(page->object, atom::Contents) && !has(page->object, atom::Annots); }

int16_t runInterval(QDPageDraw& draw, uint32_t milliseconds) {
    // Short slices would spend too much of their time on bringing the bitmap up to date.
    constexpr uint32_t shortSlice = 128;
    const QDPlayResult result = draw.run(milliseconds < shortSlice ? milliseconds + milliseconds / 2 : milliseconds);
    if (const QDPainter* painter = draw.context().painter()) YRipRendererFlush(painter->renderer);
    if (draw.context().session().poll.ask()) return QDDrawAborted;
    return result == QDPlayResult::Unfinished ? QDDrawUnfinished : QDDrawFinished;
}

void writeOutput(QDPageDraw& draw, uint16_t endResult) {
    constexpr uint16_t stoppedButWanted = 2;
    if (endResult == QDDrawFinished || endResult == stoppedButWanted) draw.context().end(QDPlayResult::Finished);
}

/// Readers of the log know these lines. The renderers here do not time themselves, so their figures are 0.
void logTimings(const QDDrawTimings& timings) {
    QUDebugLog("[NIMBREL] Stroke time %d, build YList %d, ScanLine %d, t1 %d, t2 %d, t3 %d", 0, 0, 0, 0, 0, 0);
    QUDebugLog(
        "[NIMBREL] BlendTime %d, ASUns16x %d, ASUns16div %d, ASUns8div %d, image begin %d, image draw %d, "
        "image count %d, pattern draw %d, t1 %d, t2 %d, t3 %d, inline image draw %d",
        0, 0, 0, 0, timings.imageBegin, timings.imageDraw, timings.imageCount, 0, 0, 0, 0, timings.inlineImageDraw);
}

}  // namespace

QDPageDrawProgress QDPageDrawBegin(QDPage page, const QURealMatrix* matrix, uint32_t flags, const QUFixedRect* rects,
                                   int32_t count, const QDBitmapDesc* desc, void* buffer, QDCancelProc abortProc,
                                   void* abortData, QUFixed zoom) {
    return guarded([&]() -> QDPageDrawProgress {
        if (!page || page->awaitsFile) return nullptr;
        const QDBitmapDesc options = desc ? completeDesc(*desc) : QDBitmapDesc{};
        auto progress = std::make_unique<QDPageDrawProgressRec>();
        if (isBlank(page) && !options.colorReplace) return progress.release();
        if (!describesPixels(desc)) return nullptr;

        require(matrix);
        progress->surface = QDSurfaceFromBitmapDesc(options, buffer);
        progress->draw.emplace(page, *progress->surface,
                               QDDrawRequest{.matrix = toMatrix(*matrix),
                                             .flags = flags,
                                             .rects = rects ? toRects(rects, count) : toRects(&page->cropBox),
                                             .options = options,
                                             .abortProc = abortProc,
                                             .abortData = abortData,
                                             .zoom = zoom});
        return progress.release();
    });
}

int16_t QDPageDrawInterval(QDPageDrawProgress progress, uint32_t milliseconds) {
    if (!progress) return QDDrawFailed;
    if (!progress->draw) return QDDrawFinished;
    if (progress->result == QDDrawUnfinished)
        progress->result = valueOr<int16_t>(QDDrawFailed, [&] { return runInterval(*progress->draw, milliseconds); });
    return progress->result;
}

void* QDPageDrawEnd(QDPageDrawProgress progress, uint16_t endResult) {
    guarded([&] {
        const std::unique_ptr<QDPageDrawProgressRec> owned(progress);
        if (progress && progress->draw) writeOutput(*progress->draw, endResult);
    });
    return nullptr;
}

void* QDPageDrawEndEx(QDPageDrawProgress progress, uint16_t endResult) {
    if (progress && progress->draw) {
        QDPageDraw& draw = *progress->draw;
        if (draw.request().flags & QDDrawTwoPasses) attempt([&] { draw.runTextPass(); });
        logTimings(draw.context().session().timings);
    }
    return QDPageDrawEnd(progress, endResult);
}
