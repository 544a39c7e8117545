// The operand stack of the interpreter. Operands are light values; only dictionaries become document objects.
#pragma once

#include <nimbrel/objects.h>

#include <algorithm>
#include <array>
#include <optional>
#include <string>
#include <vector>

#include "objects/read/content_lexer.h"
#include "support/counted_memory.h"

namespace nimbrel {

struct Operand {
    enum Type : uint8_t {
        Integer,
        Real,
        Name,
        NewName,  ///< One that is no atom yet, and so names nothing.
        String,
        HexString,
        Boolean,
        Null,
        ArrayBegin,
        ArrayEnd,
        DictBegin,
        DictEnd
    };

    Type type = Null;
    /// Of an integer or a real; 0 for every other type.
    float number = 0;
    /// An integer, a boolean, a name's atom, or where a string or a new name starts among the stack's bytes.
    uint32_t bits = 0;
    uint32_t length = 0;

    bool isNumber() const { return type <= Real; }
    bool isString() const { return type == String || type == HexString; }
};

/// Held to -32767 to 32767; 0 for anything but a number.
QUFixed QDOperandToFixed(const Operand& operand);

/// Operands that an operator does not take stay for the next one. Taking too many fails with "Too few operands".
class OperandStack {
public:
    /// The names of these resources are atoms from then on, so that a content need not make atoms of its own.
    explicit OperandStack(QabObj resources);

    size_t size() const { return operands_.size(); }

    void push(const Operand& operand) { operands_.push_back(operand); }
    /// A number, a name or a string.
    void push(const ContentToken& token);

    /// The top `count` operands, lowest first.
    std::span<const Operand> top(size_t count) const {
        require(size() >= count, error::TooFewOperands);
        return std::span(operands_).last(count);
    }

    /// Drops the top `count` operands, or all when there are fewer.
    void drop(size_t count) { operands_.resize(size() - std::min(count, size())); }

    Operand pop() {
        const Operand operand = top(1).front();
        operands_.pop_back();
        return operand;
    }

    QUFixed popFixed() { return QDOperandToFixed(pop()); }
    int32_t popInteger();
    /// The name of something that exists, as a resource does. Any other gives an atom that names nothing.
    QUAtom popName();
    /// Any name at all. It becomes an atom.
    QUAtom popNewName();

    /// Anything but a number counts as 0.
    template <size_t Count>
    std::array<float, Count> popFloats() {
        std::array<float, Count> numbers;
        std::ranges::transform(top(Count), numbers.begin(), &Operand::number);
        drop(Count);
        return numbers;
    }

    /// Fails for anything but numbers.
    template <size_t Count>
    std::array<float, Count> popCoordinates() {
        require(std::ranges::all_of(top(Count), &Operand::isNumber), error::ExpectedNumber);
        return popFloats<Count>();
    }

    /// The operands between the brackets of the array on top; nullopt when there is none.
    std::optional<std::span<const Operand>> topArray() const;

    /// Drops the array that topArray has returned, with its two brackets.
    void dropArray(std::span<const Operand> elements) { drop(elements.size() + 2); }
    /// Valid until the next string is pushed.
    std::string_view bytesOf(const Operand& string) const { return {stringBytes_.data() + string.bits, string.length}; }

private:
    void pushText(Operand::Type type, std::string_view text);

    CountedVector<Operand> operands_;
    std::basic_string<char, std::char_traits<char>, CountingAllocator<char>> stringBytes_;
};

/// Takes the properties of a marked-content operator: a name, or else a new direct dictionary, which is empty when
/// the operands make none.
QabObj QDContentPopDictOperand(QabDoc doc, OperandStack& operands);

}  // namespace nimbrel
