// Runs a page's contents, forms and annotation appearances for the text that they show.
#include <nimbrel/annotations.h>

#include "content/page/page_draw.h"
#include "document/document.h"
#include "document/pages/page.h"
#include "document/resources/xobject.h"
#include "features/annotations/appearance.h"
#include "features/layers/visibility.h"
#include "text/run_store.h"

namespace nimbrel {
namespace {

using enum PlayResult;

// The singular key is asked first and the first integer wins; a value of another type is passed
// over like a missing one.
int32_t structParentOf(QabObj pageOrForm) {
    for (const QUAtom key : {atom::StructParent, atom::StructParents})
        if (const QabObj value = get(pageOrForm, key); isInteger(value)) return *asInt(value);
    return untagged;
}

/// What all streams of a page share.
struct Collection {
    QabDoc doc;
    /// Null when hidden text counts too.
    QDOCContext layers;
    RunStore store;
    NestingContext nesting;
};

/// Of what a form or an annotation shows, given those of its surroundings.
std::span<const QDOCMD> membershipsInside(Collection& collection, std::span<const QDOCMD> outer, QabObj formOrAnnot) {
    const std::optional<QabObj> entry = getDict(formOrAnnot, atom::OC);
    // An entry that yields no membership changes nothing: the surroundings then apply alone.
    const QDOCMD own = entry ? QDOCMDGetFromQabObj(*entry) : nullptr;
    return own ? collection.store.extended(outer, own) : outer;
}

/// Listens to one content stream.
class StreamCollector final : public QDDrawCallbacks {
public:
    StreamCollector(Collection& collection, const RunningStream& running, const TextOrigin& origin)
        : collection_(collection), running_(running), origin_(origin) {}

    PlayResult showText(const QDPlayStep& step, Play) override {
        if (!collection_.layers || QDOCContextContentIsVisible(collection_.layers))
            collection_.store.QDTextCollectorAddRuns(step.element.as<TextElement>(), step.state, origin_);
        return Continue;
    }

    PlayResult drawXObject(const QDPlayStep& step, Play play, YRipRect&) override {
        const auto& element = step.element.as<XObjectElement>();
        const QabObj form = element.xobject->object;
        // Leaving out an image or a hidden form does not stop the stream; the text after it is
        // still collected.
        if (!element.isForm || !isXObjectShown(collection_.layers, form)) return Continue;
        // The form starts from the state at its call, and falls back on the resources of the
        // stream that calls it.
        runForm(form, step.state.ctmReal, play.resources, &step.state,
                membershipsInside(collection_, origin_.memberships, form));
        return Continue;
    }

    void beginMarkedContent(QDContentGState& state, QUAtom, QabObj properties) override {
        // Only a dictionary touches the number: with 7 in force, a sequence without one stays at
        // 7, and a dictionary without an integer MCID sets untagged.
        if (isDict(properties)) {
            const QabObj mcid = get(properties, atom::MCID);
            state.mcid = isInteger(mcid) ? *asInt(mcid) : untagged;
        }
        // Pushed even when the properties are no dictionary, because endMarkedContent pops at
        // every end; without this push, that pop would have no partner.
        if (collection_.layers) QDOCContextPushOCDict(collection_.layers, properties);
    }

    void endMarkedContent(QDContentGState& state) override {
        state.mcid = untagged;
        if (collection_.layers) QDOCContextPopOCMD(collection_.layers);
    }

