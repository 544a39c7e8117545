// The process-wide cache of the display lists of pages. It holds only complete, analysed lists, which any number of
// threads may play at once; one that leaves the cache lives on until its last player is done.
#pragma once

#include <memory>

#include "content/display_list/display_list.h"
#include "objects/sources.h"

namespace nimbrel {

/// What a page's list was recorded from.
struct DisplayListKey {
    QDPage page = nullptr;
    QabObj contents{}, resources{};
    YRipRect region;
};

struct DisplayListLookup {
    /// Null when the cache has none.
    std::shared_ptr<const QDDisplayList> list;
    /// To hand back with the list that is recorded instead.
    uint64_t ticket = 0;
};

/// The budget is held to 0 to 200 megabytes.
void QDDisplayListCacheInit(int32_t megabytes = 50);
void QDDisplayListCacheFin();

size_t displayListBudget();
/// The size of the lists of one document, or of all for null.
size_t QDDisplayListCacheBytes(QabDoc doc);

DisplayListLookup findDisplayList(const DisplayListKey& key);
/// Keeps the list until one of its sources changes, unless its document has been purged since the ticket was given out.
void cacheDisplayList(const DisplayListKey& key, uint64_t ticket, std::shared_ptr<const QDDisplayList> list,
                      Sources sources);

/// Drops a document's lists. They point into its resource cache, so this comes before that is purged.
void QDDisplayListCachePurgeDoc(QabDoc doc);

}  // namespace nimbrel
