/*
 * Plays a page's content stream onto a raster device, then its annotations, and does the same for
 * a lone form. A PageDrawing sets up its context and starts the content in its constructor; run
 * may then be called repeatedly, each call going on where the last one stopped, and end closes the
 * content and hands the result to the context. The one-call functions at the bottom wrap this in
 * runUnlessStopped, so that a host's abort comes back as false. Content, annotations and the text
 * pass share one context and its session.
 */
#include "content/page/page_draw.h"

#include "content/draw/forms.h"
#include "content/page/annotations.h"
#include "content/page/transparency_scan.h"
#include "document/document.h"
#include "document/pages/page.h"
#include "document/resources/resource_cache.h"
#include "support/call_bounds.h"
#include "support/files/waiting.h"

namespace nimbrel {
namespace {

using enum PlayResult;

bool needsCompositing(QDPage page, const DrawingRequest& request) {
    // Two passes settle the question without a scan. Otherwise the page is scanned, with its
    // annotations if the flags allow them; colour-key masks count as transparency just for a
    // printer.
    return request.flags & QDDrawTwoPasses ||
           QDPageUsesTransparency(page, mayDrawAnnotations(request.flags),
                                  {.withFonts = true, .colorKeyMasks = request.printer != nullptr});
}

std::vector<YRipRect> clipRectsOf(QDPage page, const DrawingRequest& request) {
    if (!request.rects.empty()) return request.rects;
    const QUFixedRect cropBox = geometryOf(page).cropBox;
    return toRects(&cropBox);
}

/// False when the host has aborted.
bool drawForm(QabObj form, YRipDevice& device, const DrawingRequest& request,
              const std::optional<SubstituteContent>& substitute) {
    growBoundsWithPicture(int64_t{device.width} * device.height);
    const LossWatch losses;
    const QabObj resources = get(form, atom::Resources);
    // The request's rectangles go in as they are: unlike a page, a form has no crop box to fall
    // back on when there are none.
    RenderContext context(QabObjGetDocOrNull(form), device, request, request.rects,
                          QDResourcesUseTransparency(resources, {.withFonts = true}));
    const Painter* painter = context.painter();
    // Nothing to paint is no abort, so a hidden form counts as drawn.
    if (!painter || !context.session().objectShows(form)) return true;

    FormRequest run{
        .form = form, .resources = resources, .group = QDFormGetGroupAttrs(form, painter->renderer.colorContext)};
    // Without a BBox entry the form must not be clipped by whatever box the group attributes
    // carry. This has to come before the substitute, whose own box may fill the gap again.
    if (!has(form, atom::BBox)) run.group.bbox.reset();
    if (substitute) {
        run.isSubstitute = true;
        run.content = std::make_shared<const Bytes>(substitute->bytes.begin(), substitute->bytes.end());
        if (substitute->matrix) run.group.matrix = substitute->matrix;
        if (substitute->bbox) run.group.bbox = substitute->bbox;
    } else {
        run.content = context.session().nesting.contentOf(form);
    }
    const PlayResult result = drawWholeForm(*painter, run);
    context.end(result);
    if (result != Aborted) losses.check();
    return !context.session().poll.aborted();
}

}  // namespace

ContentSource contentSourceOf(QDPage page) {
    return {.doc = page->doc->objects,
            .contents = get(page->object, atom::Contents),
            .resources = QDPageGetQabResources(page),
            .region = toRect(geometryOf(page).cropBox),
            .owner = page};
}

// The members are initialised in the order of their declaration, and the context relies on it: it
// is built from request_, not from the moved-from parameter, and reads_ is already watching when
// the transparency scan reads the document.
PageDrawing::PageDrawing(QDPage page, YRipDevice& device, DrawingRequest request)
    : page_(page),
      request_(std::move(request)),
      pixels_(int64_t{device.width} * device.height),
      reads_(page->doc->file),
      context_(page->doc->objects, device, request_, clipRectsOf(page, request_), needsCompositing(page, request_)) {
    raiseIf(page->passingFailure);
    beginContent(request_.flags & QDDrawTwoPasses ? PassMode::Washed : request_.passMode);
    raiseIf(reads_.failure());
    requireArrived();
}

// Leaves content_ empty when there is nothing to play, and play then goes straight on to the
// annotations. The save made here is undone by endContent, so the two must stay paired.
void PageDrawing::beginContent(PassMode pass) {
    Painter* painter = context_.painter();
    if (!painter || request_.flags & QDDrawFieldsOnly || !has(page_->object, atom::Contents)) return;
    painter->save();
    QDContentPlayState& play = content_.emplace(contentSourceOf(page_), *painter).playState();
    play.cullRects = request_.rects;
    play.playFlags = request_.flags;
    play.passMode = pass;
    // A reference to the session's copy, so the form found below lands in the session, while
    // request_ stays as the host gave it for a second pass.
    PassFilter& filter = context_.session().passFilter = request_.passFilter;
    if (filter.target != QUAtomNull)
        filter.form = findResource(QDPageGetQabResources(page_), atom::XObject, filter.target);
}

// Harmless when no content is open, which lets end and runTextPass call it in any state.
void PageDrawing::endContent() {
    if (!content_) return;
    content_.reset();
    context_.session().passFilter = {};
    context_.painter()->restore();
}

PlayResult PageDrawing::run(uint32_t timeBudget) {
    growBoundsWithPicture(pixels_);
    const LossWatch losses;
    // Starts the watch afresh, so that a failed read in an earlier slice is not raised again in
    // this one.
    reads_ = ReadWatch(page_->doc->file);
    const PlayResult result = play(timeBudget);
    context_.session().fonts.reset();  // The host may change them before it goes on.
    if (result == Aborted) return result;
    losses.check();
    raiseIf(reads_.failure());
    return result;
}

// An Unfinished result leaves content_ in place, and the next call resumes it. Once the content is
// through, it is closed before the annotations, which must not inherit its graphics state.
PlayResult PageDrawing::play(uint32_t timeBudget) {
    if (content_) {
        const PlayResult result = content_->execute(timeBudget, context_.session().poll);
        if (result == Unfinished) return result;
        endContent();
    }
    if (context_.session().poll.aborted()) return Aborted;
    if (!context_.painter() || request_.passMode == PassMode::TextOnly) return Finished;
    // Marked before drawing, so a later call never draws them twice. If the first pass was cut
    // short before this point, they are drawn after the text pass instead, since that pass leaves
    // request_.passMode alone.
    if (std::exchange(annotationsDrawn_, true)) return Finished;
    return QDPageDrawAnnots(page_, *context_.painter(), request_);
}

void PageDrawing::runTextPass() {
    endContent();
    beginContent(PassMode::TextOnly);
    run(noTimeLimit);
}

void PageDrawing::end(PlayResult result) {
    endContent();
    context_.end(result);
}

bool QDPageDrawCore(QDPage page, YRipDevice& device, DrawingRequest request) {
    // Nobody here would call runTextPass, so the pass mode is taken from the request instead of
    // being forced to Washed.
    request.flags &= ~QDDrawTwoPasses;
    bool aborted = false;
    const auto drawAll = [&] {
        PageDrawing draw(page, device, request);
        draw.end(draw.run(noTimeLimit));
        // The host may also stop what is written at the end.
        aborted = draw.context().session().poll.aborted();
    };
    return runUnlessStopped(request.abortProc, request.abortData, drawAll) && !aborted;
}

bool QDDrawFormObjectCore(QabObj form, YRipDevice& device, const DrawingRequest& request,
                          const std::optional<SubstituteContent>& substitute) {
    if (!isStream(form) && !substitute) return true;
    // Stays false if the work is stopped before drawForm returns.
    bool finished = false;
    const auto draw = [&] { finished = drawForm(form, device, request, substitute); };
    return runUnlessStopped(request.abortProc, request.abortData, draw) && finished;
}

}  // namespace nimbrel
