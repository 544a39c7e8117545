#include "document/pages/page_cache.h"

#include "document/pages/page.h"

namespace nimbrel {

PageCache::PageCache() = default;
PageCache::~PageCache() = default;

QDPage PageCache::find(int32_t number) const { return size_t(number) < slots_.size() ? slots_[number].get() : nullptr; }

std::vector<QDPage> PageCache::records(int32_t first, int32_t last) const {
    std::vector<QDPage> records;
    for (int32_t number = first; number <= last && size_t(number) < slots_.size(); ++number)
        if (slots_[number]) records.push_back(slots_[number].get());
    return records;
}

QDPage PageCache::store(std::unique_ptr<QDPageRec> page) {
    const size_t number = page->number;
    if (number >= slots_.size()) slots_.resize(number + 1);
    retire(std::exchange(slots_[number], std::move(page)));
    return slots_[number].get();
}

void PageCache::renumber(int32_t first, const std::function<int32_t(QDPage)>& newNumber) {
    const std::lock_guard guard(lock);
    if (size_t(first) >= slots_.size()) return;
    std::vector moving(std::move_iterator(slots_.begin() + first), std::move_iterator(slots_.end()));
    slots_.resize(first);
    for (auto& page : moving) {
        if (!page) continue;
        if (const int32_t number = newNumber(page.get()); number >= 0) {
            page->number = number;
            store(std::move(page));
        } else {
            retire(std::move(page));
        }
    }
}

void PageCache::retire(std::unique_ptr<QDPageRec> page) {
    if (QDPageIsInUse(page.get())) retired_.push_back(std::move(page));
}

void PageCache::clear() {
    slots_.clear();
    retired_.clear();
}

}  // namespace nimbrel
