/*
 * Moves the lexer's tokens onto a stack of small values and takes them off again as numbers,
 * atoms, views of an array or finished document objects. Strings and names without an atom keep
 * their bytes in one shared buffer, into which their operands hold an offset and a length. Since
 * the end of an array or dictionary lies on top, objects are built by recursion from the closing
 * marker backwards, and gathered objects that a failure leaves without a place are destroyed.
 */
#include "content/interpreter/operands.h"

#include <cmath>

#include "geometry/public_types.h"
#include "objects/access.h"
#include "objects/marks.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

/// Builds objects from the top of the stack down.
class ObjectGatherer {
public:
    ObjectGatherer(QabDoc doc, OperandStack& operands) : doc_(doc), operands_(operands) {}
    /// Destroys what has not found a place.
    ~ObjectGatherer() {
        for (const QabObj object : pending_) destroyIfDirect(object);
    }

    QabObj popObject() {
        const Operand operand = operands_.pop();
        switch (operand.type) {
            // `bits` holds the exact value, while `number` is a float that turns 16777217 into
            // 16777216.
            case Operand::Integer: return makeInt(int32_t(operand.bits));
            case Operand::Real: return makeReal(operand.number);
            case Operand::Name: return makeName(operand.bits);
            case Operand::NewName: return makeName(atomOf(operands_.bytesOf(operand)));
            case Operand::Boolean: return makeBool(operand.bits);
            case Operand::Null: return nullObj;
            case Operand::String:
            case Operand::HexString:
                return makeString(doc_, textOfString(operands_.bytesOf(operand), operand.type == Operand::HexString));
            case Operand::ArrayEnd: return popArray();
            case Operand::DictEnd: return popDict();
            default: fail(error::WrongOperandType);
        }
    }

private:
    static constexpr size_t mostPending = 512;

    /// Moves the objects above the opening marker to `pending_`, where the first of them comes to lie last.
    size_t gatherDownTo(Operand::Type marker) {
        const DepthGuard guard(depth_, limit::nesting);
        size_t count = 0;
        // A closing marker without its opening one ends in a failure: top() fails once the stack
        // is empty, and an opening marker of the other kind makes no object.
        for (; operands_.top(1).front().type != marker; ++count) {
            require(pending_.size() < mostPending, error::TooComplex);
            const QabObj object = popObject();
            pending_.push_back(object);
        }
        operands_.drop(1);
        return count;
    }

    QabObj takePending() {
        const QabObj object = pending_.back();
        pending_.pop_back();
        return object;
    }

    QabObj popArray() {
        size_t count = gatherDownTo(Operand::ArrayBegin);
        const QabObj array = makeArray(doc_);
        while (count-- > 0) append(array, takePending());
        return array;
    }

    QabObj popDict() {
        const size_t count = gatherDownTo(Operand::DictBegin);
        require(count % 2 == 0, error::WrongOperandType);
        // Counted from the back, /A 1 /B 2 lies as A, 1, B, 2, so the keys are at 0 and 2. They
        // are checked while `pending_` still holds everything, before there is a dictionary to
        // lose.
        for (size_t i = 0; i < count; i += 2) require(isName(pending_.rbegin()[i]), error::WrongOperandType);
        const QabObj dict = makeDict(doc_);
        for (size_t i = 0; i < count; i += 2) {
            // Key and value are taken in separate statements, because the order in which arguments
            // are evaluated is not fixed.
            const QUAtom key = *asName(takePending());
            QabDictPut(dict, key, takePending());
        }
        return dict;
    }

    QabDoc doc_;
    OperandStack& operands_;
    // Shared by all levels of nesting, each of which takes its own objects back from the end. [1
    // [2 3]] leaves the inner array and then 1 here, so 1 is appended first.
    std::vector<QabObj> pending_;
    int depth_ = 0;
};

}  // namespace

QUFixed QDOperandToFixed(const Operand& operand) { return QUDoubleToFixedClamped(operand.number); }

OperandStack::OperandStack(QabObj resources) {
    for (const auto& [category, members] : pairsOf(resources)) kindOf(members);
}

void OperandStack::push(const ContentToken& token) {
    switch (token.kind) {
        case ContentToken::Kind::Integer:
            return push({.type = Operand::Integer, .number = float(token.integer), .bits = uint32_t(token.integer)});
        case ContentToken::Kind::Real: return push({.type = Operand::Real, .number = token.real});
        case ContentToken::Kind::Name: {
            const std::string_view name = token.text.substr(1);
            const auto atom = findAtom(name);
            return atom ? push({.type = Operand::Name, .bits = *atom}) : pushText(Operand::NewName, name);
        }
        case ContentToken::Kind::HexString: return pushText(Operand::HexString, token.text);
        default: return pushText(Operand::String, token.text);
    }
}

void OperandStack::pushText(Operand::Type type, std::string_view text) {
    // Operands on the stack hold offsets into these bytes, so they are cleared only when it is
    // empty. Pushed after "ab", "cde" gets the offset 2 and the length 3.
    if (operands_.empty()) stringBytes_.clear();
    push({.type = type, .bits = uint32_t(stringBytes_.size()), .length = uint32_t(text.size())});
    stringBytes_ += text;
}

int32_t OperandStack::popInteger() {
    const Operand operand = pop();
    require(operand.isNumber(), error::ExpectedNumber);
    return saturate(std::round(operand.number));
}

QUAtom OperandStack::popName() {
    const Operand operand = pop();
    if (operand.type == Operand::NewName) return QUAtomNull;
    require(operand.type == Operand::Name, error::WrongOperandType);
    return operand.bits;
}

QUAtom OperandStack::popNewName() {
    const Operand operand = top(1).front();
    if (operand.type != Operand::NewName) return popName();
    drop(1);
    return atomOf(bytesOf(operand));
}

std::optional<std::span<const Operand>> OperandStack::topArray() const {
    if (operands_.empty() || operands_.back().type != Operand::ArrayEnd) return std::nullopt;
    const auto opening = std::ranges::find(operands_.rbegin(), operands_.rend(), Operand::ArrayBegin, &Operand::type);
    if (opening == operands_.rend()) return std::nullopt;
    // The base() of a reverse iterator is the element after the one it denotes, so for [3 5] the
    // span holds 3 and 5 without the brackets. A later push may move the storage and leave the
    // span dangling.
    return std::span(opening.base(), operands_.end() - 1);
}

QabObj QDContentPopDictOperand(QabDoc doc, OperandStack& operands) {
    const QabObj object = valueOr(nullObj, [&] { return ObjectGatherer(doc, operands).popObject(); });
    if (isName(object) || isDict(object)) return object;
    destroyIfDirect(object);
    return makeDict(doc);
}

}  // namespace nimbrel
