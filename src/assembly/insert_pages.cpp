// Inserting pages of one document into another: the order of its steps.
#include <nimbrel/assembly.h>

#include <algorithm>
#include <numeric>

#include "assembly/bookmarks.h"
#include "assembly/document_parts.h"
#include "assembly/form_fields.h"
#include "assembly/form_index.h"
#include "assembly/merge_layers.h"
#include "assembly/merge_structure.h"
#include "assembly/named_destinations.h"
#include "assembly/open_links.h"
#include "assembly/page_copies.h"
#include "document/damaged_file.h"
#include "document/document.h"
#include "document/info.h"
#include "document/pages/lost_pages.h"
#include "document/progress.h"
#include "document/remote.h"
#include "document/resources/resource_copies.h"
#include "support/call_bounds.h"
#include "support/files/waiting.h"
#include "support/plugins/notifications.h"

namespace nimbrel {
namespace {

/// The procedures of a host that accompany an insertion. Any may be null.
struct Companions {
    const QDProgressMonitor* monitor;
    void* monitorData;
    QDCancelProc cancel;
    void* cancelData;
};

/// False when the host has cancelled the insertion.
bool copyPages(Insertion& insertion, const Progress& progress, const Companions& host) {
    for (size_t index = 0; index < insertion.pages.size(); ++index) {
        progress.set(int32_t(index));
        if (isCancelled(host.cancel, host.cancelData)) return false;
        copyPage(insertion, insertion.pages[index]);
    }
    return true;
}

/// Everything that changes the destination. The form comes before the pages that show its widgets, and what describes
/// the pages after them. Fails at the end if a bound has kept something from being brought along.
bool insertPages(Insertion& insertion, std::span<const int32_t> numbers, const Companions& host) {
    const LossWatch losses;
    const auto fetch = [&] {
        fetchWhole(insertion.source);
        requireSoundFile(insertion.source);
        VisitedSet checked;
        for (const int32_t number : numbers) requireInReach(insertion.source, number, checked);
        QDDocStopRemoteBrowse(insertion.destination);
    };
    if (!runUnlessStopped(host.cancel, host.cancelData, fetch)) return false;
    const bool bringsInfo = insertion.has(QDInsertAll) || QDDocGetNumPages(insertion.destination) == 0;
    require(!bringsInfo || !isInfoLost(insertion.destination), error::NeedsRepair);
    const Progress progress(host.monitor, host.monitorData, int32_t(numbers.size()), Progress::End::AsItStands);
    auto& formIndex = rememberedBy<FormIndex>(insertion.destination);
    formIndex.open();

    anchorBookmarks(insertion);
    reservePages(insertion, numbers);
    ResourceReuse resources(insertion.destination, insertion.copies);
    for (const InsertedPage& page : insertion.pages) resources.offerTo(page.source);
    QDDocMergeFormFields(insertion);
    if (insertion.has(QDInsertAll)) QDDocMergeThreads(insertion);
    if (!copyPages(insertion, progress, host)) return false;
    // The host may have deleted pages meanwhile.
    insertion.after = std::min(insertion.after, QDDocGetNumPages(insertion.destination) - 1);
    bringBookmarks(insertion);
    // Bookmarks too bring the layers that they switch. A page must not show before its hidden layers are off.
    QDDocMergeOptionalContent(insertion.destination, insertion.source, insertion.copies);
    losses.check();
    linkPages(insertion);
    QDDocMergeStructTree(insertion);
    bringScripts(insertion);
    closeLinks(insertion, insertion.has(QDInsertAll) ? mergeNamedDestinations(insertion) : MergedNames());
    if (bringsInfo) mergeInfo(insertion);
    losses.check();
    resources.keep();
    formIndex.keep();
    return true;
}

void raiseVersion(const Insertion& insertion) {
    const PdfVersion version = QabDocGetVersion(insertion.source->objects);
    if (version > QabDocGetVersion(insertion.destination->objects))
        QabDocSetVersion(insertion.destination->objects, version);
}

void QDDocInsertPagesCore(Insertion insertion, std::span<const int32_t> numbers, bool isRange, const Companions& host) {
    const QDDoc doc = insertion.destination;
    const int32_t after = insertion.after;
    const int32_t pageCount = QDDocGetNumPages(doc);
    const int32_t threadCount = QDDocGetNumThreads(doc);
    bool isComplete = true;

    const auto announceEnd = [&](QUErrorCode failure) {
        QDDocSetFlags(doc, QDDocFlagChanged);
        if (!isComplete) return;
        if (isRange) Notify_PDDocDidInsertPages(doc, after, insertion.source, numbers.front(), numbers.back(), failure);
        Notify_PDDocDidChangePages(doc, QDPagesInserted, after, pageCount + int32_t(numbers.size()), failure);
        Notify_PDDocDidChangeThumbs(doc);
        if (failure != 0) return;
        raiseVersion(insertion);
        for (int32_t index = threadCount; index < QDDocGetNumThreads(doc); ++index)
            Notify_PDDocDidAddThread(doc, QDDocGetThread(doc, index));
    };
    runAnnounced(
        [&] {
            if (isRange) Notify_PDDocWillInsertPages(doc, after, insertion.source, numbers.front(), numbers.back());
        },
        [&] { isComplete = insertPages(insertion, numbers, host); }, announceEnd);
}

/// Resolves QDLastPage, and fails for a place that the document does not have.
int32_t placeIn(QDDoc doc, int32_t after) {
    const int32_t last = QDDocGetNumPages(doc) - 1;
    if (after == QDLastPage) return last;
    require(after >= QDBeforeFirstPage && after <= last);
    return after;
}

void requireRights(QDDoc doc, QDDoc source, uint16_t access) {
    require(QDDocCanModifyPages(doc), error::NotPermitted);
    const uint32_t operation = access & QDInsertByCopying ? QDPermOpCopy : QDPermOpSecure;
    require(QDDocPermRequest(source, QDPermObjDoc, operation, nullptr) == QDPermGranted, error::NotPermitted);
}

void insertRange(QDDoc doc, int32_t after, QDDoc source, int32_t first, int32_t count, uint16_t flags, uint16_t access,
                 const Companions& host) {
    if (doc == source) return;
    require(doc && source);
    const int32_t sourceCount = QDDocGetNumPages(source);
    if (flags & QDInsertAll) {
        first = 0;
        count = sourceCount;
        flags |= QDInsertBookmarks;
    }
    if (count == QDAllPages) count = sourceCount;
    require(first >= 0 && first < sourceCount && count >= 0 && count <= sourceCount - first);
    after = placeIn(doc, after);
    requireRights(doc, source, access);
    if (count == 0) return;

    std::vector<int32_t> numbers(count);
    std::iota(numbers.begin(), numbers.end(), first);
    QDDocInsertPagesCore({doc, source, after, flags}, numbers, /*isRange=*/true, host);
}

void insertList(QDDoc doc, int32_t after, QDDoc source, std::vector<int32_t> numbers, const Companions& host) {
    if (doc == source) return;
    require(doc && source);
    const int32_t sourceCount = QDDocGetNumPages(source);
    require(std::ranges::all_of(numbers, [&](int32_t number) { return number >= 0 && number < sourceCount; }));
    after = placeIn(doc, after);
    requireRights(doc, source, /*access=*/0);
    if (!numbers.empty()) QDDocInsertPagesCore({doc, source, after, /*flags=*/0}, numbers, /*isRange=*/false, host);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDDocInsertPages(QDDoc doc, int32_t after, QDDoc source, int32_t first, int32_t count, uint16_t flags,
                      const QDProgressMonitor* monitor, void* monitorData, QDCancelProc cancel, void* cancelData) {
    QDDocInsertPagesExt(doc, after, source, first, count, flags, /*access=*/0, monitor, monitorData, cancel,
                        cancelData);
}

void QDDocInsertPagesExt(QDDoc doc, int32_t after, QDDoc source, int32_t first, int32_t count, uint16_t flags,
                         uint16_t access, const QDProgressMonitor* monitor, void* monitorData, QDCancelProc cancel,
                         void* cancelData) {
    guarded([&] {
        insertRange(doc, after, source, first, count, flags, access, {monitor, monitorData, cancel, cancelData});
    });
}

void QDDocInsertPagesExt2(QDDoc doc, int32_t after, QDDoc source, const int32_t* pages, int32_t count, QUBool sort,
                          const QDProgressMonitor* monitor, void* monitorData, QDCancelProc cancel, void* cancelData) {
    guarded([&] {
        require(pages && count >= 0);
        std::vector<int32_t> numbers(pages, pages + count);
        if (sort) std::ranges::sort(numbers);
        insertList(doc, after, source, std::move(numbers), {monitor, monitorData, cancel, cancelData});
    });
}
