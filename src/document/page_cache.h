// The page records of one document.
#pragma once

#include <nimbrel/types.h>

#include <map>
#include <memory>
#include <mutex>
#include <vector>

namespace nimbrel {

/// Owns the records, which stay when their last reference goes.
class PageCache {
public:
    PageCache();
    ~PageCache();

    /// Guards the cache and the reference counts of its records.
    std::recursive_mutex lock;

    /// Null when that page has no record yet.
    QDPage find(int32_t number) const;
    /// The records of pages `first` to `last`, in order.
    std::vector<QDPage> records(int32_t first = 0, int32_t last = INT32_MAX) const;

    /// Files a record under its number, in place of the one that was there.
    QDPage store(std::unique_ptr<QDPageRec> page);
    /// Gives a record another number. A negative one takes it out of the cache.
    void renumber(const std::vector<std::pair<QDPage, int32_t>>& moves);

    void clear();

private:
    /// Frees a record that has left the cache, unless someone still holds it.
    void retire(std::unique_ptr<QDPageRec> page);

    std::map<int32_t, std::unique_ptr<QDPageRec>> records_;
    std::vector<std::unique_ptr<QDPageRec>> retired_;
};

}  // namespace nimbrel
