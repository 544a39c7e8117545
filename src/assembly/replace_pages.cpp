// Giving pages the look of others.
#include <nimbrel/assembly.h>

#include "assembly/clean_up.h"
#include "assembly/merge_layers.h"
#include "document/damaged_file.h"
#include "document/document.h"
#include "document/pages/inherited.h"
#include "document/pages/lost_pages.h"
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

/// What a page gets from another.
struct Look {
    // Except for source, which stays the original page object and serves to tell whether a page
    // gets its own look back, these are copies. A look therefore still holds when the page it came
    // from is itself replaced.
    QabObj source, contents, resources, thumbnail;
    PageGeometry geometry;
};

// Members are initialised in the order of declaration, and it matters here: copies needs doc, and
// resources needs both. Callers give the first five values only.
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
    OwnCopies ownCopies{};
    std::vector<Look> looks{};

    // Both ends are inclusive: first 4 and count 3 give 6.
    int32_t last() const { return first + count - 1; }
    int32_t sourceLast() const { return sourceFirst + count - 1; }
};

// Reads one source page, changing neither it nor the page that will get the look. Resources are
// looked up through the ancestors, since the page may hold none itself.
Look copyLook(Replacement& replacement, int32_t number) {
    const PagePtr page = acquirePage(replacement.source, number);
    raiseIf(page->passingFailure);
    const QabObj source = page->object, resources = QDDictGetInherited(source, atom::Resources);
    const bool isOwn = replacement.doc == replacement.source;
    // This must come before the copying below. It enters copies from earlier operations in the
    // table, where the deep copy finds them instead of making new ones.
    if (!isOwn) replacement.resources.offerTo(source);
    const auto copyOf = [&](QabObj value) { return QDObjDeepCopy(replacement.copies, value); };
    return {source, copyOf(get(source, atom::Contents)),
            isOwn ? ownCopyOf(resources, replacement.ownCopies) : copyOf(resources), copyOf(get(source, atom::Thumb)),
            geometryOf(page.get())};
}

/// A host that cancels it still gets the pages that are ready.
void copyLooks(Replacement& replacement, const Progress& progress, QDCancelProc cancel, void* cancelData) {
    // At most about a hundred steps for round counts: 250 pages report every 2nd page. With fewer
    // than 100 the division gives 0, so the step is raised to 1, which also keeps the remainder
    // below defined.
    const int32_t progressStep = std::max(1, replacement.count / 100);
    for (int32_t done = 0; done < replacement.count; ++done) {
        if (isCancelled(cancel, cancelData)) return;
        checkTime();
        replacement.looks.push_back(copyLook(replacement, replacement.sourceFirst + done));
        if ((done + 1) % progressStep == 0) progress.set(done + 1);
    }
}

// Goes over the looks and not over count, because a cancelled run has fewer of them; the pages
// after those stay as they were. All looks exist before the first page changes, so the ranges may
// overlap in one document: with first 1, sourceFirst 0 and count 3, page 1 both gets a look and
// gives one.
void replacePages(Replacement& replacement) {
    const QDDoc doc = replacement.doc;
    std::vector<QabObj> exchanged;
    for (int32_t number = replacement.first; const Look& look : replacement.looks) {
        const QabObj page = QDDocGetPageObjByNum(doc, number++);
        // A missing page fails here, before the second loop has altered any.
        require(!isNull(page), error::InvalidObject);
        // A page that gets its own look back does not count as exchanged.
        if (ObjKey(page) != ObjKey(look.source)) exchanged.push_back(page);
    }
    replacement.cleanUp.exchangeContents(exchanged);

    const Uninterrupted exchange;  // A page with a part of another's look would be neither.
    for (int32_t number = replacement.first; const Look& look : replacement.looks) {
        const PagePtr page = acquirePage(doc, number++);
        require(!isNull(page->object), error::InvalidObject);
        // Taken before the exchange, after which the page no longer leads to them.
        const QabObj oldResources = QDPageGetQabResources(page.get());
        handDownResources(page->object, nullObj);
        noteOrphans(doc, oldResources);
        exchangeContents(page.get(), look.contents, look.resources);
        noteOrphans(doc, look.resources);
        QDPageDiscardQDEContent(doc, page->object);

        QDPageSetRotate(page.get(), look.geometry.rotation);
        QDPageSetMediaBox(page.get(), &look.geometry.mediaBox);
        QDPageSetCropBox(page.get(), &look.geometry.cropBox);
        // A source page without a thumbnail gives null, so no picture of the former contents
        // remains.
        QabDictPut(page->object, atom::Thumb, look.thumbnail);
        QDPageNotifyContentsDidChange(page.get());
    }
}

/// The layers that leave with the old contents go out of the list that viewers show, and those of the new ones go in.
void replaceWithLayers(Replacement& replacement, const LossWatch& losses) {
    const QDDoc doc = replacement.doc;
    const int32_t first = replacement.first;
    // Has to be asked while the old contents are in place, since it depends on what the pages use
    // now.
    std::vector<QDOCG> leaving = QDDocGetOCGsOnlyInPageRange(doc, first, replacement.last());
    changeWithGroups(doc, leaving, [&] {
        // A page must not show its new contents before their hidden layers are off.
        if (doc != replacement.source) QDDocMergeOptionalContent(doc, replacement.source, replacement.copies);
        // Last check before pages change; the caller checks once more at the end.
        losses.check();
        replacePages(replacement);
        // Some groups may still be in use, by pages that a cancelled run did not reach or by new
        // contents from the same document.
        removeUsedGroups(leaving, doc, first, replacement.last());
    });
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

// The unnamed number is ignored. Work runs in stages: fetch and check the source, copy all looks,
// then exchange them together with the layers.
void QDDocReplacePages(QDDoc doc, int32_t first, QDDoc source, int32_t sourceFirst, int32_t count, int32_t,
                       const QDProgressMonitor* monitor, void* monitorData, QDCancelProc cancel, void* cancelData) {
    guarded([&] {
        require(doc && source);
        require(QDDocCanModifyPages(doc) && QDDocHasOwnerAccess(source), error::NotPermitted);
        // Subtracting count avoids the overflow that first + count could have. In a document of 10
        // pages, a count of 3 allows first up to 7.
        require(count >= 1 && first >= 0 && first <= QDDocGetNumPages(doc) - count && sourceFirst >= 0 &&
                sourceFirst <= QDDocGetNumPages(source) - count);

        const DocPtr open = keepOpen(doc), openSource = keepOpen(source);
        Replacement replacement{doc, first, source, sourceFirst, count};
        const int32_t last = replacement.last(), sourceLast = replacement.sourceLast();
        // The three functions are the notice before, the work, and the notices after, which pass
        // on the failure code.
        runAnnounced([&] { Notify_PDDocWillReplacePages(doc, first, last, source, sourceFirst, sourceLast); },
                     [&] {
                         const LossWatch losses;
                         const auto fetch = [&] {
                             fetchWhole(source);
                             requireSoundFile(source);
                             VisitedSet checked;
                             for (int32_t number = sourceFirst; number <= sourceLast; ++number)
                                 requireInReach(source, number, checked);
                             QDDocStopRemoteBrowse(doc);
                         };
                         // Stopping during the fetch ends the work before clean-up begins or
                         // anything is copied.
                         if (!runUnlessStopped(cancel, cancelData, fetch)) return;
                         const Progress progress(monitor, monitorData, count);
                         replacement.cleanUp.begin();
                         copyLooks(replacement, progress, cancel, cancelData);
                         replaceWithLayers(replacement, losses);
                         // Reached only if the exchange succeeded, so copies from a failed run are
                         // not remembered.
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
