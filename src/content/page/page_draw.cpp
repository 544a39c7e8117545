#include "content/page/page_draw.h"

#include "content/draw/forms.h"
#include "content/page/annotations.h"
#include "content/page/page_work.h"
#include "content/page/transparency_scan.h"
#include "document/document.h"
#include "document/pages/page.h"

namespace nimbrel {
namespace {

using enum QDPlayResult;

bool needsCompositing(QDPage page, const QDDrawRequest& request) {
    return request.flags & QDDrawTwoPasses ||
           QDPageUsesTransparency(page, mayDrawAnnotations(request.annotationFlags()),
                                  {.withFonts = true, .colorKeyMasks = request.printer != nullptr});
}

std::vector<YRipRect> clipRectsOf(QDPage page, const QDDrawRequest& request) {
    return request.rects.empty() ? toRects(&page->cropBox) : request.rects;
}

}  // namespace

QDContentSource contentSourceOf(QDPage page) {
    return {.doc = page->doc->objects,
            .contents = get(page->object, atom::Contents),
            .resources = QDPageGetQabResources(page),
            .region = toRect(page->cropBox),
            .owner = page};
}

QDPageDraw::QDPageDraw(QDPage page, YRipDevice& device, QDDrawRequest request)
    : page_(page),
      request_(std::move(request)),
      allowedWork_(workAllowedFor(page->doc->objects, &device)),
      context_(page->doc->objects, device, request_, clipRectsOf(page, request_), needsCompositing(page, request_)) {
    beginContent(request_.flags & QDDrawTwoPasses ? QDPassMode::Washed : request_.passMode);
}

void QDPageDraw::beginContent(QDPassMode pass) {
    QDPainter* painter = context_.painter();
    if (!painter || request_.flags & QDDrawFieldsOnly || !has(page_->object, atom::Contents)) return;
    painter->save();
    QDContentPlayState& play = content_.emplace(contentSourceOf(page_), *painter).playState();
    play.cullRects = request_.rects;
    play.playFlags = request_.flags;
    play.passMode = pass;
    context_.session().passFilter = request_.passFilter;
}

void QDPageDraw::endContent() {
    if (!content_) return;
    content_.reset();
    context_.session().passFilter = {};
    context_.painter()->restore();
}

QDPlayResult QDPageDraw::run(uint32_t timeBudget) {
    const WorkBudget budget(allowedWork_);
    const QDPlayResult result = play(timeBudget);
    if (result != Aborted) budget.check();
    return result;
}

QDPlayResult QDPageDraw::play(uint32_t timeBudget) {
    if (content_) {
        const QDPlayResult result = content_->execute(timeBudget, context_.session().poll);
        if (result == Unfinished) return result;
        if (result == Finished) page_->contentBounds.set(toFixed(content_->box()));
        endContent();
    }
    if (context_.session().poll.aborted()) return Aborted;
    if (!context_.painter() || request_.passMode == QDPassMode::TextOnly) return Finished;
    if (std::exchange(annotationsDrawn_, true)) return Finished;
    return QDPageDrawAnnots(page_, *context_.painter(), request_);
}

void QDPageDraw::runTextPass() {
    endContent();
    beginContent(QDPassMode::TextOnly);
    run(noTimeLimit);
}

void QDPageDraw::end(QDPlayResult result) {
    endContent();
    context_.end(result);
}

bool QDPageDrawCore(QDPage page, YRipDevice& device, QDDrawRequest request) {
    request.flags &= ~QDDrawTwoPasses;
    QDPageDraw draw(page, device, std::move(request));
    const QDPlayResult result = draw.run(noTimeLimit);
    draw.end(result);
    return result != Aborted;
}

bool QDDrawFormObjectCore(QabObj form, YRipDevice& device, const QDDrawRequest& request,
                          const std::optional<SubstituteContent>& substitute) {
    if (!isStream(form) && !substitute) return true;
    const WorkBudget budget(workAllowedFor(QabObjGetDocOrNull(form), &device));
    const QabObj resources = get(form, atom::Resources);
    QDRenderContext context(QabObjGetDocOrNull(form), device, request, request.rects,
                            QDResourcesUseTransparency(resources, {.withFonts = true}));
    const QDPainter* painter = context.painter();
    if (!painter || !context.session().objectShows(form)) return true;

    QDFormRequest run{
        .form = form, .resources = resources, .group = QDFormGetGroupAttrs(form, painter->renderer.colorContext)};
    if (!has(form, atom::BBox)) run.group.bbox.reset();
    if (substitute) {
        run.isSubstitute = true;
        run.content = std::make_shared<const Bytes>(substitute->bytes.begin(), substitute->bytes.end());
        if (substitute->matrix) run.group.matrix = substitute->matrix;
        if (substitute->bbox) run.group.bbox = substitute->bbox;
    } else {
        run.content = context.session().nesting.contentOf(form);
    }
    const QDPlayResult result = drawWholeForm(*painter, run);
    context.end(result);
    if (result != Aborted) budget.check();
    return result != Aborted;
}

}  // namespace nimbrel
