// The page records of one document.
#pragma once

#include <nimbrel/types.h>

#include <functional>
#include <memory>
#include <mutex>
#include <vector>

namespace nimbrel {

/// Owns the records, which stay when their last reference goes.
class PageCache {
public:
    PageCache();
    ~PageCache();

    /// Guards the cache, the reference counts of its records, and look-ups in the document's page table.
    std::recursive_mutex lock;

    /// Null when that page has no record yet.
    QDPage find(int32_t number) const;
    /// The records of pages `first` to `last`, in order.
    std::vector<QDPage> records(int32_t first = 0, int32_t last = INT32_MAX) const;
    /// Calls `visit(page)` for every record, also of pages that are no longer in the tree. It takes no memory.
    template <class Visit>
    void forEach(Visit visit) const {
        for (const auto* pages : {&slots_, &retired_})
            for (const auto& page : *pages)
                if (page) visit(page.get());
    }

    /// Files a record under its number, in place of the one that was there.
    QDPage store(std::unique_ptr<QDPageRec> page);
    /// Gives each record from page `first` on the number that `newNumber` answers. A negative one takes it out.
    void renumber(int32_t first, const std::function<int32_t(QDPage)>& newNumber);

    void clear();

private:
    /// Frees a record that has left the cache, unless someone still holds it.
    void retire(std::unique_ptr<QDPageRec> page);

    /// By page number, as far as the last page that has a record.
    std::vector<std::unique_ptr<QDPageRec>> slots_;
    std::vector<std::unique_ptr<QDPageRec>> retired_;
};

}  // namespace nimbrel
