// Drawing a page into a host's bitmap in slices of time.
#include "content/page/progressive.h"

#include "colour/document_colour.h"
#include "content/page/memory_target.h"
#include "content/page/page_draw.h"
#include "document/document.h"
#include "document/open_draws.h"
#include "document/pages/page.h"
#include "fonts/font_engine.h"
#include "support/complete.h"
#include "support/files/waiting.h"
#include "support/memory.h"

using namespace nimbrel;

// Ties a draw to its document: it is listed there while it lives, so that the document can abandon
// it when the fonts and colours it uses go away. After that the record still belongs to the host,
// which has yet to end it.
struct QDPageDrawProgressRec {
    explicit QDPageDrawProgressRec(QDDoc owner) : doc(owner) {
        // What the draw paints with has to be older than the list of draws, and so to go after it.
        documentColorContext(doc);
        doc->attachments.obtain<OpenDraws<QDPageDrawProgressRec>>().add(this);
    }
    ~QDPageDrawProgressRec() {
        // An abandoned draw has no document left to take itself off from.
        if (doc) doc->attachments.obtain<OpenDraws<QDPageDrawProgressRec>>().remove(this);
    }

    // Releases the drawing while the document is still there. A result already reached is kept;
    // just an unfinished one turns into a failure, which later intervals then report.
    void abandon() {
        draw.reset();
        if (result == QDDrawUnfinished) result = QDDrawFailed;
        doc = nullptr;
    }

    /// Null once the draw is abandoned.
    QDDoc doc;
    // Declared before the draw, and so destroyed after it: the draw paints into this surface and
    // must not outlive it.
    SurfacePtr surface;
    /// Empty for a page with nothing to draw, and once the draw is abandoned.
    std::optional<PageDrawing> draw;
    /// Of the last interval.
    int16_t result = QDDrawUnfinished;
};

void nimbrel::abandonProgressiveDraws(QDDoc doc) { doc->attachments.drop<OpenDraws<QDPageDrawProgressRec>>(); }

namespace {

// Missing contents and annotations are not enough: a document whose TW flag is set is drawn even
// then.
bool isBlank(QDPage page) {
    return !has(page->object, atom::Contents) && !has(page->object, atom::Annots) &&
           !QabDocGetTWFlag(page->doc->objects);
}

bool runUnlessAborted(const DrawingRequest& request, const std::function<void()>& work) {
    return runUnlessStopped(request.abortProc, request.abortData, work);
}

int16_t runInterval(PageDrawing& draw, uint32_t milliseconds) {
    // Short slices would spend too much of their time on bringing the bitmap up to date.
    constexpr uint32_t shortSlice = 128;  // given
    // Below 128 a slice gets half as much again: 100 becomes 150, while 128 stays 128.
    const PlayResult result = draw.run(milliseconds < shortSlice ? milliseconds + milliseconds / 2 : milliseconds);
    if (const Painter* painter = draw.context().painter()) YRipRendererFlush(painter->renderer);
    // Asked after the flush, so the bitmap is up to date even then. An abort outweighs a page that
    // has just been finished.
    if (draw.context().session().poll.ask()) return QDDrawAborted;
    return result == PlayResult::Unfinished ? QDDrawUnfinished : QDDrawFinished;
}

// With another end result the draw is dropped without end being called. A draw kept unfinished is
// closed as if it were finished.
void writeOutput(PageDrawing& draw, uint16_t endResult) {
    if (endResult == QDDrawFinished || endResult == QDDrawKeepUnfinished) draw.end(PlayResult::Finished);
}

/// Readers of the log know these lines. The figures for steps that our renderers do not have are 0.
void logTimings(const DrawTimings& timings) {
    QUDebugLog("[NIMBREL] Stroke time %d, build YList %d, ScanLine %d, t1 %d, t2 %d, t3 %d", timings.stroke, 0,
               timings.fill, 0, 0, 0);
    QUDebugLog(
        "[NIMBREL] BlendTime %d, ASUns16x %d, ASUns16div %d, ASUns8div %d, image begin %d, image draw %d, "
        "image count %d, pattern draw %d, t1 %d, t2 %d, t3 %d, inline image draw %d",
        timings.blend, 0, 0, 0, timings.imageBegin, timings.imageDraw, timings.imageCount, timings.pattern, 0, 0, 0,
        timings.inlineImageDraw);
}

/// Null when there are none.
QDFontError* fontErrorsForHost(QabDoc doc) {
    std::vector<QDFontError> errors = QDRenderFontTakeErrors(doc, QDMaxFontErrors);
    if (errors.empty()) return nullptr;
    // The host gets an array of fixed length: the entries after the real errors are default ones.
    errors.resize(QDMaxFontErrors);
    return arrayForHost(errors);
}

}  // namespace

