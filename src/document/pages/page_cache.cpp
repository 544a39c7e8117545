/*
 * Keeps page records in a vector indexed by page number, and those that left it while in use in a
 * second list, so that pointers held by hosts stay valid. Both `store` and `renumber` pass
 * displaced records to `retire`, which frees them or moves them to that list. Only `renumber`
 * takes the lock itself.
 */
#include "document/pages/page_cache.h"

#include <algorithm>

#include "document/pages/page.h"

namespace nimbrel {

PageCache::PageCache() = default;
PageCache::~PageCache() = default;

// The cast turns a negative number into a huge one, which fails the range check.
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
    // Hosts hold the records, so whatever may fail comes first.
    std::vector<int32_t> numbers;
    numbers.reserve(slots_.size() - first);
    for (size_t slot = first; slot < slots_.size(); ++slot)
        numbers.push_back(slots_[slot] ? newNumber(slots_[slot].get()) : -1);
    // With this room reserved, `retire` cannot fail for lack of memory halfway through the moves.
    retired_.reserve(retired_.size() + numbers.size());
    std::vector<std::unique_ptr<QDPageRec>> before(std::max<size_t>(slots_.size(), std::ranges::max(numbers) + 1));

    slots_.swap(before);
    std::move(before.begin(), before.begin() + first, slots_.begin());
    for (size_t i = 0; i < numbers.size(); ++i) {
        // If page 1 of 0 to 2 goes, `numbers` is {-1, 1}: record 2 moves to slot 1 and record 1 is
        // retired.
        std::unique_ptr<QDPageRec>& page = before[first + i];
        if (numbers[i] >= 0) {
            page->number = numbers[i];
            slots_[numbers[i]].swap(page);
        }
        if (page) retire(std::move(page));
    }
}

void PageCache::retire(std::unique_ptr<QDPageRec> page) {
    if (!QDPageIsInUse(page.get())) return;
    page->number = -1;
    retired_.push_back(std::move(page));
}

void PageCache::clear() {
    slots_.clear();
    retired_.clear();
}

}  // namespace nimbrel
