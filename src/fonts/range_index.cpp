/*
 * Turns ranges listed in any order into sorted, disjoint pieces for a binary search. Inverted
 * ranges are dropped first, and a list that already ascends without overlap is kept as it is.
 */
#include "fonts/range_index.h"

#include <map>

namespace nimbrel {

RangeIndex::RangeIndex(std::vector<Range> ranges) {
    std::erase_if(ranges, [](const Range& range) { return range.low > range.high; });
    const auto outOfOrder = [](const Range& a, const Range& b) { return a.high >= b.low; };
    if (std::ranges::adjacent_find(ranges, outOfOrder) == ranges.end()) {
        pieces_ = std::move(ranges);
        return;
    }

    // Each range takes the gaps that the earlier ones left in it, and then merges with them.
    std::map<uint32_t, uint32_t> takenLowByHigh;
    for (const Range& range : ranges) {
        // It has 64 bits so that one past a range ending at 0xFFFFFFFF does not wrap to 0. After
        // 10-20, the range 5-30 adds the pieces 5-9 and 21-30, and 5-30 becomes the one taken
        // range.
        uint64_t next = range.low;
        uint32_t mergedLow = range.low, mergedHigh = range.high;
        auto taken = takenLowByHigh.lower_bound(range.low);
        while (taken != takenLowByHigh.end() && taken->second <= range.high) {
            const auto [high, low] = *taken;
            if (next < low) pieces_.push_back({uint32_t(next), low - 1, range.item});
            next = uint64_t(high) + 1;
            mergedLow = std::min(mergedLow, low);
            mergedHigh = std::max(mergedHigh, high);
            taken = takenLowByHigh.erase(taken);
        }
        if (next <= range.high) pieces_.push_back({uint32_t(next), range.high, range.item});
        takenLowByHigh.emplace_hint(taken, mergedHigh, mergedLow);
    }
    std::ranges::sort(pieces_, {}, &Range::low);
}

}  // namespace nimbrel
