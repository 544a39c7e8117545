// Deleting pages.
#include <algorithm>

#include "assembly/clean_up.h"
#include "document/document.h"
#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "document/pages/page_tree_edit.h"
#include "document/progress.h"
#include "document/remote.h"
#include "document/resources/orphans.h"
#include "edit/page_contents.h"
#include "features/layers/page_groups.h"
#include "support/atoms.h"
#include "support/call_bounds.h"
#include "support/complete.h"
#include "support/plugins/notifications.h"

namespace nimbrel {
namespace {

void removeThreadsWithoutBeads(QDDoc doc) {
    for (int32_t index = QDDocGetNumThreads(doc); index-- > 0;) {
        const QabObj thread = QDDocGetThread(doc, index);
        if (isDict(get(thread, atom::F))) continue;
        QDDocRemoveThread(doc, index);
        QabObjDestroy(thread);
    }
    if (QDDocGetNumThreads(doc) == 0) QabDictRemove(catalogOf(doc), atom::Threads);
}

/// Looks all of them up before anything changes, and fails for a tree so deep that taking them out would never end.
std::vector<QabObj> pageObjects(QDDoc doc, int32_t first, int32_t last) {
    constexpr int64_t timePerAncestor = 500;  // nanoseconds
    int64_t ancestors = 0;
    std::vector<QabObj> pages;
    for (int32_t number = first; number <= last; ++number) {
        const QabObj page = QDDocGetPageObjByNum(doc, number);
        require(isDict(page), error::BadRoot);
        ancestors += std::ssize(ancestorsOf(page));
        requireTime(ancestors * timePerAncestor);
        pages.push_back(page);
    }
    return pages;
}

/// A host may have taken a page that it holds out of the tree and put it back.
void requireUnused(QDDoc doc, int32_t first, int32_t last) {
    doc->pageCache.forEach([&](QDPage page) {
        if (!QDPageIsInUse(page)) return;
        const int32_t number = QDPageGetNumber(page);
        require(number < first || number > last, error::PagesInUse);
    });
}

void removePages(QDDoc doc, int32_t first, int32_t last, CleanUp& cleanUp) {
    PageTreeEdit edit(doc);
    requireUnused(doc, first, last);
    const std::vector<QabObj> pages = pageObjects(doc, first, last);
    const std::vector<QabObj> annots = cleanUp.annotationsLeavingWith(pages);
    const Uninterrupted deletion;
    cleanUp.forget(pages, annots);
    removeThreadsWithoutBeads(doc);
    for (const QabObj page : pages) noteOrphans(doc, QDDictGetInherited(page, atom::Resources));
    QDPageTreeUnlink(pages);
    // What still refers to them must not keep them in the file, whether the rest succeeds or not.
    const ScopeExit destroy([&] {
        for (const QabObj page : pages) QabObjDestroy(page);
        for (const QabObj annot : annots) QabObjDestroy(annot);
    });
    for (const QabObj page : pages) QDPageDiscardQDEContent(doc, page);
    edit.erased(first, int32_t(pages.size()));
}

void deletePages(QDDoc doc, int32_t first, int32_t last) {
    CleanUp cleanUp(doc);
    cleanUp.begin();
    removePages(doc, first, last, cleanUp);
    QDDocSetFlags(doc, QDDocFlagChanged);
    cleanUp.finish();
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDDocDeletePages(QDDoc doc, int32_t first, int32_t last, const QDProgressMonitor* monitor, void* monitorData) {
    guarded([&] {
        passPageEditGate(doc);
        const DocPtr open = keepOpen(doc);
        if (last == QDLastPage) last = QDDocGetNumPages(doc) - 1;
        const auto requirePages = [&] { require(first >= 0 && first <= last && last < QDDocGetNumPages(doc)); };
        requirePages();

        runAnnounced(
            [&] {
                Notify_PDDocWillChangePages(doc, QDPagesDeleted, first, last);
                Notify_PDDocWillDeletePages(doc, first, last);
            },
            [&] {
                // The monitor may change the document too. So it hears of all steps before the work and after it.
                const int32_t count = last - first + 1, step = std::max(1, count / 100);
                const Progress progress(monitor, monitorData, count + count / 5);
                for (int32_t page = 0; page < count; page += step) progress.set(page);
                requirePages();
                QDDocStopRemoteBrowse(doc);
                changeWithGroups(doc, complete([&] { return QDDocGetOCGsOnlyInPageRange(doc, first, last); }),
                                 [&] { deletePages(doc, first, last); });
            },
            [&](QUErrorCode failure) {
                Notify_PDDocDidDeletePages(doc, first, last, failure);
                Notify_PDDocDidChangePages(doc, QDPagesDeleted, first, last, failure);
            });
    });
}
