#include "content/display_list/cache.h"

#include <list>
#include <mutex>
#include <unordered_map>
#include <utility>

#include "document/document.h"
#include "document/pages/page.h"
#include "objects/access.h"

namespace nimbrel {
namespace {

struct QDDisplayListCache {
    struct Entry {
        QabDoc doc;
        ObjKey page;
        ObjKey contents, resources;
        YRipRect region;
        std::shared_ptr<const QDDisplayList> list;
        Sources sources;
        /// Those of a list that has left.
        std::shared_ptr<const AdoptedObjects> objects = nullptr;
    };
    using Entries = std::list<Entry>;
    using Position = Entries::iterator;

    struct DocumentState {
        /// Their objects are left. One document's draw may push out another's list, but must not reach into that
        /// document, which may be busy or closing on another thread. They wait for its own next call.
        Entries leftovers;
        uint64_t purges = 0;
    };

    /// Needs no memory, since documents close also when there is none.
    Position erase(Position entry) {
        bytes -= entry->list->byteCount();
        byPage.erase(entry->page);
        entry->objects = entry->list->adoptedObjects();
        entry->list.reset();
        if (!entry->objects) return entries.erase(entry);
        Entries& leftovers = documents[entry->doc].leftovers;
        const Position next = std::next(entry);
        leftovers.splice(leftovers.end(), entries, entry);
        return next;
    }

    void erasePage(QDPage page) {
        if (const auto found = byPage.find(ObjKey(page->object)); found != byPage.end()) erase(found->second);
    }

    std::mutex lock;
    Entries entries;  ///< The most recently used first.
    std::unordered_map<ObjKey, Position> byPage;
    /// Those that have been looked for since they were opened.
    std::unordered_map<QabDoc, DocumentState> documents;
    size_t bytes = 0;
    size_t budget = 0;
};

QDDisplayListCache& theCache() { return immortal<QDDisplayListCache>(); }

/// Locks the cache on behalf of one document, and destroys that document's leftovers once the lock is given up.
class LockedFor {
public:
    explicit LockedFor(QabDoc doc) : lock_(theCache().lock) {
        const auto found = theCache().documents.find(doc);
        if (found != theCache().documents.end()) state_ = &found->second;
    }
    ~LockedFor() {
        QDDisplayListCache::Entries leftovers;
        if (state_) leftovers.swap(state_->leftovers);
        lock_.unlock();
    }

    /// Null for a document whose lists nobody has looked for.
    QDDisplayListCache::DocumentState* state() const { return state_; }

private:
    std::unique_lock<std::mutex> lock_;
    QDDisplayListCache::DocumentState* state_ = nullptr;
};

/// Attached to each document whose lists have been looked for.
struct ForgetAtClose {
    explicit ForgetAtClose(QabDoc objects) : doc(objects) {}
    ~ForgetAtClose() {
        QDDisplayListCachePurgeDoc(doc);
        const std::lock_guard lock(theCache().lock);
        theCache().documents.erase(doc);
    }
    QabDoc doc;
};

}  // namespace

void QDDisplayListCacheInit(int32_t megabytes) {
    constexpr int32_t mostMegabytes = 200;
    const std::lock_guard lock(theCache().lock);
    theCache().budget = size_t(std::clamp(megabytes, 0, mostMegabytes)) << 20;
}

void QDDisplayListCacheFin() {
    QDDisplayListCache& cache = theCache();
    const std::lock_guard lock(cache.lock);
    while (!cache.entries.empty()) cache.erase(cache.entries.begin());
    cache.documents.clear();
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
    const QDDoc doc = key.page->doc;
    doc->attachments.obtain<ForgetAtClose>(doc->objects);

    QDDisplayListCache& cache = theCache();
    DisplayListLookup known;
    Sources sources;
    {
        const std::lock_guard lock(cache.lock);
        known.ticket = cache.documents[doc->objects].purges;
        const auto found = cache.byPage.find(ObjKey(key.page->object));
        if (found == cache.byPage.end()) return known;
        const QDDisplayListCache::Entry& entry = *found->second;
        if (entry.contents != ObjKey(key.contents) || entry.resources != ObjKey(key.resources) ||
            entry.region != key.region)
            return known;
        cache.entries.splice(cache.entries.begin(), cache.entries, found->second);
        known.list = entry.list;
        sources = entry.sources;
    }
    if (!sources.areUnchanged()) known.list = nullptr;
    return known;
}

void cacheDisplayList(const DisplayListKey& key, uint64_t ticket, std::shared_ptr<const QDDisplayList> list,
                      Sources sources) {
    const QDDoc doc = key.page->doc;
    // Content that was cut short because its medium went away must be read again.
    if (QUFileReadProbeFailed(doc->file)) return QDDisplayListCachePurgeDoc(doc->objects);

    QDDisplayListCache& cache = theCache();
    const LockedFor lock(doc->objects);
    if (!lock.state() || lock.state()->purges != ticket) return;
    cache.erasePage(key.page);
    const ObjKey page(key.page->object);
    // Without memory for its place, the list must not stay.
    QDDisplayListCache::Entries entry = {
        {doc->objects, page, ObjKey(key.contents), ObjKey(key.resources), key.region, list, std::move(sources)}};
    cache.byPage[page] = entry.begin();
    cache.entries.splice(cache.entries.begin(), entry);
    cache.bytes += list->byteCount();
    while (cache.bytes > cache.budget) cache.erase(std::prev(cache.entries.end()));
}

void QDDisplayListCachePurgeDoc(QabDoc doc) {
    QDDisplayListCache& cache = theCache();
    const LockedFor lock(doc);
    if (lock.state()) ++lock.state()->purges;
    for (auto entry = cache.entries.begin(); entry != cache.entries.end();)
        entry = entry->doc == doc ? cache.erase(entry) : std::next(entry);
}

}  // namespace nimbrel