QDPageDrawProgress QDPageDrawBegin(QDPage page, const QURealMatrix* matrix, uint32_t flags, const QUFixedRect* rects,
                                   int32_t count, const QDBitmapDesc* desc, void* buffer, QDCancelProc abortProc,
                                   void* abortData, QUFixed zoom) {
    return guarded([&]() -> std::unique_ptr<QDPageDrawProgressRec> {
        if (!page || page->passingFailure) return nullptr;
        const QDBitmapDesc options = desc ? completeDesc(*desc) : QDBitmapDesc{};
        auto progress = std::make_unique<QDPageDrawProgressRec>(page->doc);
        // Tested before the descriptor, so a blank page yields a finished handle even without a
        // bitmap. Colour replacement forces a real draw, as it concerns the empty page too.
        if (complete([&] { return isBlank(page); }) && !options.colorReplace) {
            progress->result = QDDrawFinished;
            return progress;
        }
        if (!describesPixels(desc)) return nullptr;

        require(matrix);
        progress->surface = QDSurfaceFromBitmapDesc(options, buffer);
        const QUFixedRect cropBox = geometryOf(page).cropBox;
        const DrawingRequest request{.matrix = toMatrix(*matrix),
                                     .flags = flags,
                                     .rects = rects ? toRects(rects, count) : toRects(&cropBox),
                                     .options = options,
                                     .abortProc = abortProc,
                                     .abortData = abortData,
                                     .zoom = zoom};
        // Building the draw already reads the page and may be stopped by the host. The draw is
        // then empty, and the aborted result keeps QDPageDrawInterval from touching it.
        if (runUnlessAborted(request, [&] { progress->draw.emplace(page, *progress->surface, request); }))
            progress->draw->context().session().timings.wanted = true;
        else
            progress->result = QDDrawAborted;
        return progress;
    });
}

int16_t QDPageDrawInterval(QDPageDrawProgress progress, uint32_t milliseconds) {
    if (!progress) return QDDrawFailed;
    // Any result but Unfinished is final and is merely repeated. An unfinished one implies that
    // draw is set, which the code below depends on.
    if (progress->result != QDDrawUnfinished) return progress->result;
    return progress->result = valueOr<int16_t>(QDDrawFailed, [&] {
               // Two ways to end early have two defaults: a stop by the host skips the assignment
               // and leaves Aborted, an exception gives Failed.
               int16_t result = QDDrawAborted;
               runUnlessAborted(progress->draw->request(),
                                [&] { result = runInterval(*progress->draw, milliseconds); });
               return result;
           });
}

void* QDPageDrawEnd(QDPageDrawProgress progress, uint16_t endResult) {
    guarded([&] {
        // Takes the handle over first, so it is freed even when writing the output fails.
        const std::unique_ptr<QDPageDrawProgressRec> owned(progress);
        if (progress && progress->draw) writeOutput(*progress->draw, endResult);
    });
    return nullptr;
}

void* QDPageDrawEndEx(QDPageDrawProgress progress, uint16_t endResult) {
    return guarded([&]() -> QDFontError* {
        // Fetched now, because the record is gone by the time the font errors are collected. An
        // abandoned draw is empty, so its null document is not followed.
        const QabDoc doc = progress && progress->draw ? progress->doc->objects : nullptr;
        if (progress && progress->draw) {
            PageDrawing& draw = *progress->draw;
            // A failure in the text pass must not keep the draw from being ended and freed. The
            // timings are logged after it, to include its share, and before QDPageDrawEnd destroys
            // the session.
            if (draw.request().flags & QDDrawTwoPasses) attempt([&] { draw.runTextPass(); });
            logTimings(draw.context().session().timings);
        }
        QDPageDrawEnd(progress, endResult);
        return doc ? fontErrorsForHost(doc) : nullptr;
    });
}
