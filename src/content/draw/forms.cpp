/*
 * Runs the content of one stream inside that of another, in two ways. QDFormRun opens a group on
 * the invoker's renderer, plays the content there in one or more slices of time and then blends
 * the group; drawWholeForm does all of that in one call. QDContentRunForm plays a pattern's cell
 * or a mask straight onto a renderer it is given, with parts of the shared session changed for the
 * duration, and formRunner wraps it as a callback. Both ways refuse a stream that may not be
 * invoked from the running ones.
 */
#include "content/draw/forms.h"

#include "colour/colour_context.h"

namespace nimbrel {

// Since a missing BBox becomes an empty box and not an absent one, QDFormRun::begin refuses a form
// without it.
GroupDesc QDFormGetGroupAttrs(QabObj form, QCColorContext* colorContext) {
    GroupDesc desc{.matrix = readMatrix(get(form, atom::Matrix)),
                   .bbox = readRect(get(form, atom::BBox)).value_or(YRipRect{})};
    const QabObj group = get(form, atom::Group);
    if (getName(group, atom::S) != atom::Transparency) return desc;
    desc.transparency = true;
    desc.isolated = getBool(group, atom::I).value_or(false);
    desc.knockout = getBool(group, atom::K).value_or(false);
    // A colour space that cannot be read costs only the space; the rest of the group's description
    // still holds.
    if (has(group, atom::CS))
        attempt([&] { desc.colorSpace = QCColorSpaceFromObj(colorContext, get(group, atom::CS)); });
    return desc;
}

std::unique_ptr<QDFormRun> QDFormRun::begin(const Painter& invoker, const FormRequest& request) {
    constexpr float thinnestBox = 1.53e-5f;
    const std::optional<YRipRect>& box = request.group.bbox;
    // One thin side is enough to refuse, while a request with no box at all passes.
    if (box && (box->width() < thinnestBox || box->height() < thinnestBox)) return nullptr;
    if (isStream(request.form) && !invoker.running.mayInvoke(request.form)) return nullptr;
    // Opened after the checks, so a refused form never touches the invoker's renderer.
    OpenGroup group(invoker.renderer, request.group);
    return group ? std::make_unique<QDFormRun>(invoker, request, std::move(group)) : nullptr;
}

// The order of the members matters: the group must be open before the painter takes its renderer,
// and the painter must exist before the context that calls it. Destruction runs the other way, so
// the group ends last.
QDFormRun::QDFormRun(const Painter& invoker, const FormRequest& request, OpenGroup group)
    : content_(request.content),
      matrix_(request.group.matrix.value_or(FloatMatrix{})),
      group_(std::move(group)),
      painter_(invoker, request.form, group_.renderer(), invoker.style) {
    // Substitute content gets no recorded list, because it is not the content of the stream it is
    // run under.
    context_.emplace(ContentSource{.doc = painter_.session.doc,
                                   .data = *content_,
                                   .resources = request.resources,
                                   .baseState = request.baseState,
                                   .region = request.group.bbox.value_or(unboundedBox),
                                   .recorded = request.isSubstitute ? nullptr : &painter_.session.nesting.recorded,
                                   .stream = request.form},
                     painter_);
    context_->playState().playFlags = request.playFlags;
}

PlayResult QDFormRun::resume(uint32_t timeBudget) {
    const PlayResult result = context_->execute(timeBudget, painter_.session.poll);
    // The context is kept, and the next call goes on from where this one stopped. After any other
    // result it is gone, and resume must not be called again.
    if (result == PlayResult::Unfinished) return result;
    // Read before the context is dropped. The matrix takes the box from the form's space to that
    // of the invoker.
    if (!isEmptyBox(context_->box())) drawnBox_ = YRipMatrixTransformRect(context_->box(), matrix_);
    context_.reset();
    const Stopwatch stopwatch(painter_.session.timings, &DrawTimings::blend);
    group_.end();
    return result;
}

PlayResult drawWholeForm(const Painter& invoker, const FormRequest& request) {
    const std::unique_ptr<QDFormRun> run = QDFormRun::begin(invoker, request);
    // A form that cannot be seen counts as finished, so the invoker carries on.
    return run ? run->resume(noTimeLimit) : PlayResult::Finished;
}

PlayResult QDContentRunForm(const Painter& invoker, QabObj stream, YRipRenderer& target, QabObj fallbackResources,
                            const QDContentGState* baseState) {
    if (!invoker.running.mayInvoke(stream)) return PlayResult::Finished;
    DrawSession& session = invoker.session;
    const std::shared_ptr<const Bytes> content = session.nesting.contentOf(stream);

    // A cell or a mask has no place for glyphs with three samples per pixel.
    const ScopeExit restoreLcd([&, lcd = std::exchange(session.client.lcd, false)] { session.client.lcd = lcd; });
    // What it paints may show although it was set among content that does not.
    const OwnVisibility visibility(session.ocContext.get());
    // The default filter accepts everything, so the stream is painted whole, and a form inside it
    // cannot mark the outer filter's target as found.
    const ScopeExit restoreFilter([&, filter = std::exchange(session.passFilter, {})] { session.passFilter = filter; });

    // Adds the stream to the running ones and takes the default style: no colour replacement and
    // no tiles run directly.
    Painter painter(invoker, stream, target);
    QDContentContext context({.doc = session.doc,
                              .data = *content,
                              .resources = resourcesOf(stream, fallbackResources),
                              .baseState = baseState,
                              .recorded = &session.nesting.recorded,
                              .stream = stream},
                             painter);
    return context.execute(noTimeLimit, session.poll);
}

FormRunner formRunner(const Painter& invoker, QabObj stream, QabObj fallbackResources) {
    // The invoker is held by reference and must outlive the returned function. Only an abort
    // answers false; a failure in the content does not.
    return [&invoker, stream, fallbackResources](YRipRenderer& target) {
        return QDContentRunForm(invoker, stream, target, fallbackResources) != PlayResult::Aborted;
    };
}

}  // namespace nimbrel
