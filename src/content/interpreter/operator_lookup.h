// Finds what handles an operator by its keyword.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

namespace nimbrel {

template <class Handler>
struct ContentOperator {
    std::string_view keyword;
    Handler handler = nullptr;
};

/// A hash table that the compiler fills. A keyword's few bytes are its key.
template <class Handler>
class OperatorTable {
public:
    constexpr explicit OperatorTable(std::span<const ContentOperator<Handler>> operators) {
        for (const auto& [keyword, handler] : operators) slots_[slotOf(keyOf(keyword))] = {keyOf(keyword), handler};
    }

    /// Null for an unknown keyword.
    Handler find(std::string_view keyword) const {
        return keyword.size() <= sizeof(Key) ? slots_[slotOf(keyOf(keyword))].handler : nullptr;
    }

private:
    using Key = uint64_t;
    struct Slot {
        Key key = 0;
        Handler handler = nullptr;
    };

    static constexpr Key keyOf(std::string_view keyword) {
        Key key = 0;
        for (const char c : keyword) key = key << 8 | uint8_t(c);
        return key;
    }

    /// The slot that holds the key, or else the free one where it belongs.
    constexpr uint8_t slotOf(Key key) const {
        constexpr Key goldenRatio = 0x9E3779B97F4A7C15;
        uint8_t slot = key * goldenRatio >> 56;
        while (slots_[slot].key != key && slots_[slot].key != 0) ++slot;
        return slot;
    }

    std::array<Slot, 256> slots_{};
};

}  // namespace nimbrel
