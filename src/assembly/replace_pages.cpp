// Giving pages the look of others.
#include <nimbrel/assembly.h>

#include "assembly/clean_up.h"
#include "assembly/merge_layers.h"
#include "document/document.h"
#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "document/progress.h"
#include "document/remote.h"
#include "document/resources/orphans.h"
#include "document/resources/resource_copies.h"
#include "document/resources/resource_parts.h"
#include "edit/page_contents.h"
#include "edit/page_resources.h"
#include "features/layers/page_groups.h"
#include "support/call_bounds.h"
#include "support/files/waiting.h"
#include "support/plugins/notifications.h"

namespace nimbrel {
namespace {

struct Replacement {
    QDDoc doc;
    int32_t first;
    QDDoc source;
    int32_t sourceFirst;
    int32_t count;
    QDCopyTable copies{doc->objects};
    ResourceReuse resources{doc, copies};
    CleanUp cleanUp{doc};
    /// Of what pages of the same document draw.
    CopyTable ownCopies{};
    /// What is known to have resources of its own.
    VisitedSet haveResources{};

    int32_t last() const { return first + count - 1; }
    int32_t sourceLast() const { return sourceFirst + count - 1; }
    /// Pages that move up within one document are replaced from the last, so that none is replaced before it is copied.
    int32_t offset(int32_t step) const { return doc == source && first > sourceFirst ? count - 1 - step : step; }
};

void replacePage(Replacement& replacement, int32_t offset) {
    const PagePtr page = acquirePage(replacement.doc, replacement.first + offset);
    const PagePtr source = acquirePage(replacement.source, replacement.sourceFirst + offset);
    require(!isNull(page->object) && !source->awaitsFile, error::InvalidObject);
    const auto put = [&](QUAtom key, QabObj value) {
        QabDictPut(page->object, key, QDObjDeepCopy(replacement.copies, value));
    };
    if (replacement.doc != replacement.source) replacement.resources.offerTo(source->object);
    const QabObj oldResources = QDPageGetQabResources(page.get());
    handDownResources(page->object, oldResources, replacement.haveResources);
    noteOrphans(replacement.doc, oldResources);
    put(atom::Contents, get(source->object, atom::Contents));
    const QabObj resources = QDDictGetInherited(source->object, atom::Resources);
    if (replacement.doc == replacement.source)
        QabDictPut(page->object, atom::Resources, ownCopyOf(resources, replacement.ownCopies));
    else
        put(atom::Resources, resources);
    noteOrphans(replacement.doc, get(page->object, atom::Resources));
    if (ObjKey(page->object) != ObjKey(source->object)) replacement.cleanUp.exchangeContents(page->object);
    QDPageDiscardQDEContent(replacement.doc, page->object);

    QDPageSetRotate(page.get(), source->rotation);
    QDPageSetMediaBox(page.get(), &source->mediaBox);
    QDPageSetCropBox(page.get(), &source->cropBox);
    put(atom::Thumb, get(source->object, atom::Thumb));
    QDPageNotifyContentsDidChange(page.get());
}

void replacePages(Replacement& replacement, const Progress& progress, QDCancelProc cancel, void* cancelData) {
    const int32_t progressStep = std::max(1, replacement.count / 100);
    for (int32_t done = 0; done < replacement.count; ++done) {
        if (isCancelled(cancel, cancelData)) return;
        checkTime();
        replacePage(replacement, replacement.offset(done));
        if ((done + 1) % progressStep == 0) progress.set(done + 1);
    }
}

/// The layers that leave with the old contents go out of the list that viewers show, and those of the new ones go in.
void replaceWithLayers(Replacement& replacement, const std::function<void()>& replace) {
    const QDDoc doc = replacement.doc;
    const int32_t first = replacement.first;
    std::vector<QDOCG> leaving = QDDocGetOCGsOnlyInPageRange(doc, first, replacement.last());
    const auto replaceAll = [&] {
        replace();
        removeUsedGroups(leaving, doc, first, replacement.last());
        QDOCOrderRemoveOCGs(get(QDOCConfigGetQabObj(QDDocGetOCConfig(doc)), "Order"_atom), leaving);
        if (doc != replacement.source) QDDocMergeOptionalContent(doc, replacement.source, replacement.copies);
    };
    if (leaving.empty()) return replaceAll();
    const QDOCConfig config = QDDocGetOCConfig(doc);
    runAnnounced([&] { Notify_PDDocOCWillChange(doc, QDOCPagesChanged, config); }, replaceAll,
                 [&](QUErrorCode failure) { Notify_PDDocOCDidChange(doc, QDOCPagesChanged, config, failure); });
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDDocReplacePages(QDDoc doc, int32_t first, QDDoc source, int32_t sourceFirst, int32_t count, int32_t,
                       const QDProgressMonitor* monitor, void* monitorData, QDCancelProc cancel, void* cancelData) {
    guarded([&] {
        require(doc && source);
        require(QDDocCanModifyPages(doc) && QDDocHasOwnerAccess(source), error::NotPermitted);
        require(count >= 1 && first >= 0 && first <= QDDocGetNumPages(doc) - count && sourceFirst >= 0 &&
                sourceFirst <= QDDocGetNumPages(source) - count);

        Replacement replacement{doc, first, source, sourceFirst, count};
        const int32_t last = replacement.last(), sourceLast = replacement.sourceLast();
        runAnnounced([&] { Notify_PDDocWillReplacePages(doc, first, last, source, sourceFirst, sourceLast); },
                     [&] {
                         const LossWatch losses;
                         const auto fetch = [&] {
                             fetchWhole(source);
                             QDDocStopRemoteBrowse(doc);
                         };
                         if (!runUnlessStopped(cancel, cancelData, fetch)) return;
                         const Progress progress(monitor, monitorData, count);
                         replacement.cleanUp.begin();
                         replaceWithLayers(replacement,
                                           [&] { replacePages(replacement, progress, cancel, cancelData); });
                         replacement.resources.keep();
                         replacement.cleanUp.finish();
                         losses.check();
                     },
                     [&](QUErrorCode failure) {
                         Notify_PDDocDidReplacePages(doc, first, last, source, sourceFirst, sourceLast, failure);
                         Notify_PDDocDidChangePages(doc, QDPagesReplaced, first, last, failure);
                     });
    });
}
