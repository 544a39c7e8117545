// Binary search over ranges that a file lists in any order, and that may overlap.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "support/call_bounds.h"

namespace nimbrel {

/// The memory of a range that a file lists, and of its place in the index.
inline constexpr int64_t bytesOfRange = 96;

class RangeIndex {
public:
    struct Range {
        uint32_t low, high;
        uint32_t item;
    };

    RangeIndex() = default;
    /// Where ranges overlap, the earlier one wins.
    explicit RangeIndex(std::vector<Range> ranges);

    /// The item of the first range that holds the value.
    std::optional<uint32_t> find(uint32_t value) const {
        const auto piece = std::ranges::lower_bound(pieces_, value, {}, &Range::high);
        return piece != pieces_.end() && piece->low <= value ? std::optional(piece->item) : std::nullopt;
    }

private:
    std::vector<Range> pieces_;  ///< Sorted and disjoint.
};

/// A list of entries with members `low` and `high`, searched as if from its start.
template <class Entry>
class RangeTable {
public:
    RangeTable() = default;
    explicit RangeTable(std::vector<Entry> entries) : entries_(std::move(entries)) {
        std::vector<RangeIndex::Range> ranges;
        ranges.reserve(entries_.size());
        for (const Entry& entry : entries_) ranges.push_back({entry.low, entry.high, uint32_t(ranges.size())});
        index_ = RangeIndex(std::move(ranges));
    }

    const Entry* find(uint32_t value) const {
        const auto item = index_.find(value);
        return item ? &entries_[*item] : nullptr;
    }
    std::span<const Entry> entries() const { return entries_; }
    bool empty() const { return entries_.empty(); }

private:
    std::vector<Entry> entries_;
    RangeIndex index_;
};

}  // namespace nimbrel