    /// `placement` leads from the space that the form's own matrix maps to, to the page.
    void runForm(QabObj form, const FloatMatrix& placement, QabObj fallbackResources, const QDContentGState* baseState,
                 std::span<const QDOCMD> memberships) {
        // Asked of the running streams before the form joins them below, so that the answer takes
        // in the streams around it.
        if (!isStream(form) || !running_.mayInvoke(form)) return;
        const RunningStream running(running_, form);
        // The form brings its own structure parent and ID, while being inside an annotation is
        // handed down to forms at any depth.
        StreamCollector inner(collection_, running,
                              {.structParent = structParentOf(form),
                               .form = QabObjGetID(form),
                               .inAnnotation = origin_.inAnnotation,
                               .memberships = memberships});
        // Holding a share here keeps the bytes alive until execute has returned.
        const std::shared_ptr<const Bytes> content = collection_.nesting.contentOf(form);
        QDContentContext context({.doc = collection_.doc,
                                  .data = *content,
                                  .resources = resourcesOf(form, fallbackResources),
                                  .mode = InterpretMode::TextOnly,
                                  .baseState = baseState,
                                  .recorded = &collection_.nesting.recorded,
                                  .stream = form},
                                 inner);
        // The form's own matrix applies first. If it doubles and the placement moves by 100, x =
        // 10 goes to 20 and then to 120; the other order would give 220.
        context.setBaseMatrix(readMatrix(get(form, atom::Matrix)).then(placement));
        context.execute();
    }

private:
    Collection& collection_;
    const RunningStream& running_;
    const TextOrigin origin_;
};

// Runs the page's own contents. Forms are reached from here through drawXObject, but annotations
// are not, as they hang on the page and not on its stream.
void collectContents(Collection& collection, QDPage page) {
    ContentSource source = contentSourceOf(page);
    source.mode = InterpretMode::TextOnly;
    source.owner = nullptr;  // A list without graphics is of no use to the cache.

    const RunningStream running(collection.nesting);
    StreamCollector collector(collection, running, {.structParent = structParentOf(page->object)});
    QDContentContext context(source, collector);
    // This points into the local source, which must therefore outlive the run.
    context.playState().cullRects = {&source.region, 1};
    context.execute();
}

void QDTextCollectorAnnotText(Collection& collection, QDPage page, QabObj annot) {
    // Missing flags count as 0, so the annotation is shown. These flags apply even when there is
    // no layer context.
    const uint32_t flags = getInt(annot, atom::F).value_or(0);
    if (flags & (QDAnnotHidden | QDAnnotNoView)) return;
    const QabObj form = normalAppearanceOf(annot);
    const std::optional<FloatMatrix> fit = appearanceFit(annot, form, geometryOf(page).rotation);
    // The annotation and its appearance can each have a layer entry, and either one can hide the
    // text.
    if (!fit || !isXObjectShown(collection.layers, annot) || !isXObjectShown(collection.layers, form)) return;

    const RunningStream running(collection.nesting);
    // The annotation's membership goes in first and the appearance's is added to it, so the text
    // carries both.
    const auto memberships = membershipsInside(collection, membershipsInside(collection, {}, annot), form);
    // This collector hears no stream itself. It only lends runForm its origin, and there is no
    // base state because no stream calls the appearance.
    StreamCollector(collection, running, {.inAnnotation = true})
        .runForm(form, *fit, QDPageGetQabResources(page), nullptr, memberships);
}

}  // namespace

std::unique_ptr<QDTextCollector> QDPageCollectText(QDPage page, QDOCContext context) {
    // The store is built on this object, which stays at its address when the pointer is returned.
    auto collector = std::make_unique<QDTextCollector>();
    Collection collection{.doc = page->doc->objects, .layers = context, .store = RunStore(*collector)};
    collectContents(collection, page);
    // Each annotation has an attempt to itself, so one that cannot be read does not cost the page
    // the text of the others. A failure in the page's contents above does end the call.
    for (const QabObj annot : elementsOf(get(page->object, atom::Annots)))
        attempt([&] { QDTextCollectorAnnotText(collection, page, annot); });

    // Duplicates are looked for among the runs that splitting leaves, so the split comes first.
    QDTextCollectorSplitRuns(*collector);
    QDTextCollectorDropDuplicateRuns(*collector);
    return collector;
}

}  // namespace nimbrel
