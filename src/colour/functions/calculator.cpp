/*
 * Compiles calculator program text into one flat list of elements and runs that list on an operand
 * stack. Tokens are cut off the text one by one and handed to Compiler, which appends an element
 * for each number or operator and turns conditional blocks into forward jumps. The run therefore
 * needs no nesting: an index moves through the list until the list ends or the stack fails.
 */
#include "colour/functions/calculator.h"

#include "support/call_bounds.h"

#include <algorithm>
#include <charconv>

#include "support/ascii.h"

namespace nimbrel {
namespace {

bool isWordCharacter(char c) { return isAlphanumeric(c) || c == '+' || c == '-' || c == '.'; }

/// Takes the next brace or word off the text; empty at its end.
std::string_view CalcNextToken(std::string_view& text) {
    while (!text.empty()) {
        size_t length = 1;
        if (isWordCharacter(text[0])) {
            while (length < text.size() && isWordCharacter(text[length])) ++length;
        } else if (text[0] != '{' && text[0] != '}') {
            // A comment is skipped up to its line end; without one, find_first_of returns npos and
            // the minimum stops at the end of the text.
            text.remove_prefix(text[0] == '%' ? std::min(text.find_first_of("\r\n"), text.size()) : 1);
            continue;
        }
        const std::string_view token = text.substr(0, length);
        text.remove_prefix(length);
        return token;
    }
    return {};
}

/// The longest numeric prefix of a word; 0 when it has none.
CalcValue parseNumber(std::string_view word) {
    const bool negative = word.starts_with('-');
    if (negative || word.starts_with('+')) word.remove_prefix(1);

    double number = 0;
    // The test of the first character keeps words such as inf and nan, which from_chars would
    // accept, at 0.
    if (!word.empty() && (isDigit(word[0]) || word[0] == '.'))
        std::from_chars(word.data(), word.data() + word.size(), number);
    const bool isInteger = std::ranges::all_of(word, isDigit);
    return {negative ? -number : number, isInteger ? CalcValue::Type::Integer : CalcValue::Type::Real};
}

/// Every block starts with a placeholder, which the "if" or "ifelse" after it turns into a jump.
class Compiler {
public:
    bool CalcProgramAddToken(std::string_view token) {
        if (token == "if") return closeIf();
        if (token == "ifelse") return closeIfElse();
        if (token == "{") {
            openBlocks_.push_back(elements_.size());
            elements_.emplace_back();
        } else if (const CalcOperator proc = CalcOperatorLookup(token)) {
            elements_.push_back({.kind = CalcElement::Kind::Operator, .proc = proc});
        } else if (token != "}") {
            // Any other word is pushed as a number, so an unknown name becomes 0.
            elements_.push_back({.kind = CalcElement::Kind::Push, .value = parseNumber(token)});
        }
        return true;
    }

    CalcProgram finish() { return {std::move(elements_)}; }

private:
    bool closeIf() {
        if (openBlocks_.empty()) return false;
        // In { 0 lt { neg } if } the inner placeholder is element 3 and neg is element 4, so the
        // jump goes to 5, just past the block.
        elements_[takeBlock()] = {.kind = CalcElement::Kind::JumpIfFalse, .target = elements_.size()};
        return true;
    }

    bool closeIfElse() {
        if (openBlocks_.size() < 2) return false;
        const size_t otherwise = takeBlock();
        // The second block's placeholder ends the first block by jumping over the second. In { { 1
        // } { 2 } ifelse } element 3 jumps to 5, and element 1 goes to 4 when the condition is
        // false.
        elements_[otherwise] = {.kind = CalcElement::Kind::Jump, .target = elements_.size()};
        elements_[takeBlock()] = {.kind = CalcElement::Kind::JumpIfFalse, .target = otherwise + 1};
        return true;
    }

    size_t takeBlock() {
        const size_t start = openBlocks_.back();
        openBlocks_.pop_back();
        return start;
    }

    CountedVector<CalcElement> elements_;
    std::vector<size_t> openBlocks_;
};

// This is the range that rounds to 0, so numbers serve as conditions too: 0.4 is false and 0.5 is
// true.
bool isFalse(CalcValue condition) { return condition.number >= -0.5 && condition.number < 0.5; }

}  // namespace

std::optional<CalcProgram> CalcProgramCreate(std::string_view text) {
    Compiler compiler;
    for (std::string_view token = CalcNextToken(text); !token.empty(); token = CalcNextToken(text))
        if (!compiler.CalcProgramAddToken(token)) return std::nullopt;
    return compiler.finish();
}

void CalcProgramRun(const CalcProgram& program, CalcStack& stack) {
    checkTime();
    for (size_t index = 0; index < program.elements.size() && !stack.failed();) {
        // The index moves on before the element runs, so that a jump can overwrite it.
        const CalcElement& element = program.elements[index++];
        switch (element.kind) {
            case CalcElement::Kind::Nop: break;
            case CalcElement::Kind::Push: stack.push(element.value); break;
            case CalcElement::Kind::Operator: element.proc(stack); break;
            case CalcElement::Kind::Jump: index = element.target; break;
            case CalcElement::Kind::JumpIfFalse:
                if (isFalse(stack.pop())) index = element.target;
                break;
        }
    }
}

}  // namespace nimbrel
