#include "content/display_list/cache.h"

#include <list>
#include <mutex>
#include <unordered_map>

#include "document/document.h"
#include "document/pages/page.h"
#include "objects/access.h"

namespace nimbrel {
namespace {

using Leftovers = std::vector<std::shared_ptr<const AdoptedObjects>>;

struct QDDisplayListCache {
    struct Entry {
        QabDoc doc;
        ObjKey page;
        ObjKey contents;
        YRipRect region;
        std::shared_ptr<const QDDisplayList> list;
    };
    using Position = std::list<Entry>::iterator;

    Position erase(Position entry) {
        if (auto objects = entry->list->adoptedObjects()) leftovers[entry->doc].push_back(std::move(objects));
        bytes -= entry->list->byteCount();
        byPage.erase(entry->page);
        return entries.erase(entry);
    }

    void erasePage(QDPage page) {
        if (const auto found = byPage.find(ObjKey(page->object)); found != byPage.end()) erase(found->second);
    }

    std::mutex lock;
    std::list<Entry> entries;  ///< The most recently used first.
    std::unordered_map<ObjKey, Position> byPage;
    /// The objects of lists that have left. One document's draw may push out another's list, but must not reach into
    /// that document, which may be busy or closing on another thread. They wait for its own next call.
    std::unordered_map<QabDoc, Leftovers> leftovers;
    size_t bytes = 0;
    size_t budget = 0;
    uint64_t invalidations = 0;
};

QDDisplayListCache& theCache() { return immortal<QDDisplayListCache>(); }

/// Locks the cache on behalf of one document, and destroys that document's leftovers once the lock is given up.
class LockedFor {
public:
    explicit LockedFor(QabDoc doc) : doc_(doc), lock_(theCache().lock) {}
    ~LockedFor() {
        const auto leftovers = theCache().leftovers.extract(doc_);
        lock_.unlock();
    }

private:
    QabDoc doc_;
    std::unique_lock<std::mutex> lock_;
};

/// Attached to each document that has had a list in the cache.
struct PurgeAtClose {
    explicit PurgeAtClose(QabDoc objects) : doc(objects) {}
    ~PurgeAtClose() { QDDisplayListCachePurgeDoc(doc); }
    QabDoc doc;
};

}  // namespace

void QDDisplayListCacheInit(int32_t megabytes) {
    constexpr int32_t mostMegabytes = 200;
    setDisplayListInvalidator(QDDisplayListCacheInvalidatePage);
    const std::lock_guard lock(theCache().lock);
    theCache().budget = size_t(std::clamp(megabytes, 0, mostMegabytes)) << 20;
}

void QDDisplayListCacheFin() {
    setDisplayListInvalidator(nullptr);
    QDDisplayListCache& cache = theCache();
    const std::lock_guard lock(cache.lock);
    while (!cache.entries.empty()) cache.erase(cache.entries.begin());
    cache.leftovers.clear();
    cache.budget = 0;
}

size_t displayListBudget() {
    const std::lock_guard lock(theCache().lock);
    return theCache().budget;
}

size_t QDDisplayListCacheBytes(QabDoc doc) {
    const std::lock_guard lock(theCache().lock);
    size_t bytes = 0;
    for (const auto& entry : theCache().entries)
        if (!doc || entry.doc == doc) bytes += entry.list->byteCount();
    return bytes;
}

DisplayListLookup findDisplayList(const DisplayListKey& key) {
    QDDisplayListCache& cache = theCache();
    const std::lock_guard lock(cache.lock);
    const auto found = cache.byPage.find(ObjKey(key.page->object));
    if (found == cache.byPage.end() || found->second->contents != ObjKey(key.contents) ||
        found->second->region != key.region)
        return {.ticket = cache.invalidations};
    cache.entries.splice(cache.entries.begin(), cache.entries, found->second);
    return {.list = found->second->list};
}

void cacheDisplayList(const DisplayListKey& key, uint64_t ticket, std::shared_ptr<const QDDisplayList> list) {
    const QDDoc doc = key.page->doc;
    // Content that was cut short because its medium went away must be read again.
    if (QUFileReadProbeFailed(doc->file)) return QDDisplayListCachePurgeDoc(doc->objects);
    doc->attachments.obtain<PurgeAtClose>(doc->objects);

    QDDisplayListCache& cache = theCache();
    const LockedFor lock(doc->objects);
    if (ticket != cache.invalidations) return;
    cache.erasePage(key.page);
    const ObjKey page(key.page->object);
    cache.entries.push_front({doc->objects, page, ObjKey(key.contents), key.region, list});
    cache.byPage[page] = cache.entries.begin();
    cache.bytes += list->byteCount();
    while (cache.bytes > cache.budget) cache.erase(std::prev(cache.entries.end()));
}

void QDDisplayListCacheInvalidatePage(QDPage page) {
    QDDisplayListCache& cache = theCache();
    const LockedFor lock(page->doc->objects);
    ++cache.invalidations;
    cache.erasePage(page);
}

void QDDisplayListCachePurgeDoc(QabDoc doc) {
    QDDisplayListCache& cache = theCache();
    const LockedFor lock(doc);
    ++cache.invalidations;
    for (auto entry = cache.entries.begin(); entry != cache.entries.end();)
        entry = entry->doc == doc ? cache.erase(entry) : std::next(entry);
}

}  // namespace nimbrel
