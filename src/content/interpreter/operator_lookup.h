// Finds what handles an operator by its keyword. The handlers are functions of whatever runs the content, which has a
// stack of `operands`.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <string_view>

#include "content/interpreter/operands.h"

namespace nimbrel {

template <class Handler>
struct ContentOperator {
    std::string_view keyword;
    Handler handler = nullptr;
};

/// A handler that calls `function` with further arguments.
template <auto function, auto... arguments, class Machine>
void with(Machine& machine) {
    function(machine, arguments...);
}

template <Operand::Type type, uint32_t bits = 0, class Machine>
void pushOperand(Machine& machine) {
    machine.operands.push(Operand{.type = type, .bits = bits});
}

template <class Machine>
void doNothing(Machine&) {}

/// The keywords that are operands themselves, or parts of one, and those that mean nothing where they stand alone.
template <class Handler>
constexpr ContentOperator<Handler> commonOperators[] = {{"[", pushOperand<Operand::ArrayBegin>},
                                                        {"]", pushOperand<Operand::ArrayEnd>},
                                                        {"<<", pushOperand<Operand::DictBegin>},
                                                        {">>", pushOperand<Operand::DictEnd>},
                                                        {"true", pushOperand<Operand::Boolean, 1>},
                                                        {"false", pushOperand<Operand::Boolean>},
                                                        {"null", pushOperand<Operand::Null>},
                                                        {"ID", doNothing},
                                                        {"EI", doNothing}};

/// A hash table that the compiler fills. A keyword's few bytes are its key.
template <class Handler>
class OperatorTable {
public:
    constexpr explicit OperatorTable(std::span<const ContentOperator<Handler>> operators) {
        add(commonOperators<Handler>);
        add(operators);
    }

    /// Null for an unknown keyword.
    Handler find(std::string_view keyword) const {
        return keyword.size() <= sizeof(Key) ? slots_[slotOf(keyOf(keyword))].handler : nullptr;
    }

private:
    constexpr void add(std::span<const ContentOperator<Handler>> operators) {
        for (const auto& [keyword, handler] : operators) slots_[slotOf(keyOf(keyword))] = {keyOf(keyword), handler};
    }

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
