// Building page records, and handing them out.
#include "document/pages/page.h"

#include <nimbrel/notifications.h>

#include "document/document.h"
#include "document/pages/inherited.h"
#include "document/remote.h"
#include "support/atoms.h"
#include "support/files/read_watch.h"
#include "support/files/waiting.h"

namespace nimbrel {
namespace {

bool fileIsUnreadable(QDDoc doc) {
    if (doc->hasDamagedFile) return true;
    const std::lock_guard lock(lockOf(doc->objects));
    return QUFileReadProbeFailed(doc->file);
}

/// Makes `page` the real page or, when that cannot be read, a placeholder. True for the real one.
bool buildOrStandIn(QDDoc doc, int32_t number, QDPage page) {
    const QUErrorCode failure = attempt([&] {
        require(QDDocRemoteFetchPage(doc, number), error::FileTimeout);
        const ReadWatch reads(doc->file);
        QDDocBuildPageRecord(doc, number, page);
        raiseIf(reads.failure());
    });
    // This stands outside the attempt, so a failure raised here reaches the caller instead of
    // making a placeholder.
    requireArrived();
    // A passing failure is kept as it is, and another one becomes FileIO while the file cannot be
    // read. Anything else gives 0, which makes the placeholder final, since acquireRecord only
    // retries records with a passing failure.
    page->passingFailure = isPassing(failure) ? failure : failure != 0 && fileIsUnreadable(doc) ? error::FileIO : 0;
    if (failure == 0) return true;

    page->doc = doc;
    page->number = number;
    page->setObject(nullObj);
    return false;
}

// `wasPlaceholder` is true only if a placeholder from the cache has just become the real page. One
// that failed again leaves it false, so QDDocAcquirePage announces nothing.
struct Acquired {
    QDPage page;
    bool wasPlaceholder = false;
};

// Finding, building and counting the reference happen under one lock, because a record without
// references is freed when it leaves the cache.
Acquired acquireRecord(QDDoc doc, int32_t number) {
    return waitingUnlocked([&] {
        const std::lock_guard lock(doc->pageCache.lock);
        Acquired result{doc->pageCache.find(number)};
        if (!result.page) {
            auto page = std::make_unique<QDPageRec>();
            buildOrStandIn(doc, number, page.get());
            result.page = doc->pageCache.store(std::move(page));
        } else if (result.page->passingFailure && !fileIsUnreadable(doc)) {
            // The retry fills the same record, so hosts that hold the placeholder get the real
            // page through the pointer they have.
            result.wasPlaceholder = buildOrStandIn(doc, number, result.page);
        }
        ++result.page->references;
        return result;
    });
}

}  // namespace

// Reading the geometry belongs to the build: if that fails, buildOrStandIn makes a placeholder.
void QDDocBuildPageRecord(QDDoc doc, int32_t number, QDPage page) {
    const QabObj object = QDDocGetPageObjByNum(doc, number);
    require(isDict(object), error::ExpectedDict);
    page->doc = doc;
    page->number = number;
    page->setObject(object);
    geometryOf(page);
}

// The number is asked after the change, which may have moved the page. The record has to outlive
// `change`, as its document is read afterwards.
void changePage(QDPage page, int16_t kind, const std::function<void()>& change) {
    require(page != nullptr);
    const QUErrorCode failure = attempt(change);
    const int32_t number = QDPageGetNumber(page);
    Notify_PDDocDidChangePages(page->doc, kind, number, number, failure);
    raiseIf(failure);
}

void announceAndChangePage(QDPage page, int16_t kind, const std::function<void()>& change) {
    require(page != nullptr);
    const int32_t number = QDPageGetNumber(page);
    Notify_PDDocWillChangePages(page->doc, kind, number, number);
    changePage(page, kind, change);
}

int32_t QDDocPageNumFromPageObj(QDDoc doc, QabObj page) {
    followPageTree(doc);
    return waitingUnlocked([&] {
        const std::lock_guard lock(doc->pageCache.lock);
        return doc->pageTable.numberOf(page);
    });
}

}  // namespace nimbrel

using namespace nimbrel;

int32_t QDDocGetNumPages(QDDoc doc) {
    if (!doc) return 0;
    followPageTree(doc);
    return doc->pageTable.size();
}

// The announcement waits until the cache lock of acquireRecord is released. `page` already owns
// the reference by then, so a failure from here on gives it back.
QDPage QDDocAcquirePage(QDDoc doc, int32_t index) {
    return guarded([&] {
        require(QDDocIsRegistered(doc) && index >= 0 && index < QDDocGetNumPages(doc));
        const auto [record, wasPlaceholder] = acquireRecord(doc, index);
        PagePtr page(record);
        if (wasPlaceholder) Notify_PDDocDidChangePages(doc, QDPageMediaBoxSet, index, index, 0);
        return page;
    });
}

// The record stays in memory at zero references. One release too many fails with ReleaseUnlocked
// and leaves the count at 0.
void QDPageRelease(QDPage page) {
    if (!page) return;
    guarded([&] {
        const std::lock_guard lock(page->doc->pageCache.lock);
        require(page->references > 0, error::ReleaseUnlocked);
        --page->references;
    });
}

// This also resets records of pages that have left the tree. A host that releases its page after
// this gets ReleaseUnlocked.
int32_t QDDocReleaseAllPages(QDDoc doc) {
    return guarded([&] {
        require(doc != nullptr);
        const std::lock_guard lock(doc->pageCache.lock);
        doc->pageCache.forEach([](QDPage page) { page->references = 0; });
        return QDDocGetNumPages(doc);
    });
}

QabObj QDDocGetPageObjByNum(QDDoc doc, int32_t index) {
    return guarded([&] {
        require(doc != nullptr);
        followPageTree(doc);
        return waitingUnlocked([&] {
            const std::lock_guard lock(doc->pageCache.lock);
            return doc->pageTable.page(index);
        });
    });
}

int32_t QDPageNumFromQabObj(QabObj object) {
    return guarded([&] {
        const QDDoc doc = QDDocFromQabDoc(QabObjGetDocOrNull(object));
        return doc ? QDDocPageNumFromPageObj(doc, object) : -1;
    });
}

QDDoc QDPageGetDoc(QDPage page) { return page->doc; }

// A number of 0 or more is taken from the record. With -1 the page is looked up by its object,
// which finds one that has come back to the tree; a failed look-up answers -1.
int32_t QDPageGetNumber(QDPage page) {
    followPageTree(page->doc);
    return page->number >= 0 ? page->number
                             : valueOr(-1, [&] { return QDDocPageNumFromPageObj(page->doc, page->object); });
}

QabObj QDPageGetQabObj(QDPage page) { return page->object; }

QabObj QDPageGetQabResources(QDPage page) {
    return guarded([&] { return QDDictGetInherited(page->object, atom::Resources); });
}
