// Turning what a context shows into ordinary content, and removing the rest.
#include <nimbrel/annotations.h>
#include <nimbrel/content_elements.h>
#include <nimbrel/content_pages.h>

#include "assembly/clean_up.h"
#include "assembly/marked_containers.h"
#include "document/document.h"
#include "document/pages/page.h"
#include "edit/form.h"
#include "edit/page_contents.h"
#include "features/layers/page_groups.h"
#include "features/layers/records.h"
#include "features/layers/visibility.h"
#include "support/plugins/notifications.h"

namespace nimbrel {
namespace {

/// A pattern's cell is content like that of a form.
bool flattenPattern(QabObj pattern, QabObj resources, QDOCContext context) {
    const Ref<QDEFormRec> cell = formOf(pattern, resources);
    const Ref<QDEContentRec> content = cell->obtainContent();
    if (!QDEContentFlattenOC(content.get(), context)) return false;
    QDEFormUpdateFromContent(*cell, *content, /*newBox=*/false);
    // A tiling pattern is told by its PatternType and has no Subtype, so the keys that mark a form
    // must not stay on it once the cell is written back.
    QabDictPut(pattern, atom::Type, makeName(atom::Pattern));
    QabDictRemove(pattern, atom::Subtype);
    return true;
}

// True also means that there was nothing to do. On false, patterns that were already flattened
// stay so.
bool flattenContents(QDPage page, QDOCContext context, CleanUp& cleanUp, LayerSearch& layers) {
    const QabObj resources = QDPageGetQabResources(page);
    if (!layers.refersToLayers(resources)) return true;
    for (const QabObj pattern : layers.newPatternsBelow(resources))
        if (!flattenPattern(pattern, resources, context)) return false;
    // After a failure, the page still has its layers, and so should its elements.
    ScopeExit readAgain([&] {
        if (!isContentHeld(page)) QDPageDiscardQDEContent(page->doc, page->object);
    });
    // The two scope guards run in reverse order: `release` gives the elements back first, and only
    // then does `readAgain` ask whether anyone still holds them.
    auto& content = checked<QDEContentRec>(QDPageAcquireQDEContent(page));
    const ScopeExit release([&] { QDPageReleaseQDEContent(page); });
    // Flattening changes `content` in place, so this description has to be taken before it for
    // `lossOf` to have something to compare with.
    const DescribedContent before(content);
    if (!QDEContentFlattenOC(&content, context)) return false;
    const DescribedContent after(content);
    const auto forgetLosses = [&] {
        cleanUp.removeContents(page->object, [&](QabObj item) { return after.lossOf(item, before); });
    };
    if (attempt([&] { writeContents(page, forgetLosses); }) != 0) return false;
    // From here on the elements agree with what was written, so they may be kept.
    readAgain.dismiss();
    return true;
}

// The form is wrapped as the single element of a new content, so that its own OC is judged along
// with the layers inside it. If the form is hidden, the wrapper ends up empty and is itself
// written as the appearance; otherwise the form's remaining content is.
bool flattenAppearance(QabObj stream, QDOCContext context, LayerSearch& layers) {
    if (!layers.refersToLayers(stream)) return true;
    const Ref<QDEFormRec> form = formOf(stream, nullObj);
    const auto content = QDEObjNew<QDEContentRec>();
    content->elements.push_back(form);
    if (!QDEContentFlattenOC(content.get(), context)) return false;
    // A hidden appearance becomes an empty one, since viewers would make up for a missing one.
    QDEContentRec& rest = content->elements.empty() ? *content : *form->obtainContent();
    QDEFormUpdateFromContent(*form, rest, /*newBox=*/false);
    QabDictRemove(stream, atom::OC);
    // The stream has changed, so what the search knew of it no longer holds, and the same search
    // goes on to other annotations.
    layers.forget(stream);
    return true;
}

// An entry of AP is either a stream or a dictionary of states. All states are flattened, not just
// the current one: with N holding On and Off, both are rewritten.
bool flattenAppearances(QDAnnot annot, QDOCContext context, LayerSearch& layers) {
    for (const DictPair& mode : pairsOf(get(annot, atom::AP))) {
        if (isStream(mode.value) && !flattenAppearance(mode.value, context, layers)) return false;
        for (const DictPair& state : pairsOf(isDict(mode.value) ? mode.value : nullObj))
            if (isStream(state.value) && !flattenAppearance(state.value, context, layers)) return false;
    }
    return true;
}

bool flattenAnnots(QDPage page, QDOCContext context, CleanUp& cleanUp, LayerSearch& layers) {
    const QabObj annots = get(page->object, atom::Annots);
    if (!layers.refersToLayers(annots)) return true;
    std::vector<QabObj> hidden;
    for (const QDAnnot annot : elementsOf(annots)) {
        if (QDAnnotIsCurrentlyVisible(annot, context)) {
            if (!flattenAppearances(annot, context, layers)) return false;
            // Visibility was decided from this key, so it can go only after the test above.
            if (has(annot, atom::OC)) QDAnnotRemoveOCMD(annot);
        } else {
            hidden.push_back(annot);
        }
    }
    // Removal waits until the walk over the array is over. If an appearance fails, no annotation
    // is removed.
    cleanUp.removeAnnotations(page, hidden);
    return true;
}

bool flattenPage(QDPage page, QDOCContext context, LayerSearch& layers) {
    // Without a context, a new one made with `QDOCInitOn` decides what shows. A given one is
    // copied, and the work is done with the copy.
    const OCContextPtr states(context ? QDOCContextMakeCopy(context)
                                      : QDOCContextNew(QDOCInitOn, nullptr, nullptr, page->doc));
    CleanUp cleanUp(page->doc);
    cleanUp.begin();
    // Annotations are left alone when the contents fail, but `finish` still runs.
    const bool isFlat =
        flattenContents(page, states.get(), cleanUp, layers) && flattenAnnots(page, states.get(), cleanUp, layers);
    cleanUp.finish();
    return isFlat;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUBool QDPageFlattenOC(QDPage page, QDOCContext context) {
    return guarded([&] {
        require(page != nullptr);
        LayerSearch layers;
        return flattenPage(page, context, layers);
    });
}

QUBool QDDocFlattenOC(QDDoc doc, QDOCContext context) {
    return valueOr<QUBool>(false, [&] {
        require(doc != nullptr);
        runAnnounced([&] { Notify_PDDocOCWillChange(doc, QDOCFlattened, nullptr); },
                     [&] {
                         const LossWatch losses;
                         LayerSearch layers;
                         // The first page that fails ends the loop by throwing. If that is number
                         // 2 of 5, pages 0 and 1 stay flat, 3 and 4 are not visited, and the
                         // catalog keeps its OCProperties.
                         for (int32_t number = 0; number < QDDocGetNumPages(doc); ++number)
                             require(flattenPage(acquirePage(doc, number).get(), context, layers),
                                     error::InvalidObject);
                         // What could not be read for the moment has kept its layers.
                         losses.check();
                         QabDictRemove(catalogOf(doc), "OCProperties"_atom);
                         optionalContentOf(doc).forgetAll();
                     },
                     [&](QUErrorCode failure) { Notify_PDDocOCDidChange(doc, QDOCFlattened, nullptr, failure); });
        return true;
    });
}
