#include <algorithm>
#include <cfloat>
#include <charconv>
#include <cmath>
#include <optional>

#include "colour/functions/calculator.h"
#include "objects/streams/whole_stream.h"
#include "render/postscript/translation.h"
#include "support/error.h"
#include "support/format.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

/// Takes the next brace or word off the text of a calculator function; empty at the end.
std::string_view takeToken(std::string_view& text) {
    constexpr std::string_view blanks{"\0\t\n\f\r ", 6};
    constexpr std::string_view wordEnds{"\0\t\n\f\r %{}", 9};
    for (;;) {
        text.remove_prefix(std::min(text.find_first_not_of(blanks), text.size()));
        if (!text.starts_with('%')) break;
        text.remove_prefix(std::min(text.find_first_of("\r\n"), text.size()));
    }
    const bool isBrace = text.starts_with('{') || text.starts_with('}');
    const std::string_view token = text.substr(0, isBrace ? 1 : text.find_first_of(wordEnds));
    text.remove_prefix(token.size());
    return token;
}

/// What an operator takes off the stack and leaves there: numbers (n) and truth values (b).
struct Signature {
    std::string_view name, takes, leaves;
};

/// Without those that stop the printer at some numbers, as a root does at negative ones. `div` and `exp` do so only for
/// some second operands.
constexpr Signature signatures[] = {
    {"abs", "n", "n"},  {"add", "nn", "n"},  {"and", "bb", "b"}, {"ceiling", "n", "n"},  {"cos", "n", "n"},
    {"cvr", "n", "n"},  {"div", "nn", "n"},  {"eq", "nn", "b"},  {"eq", "bb", "b"},      {"exp", "nn", "n"},
    {"false", "", "b"}, {"floor", "n", "n"}, {"ge", "nn", "b"},  {"gt", "nn", "b"},      {"le", "nn", "b"},
    {"lt", "nn", "b"},  {"mul", "nn", "n"},  {"ne", "nn", "b"},  {"ne", "bb", "b"},      {"neg", "n", "n"},
    {"not", "b", "b"},  {"or", "bb", "b"},   {"pop", "n", ""},   {"pop", "b", ""},       {"round", "n", "n"},
    {"sin", "n", "n"},  {"sub", "nn", "n"},  {"true", "", "b"},  {"truncate", "n", "n"}, {"xor", "bb", "b"},
};

/// Writes a function, and follows what is on the stack, whichever way its conditions turn out.
class CalculatorWriter {
public:
    CalculatorWriter(PostScriptWriter& out, std::string_view text) : out_(out), text_(text) {}

    void writeFunction(int32_t inputs, int32_t outputs) {
        stack_.assign(size_t(inputs), 'n');
        require(takeToken(text_) == "{", error::BadShading);
        writeBlock(0);
        require(takeToken(text_).empty() && stack_ == std::string(size_t(outputs), 'n'), error::BadShading);
    }

private:
    /// The opening brace has been taken.
    void writeBlock(int nesting) {
        require(nesting < limit::colourNesting, error::BadShading);
        out_.print("{ ");
        forgetNumbers();
        for (std::string_view token = takeToken(text_); token != "}"; token = takeToken(text_)) {
            if (token == "{") {
                writeCondition(nesting + 1);
            } else if (apply(token)) {
                out_.print(token, ' ');
                forgetNumbers();
            } else {
                writeNumber(token);
            }
            require(stack_.size() <= CalcStack::capacity, error::BadShading);
        }
        out_.print("} ");
        forgetNumbers();
    }

    /// Writes one or two blocks and the operator that runs them.
    void writeCondition(int nesting) {
        take("b");
        std::string otherwise = stack_;
        writeBlock(nesting);
        std::string_view token = takeToken(text_), expected = "if";
        if (token == "{") {
            std::swap(stack_, otherwise);
            writeBlock(nesting);
            token = takeToken(text_);
            expected = "ifelse";
        }
        require(token == expected && stack_ == otherwise, error::BadShading);
        out_.print(token, ' ');
    }

    void writeNumber(std::string_view word) {
        if (word.starts_with('+')) word.remove_prefix(1);
        double number = 0;
        const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
        require(error == std::errc() && end == word.data() + word.size() && std::abs(number) <= FLT_MAX,
                error::BadShading);
        out_.print(formatted("%.9g ", number));
        numbers_ = {numbers_[1], number};
        stack_ += 'n';
    }

    /// Does to the stack what an operator does. False for a word that is none.
    bool apply(std::string_view word) {
        if (word == "dup") {
            copyTop(1);
        } else if (word == "exch") {
            rollTop(2, 1);
        } else if (word == "copy") {
            take("n");
            copyTop(lastNumber(0, CalcStack::capacity));
        } else if (word == "index") {
            take("n");
            const auto below = size_t(lastNumber(0, CalcStack::capacity));
            require(below < stack_.size(), error::BadShading);
            stack_ += stack_[stack_.size() - 1 - below];
        } else if (word == "roll") {
            take("nn");
            const int32_t shift = lastNumber(-CalcStack::capacity, CalcStack::capacity);
            rollTop(wholeNumber(numbers_[0], 0, CalcStack::capacity), shift);
        } else {
            return applySignature(word);
        }
        return true;
    }

    bool applySignature(std::string_view word) {
        const auto isMeant = [&](const Signature& signature) {
            return signature.name == word && stack_.ends_with(signature.takes);
        };
        const auto* signature = std::ranges::find_if(signatures, isMeant);
        if (signature == std::end(signatures)) return false;
        if (word == "div") require(numbers_[1].value_or(0) != 0, error::BadShading);
        if (word == "exp") lastNumber(1, CalcStack::capacity);
        take(signature->takes);
        stack_ += signature->leaves;
        return true;
    }

    void take(std::string_view types) {
        require(stack_.ends_with(types), error::BadShading);
        stack_.resize(stack_.size() - types.size());
    }

    std::string::iterator top(int32_t count) {
        require(std::cmp_less_equal(count, stack_.size()), error::BadShading);
        return stack_.end() - count;
    }
    void copyTop(int32_t count) { stack_ += std::string(top(count), stack_.end()); }
    void rollTop(int32_t count, int32_t shift) {
        const auto first = top(count);
        if (count > 0) std::rotate(first, stack_.end() - (shift % count + count) % count, stack_.end());
    }

    /// How many values some operators move depends on numbers, which must stand right before them.
    int32_t lastNumber(int32_t least, int32_t most) const { return wholeNumber(numbers_[1], least, most); }
    static int32_t wholeNumber(std::optional<double> number, int32_t least, int32_t most) {
        require(number && *number >= least && *number <= most && *number == std::floor(*number), error::BadShading);
        return int32_t(*number);
    }

    void forgetNumbers() { numbers_ = {}; }

    PostScriptWriter& out_;
    std::string_view text_;
    std::string stack_;                             ///< as in the signatures, the top last
    std::array<std::optional<double>, 2> numbers_;  ///< the last two tokens, as far as they are numbers
};

}  // namespace

void YRipPSWriteCalcFunction(PostScriptWriter& out, QabObj function, int32_t inputs, int32_t outputs) {
    constexpr int32_t calculator = 4;
    require(getInt(function, "FunctionType"_atom) == calculator, error::BadShading);
    const auto data = readWholeStream(function, limit::programTextBytes);
    require(data.has_value(), error::BadShading);
    CalculatorWriter(out, asText(*data)).writeFunction(inputs, outputs);
}

}  // namespace nimbrel
