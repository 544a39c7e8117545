#include <cfloat>
#include <charconv>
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

/// Writes a function, and follows how deep the stack is, whichever way its conditions turn out.
class CalculatorWriter {
public:
    CalculatorWriter(PostScriptWriter& out, std::string_view text) : out_(out), text_(text) {}

    /// Writes the block that comes next, and returns how deep it leaves the stack.
    int32_t writeFunction(int32_t inputs) {
        require(takeToken(text_) == "{", error::BadShading);
        const int32_t outputs = writeBlock(inputs, 0);
        require(takeToken(text_).empty(), error::BadShading);
        return outputs;
    }

private:
    /// The opening brace has been taken.
    int32_t writeBlock(int32_t depth, int nesting) {
        require(nesting < limit::colourNesting, error::BadShading);
        out_.print("{ ");
        forgetNumbers();
        for (std::string_view token = takeToken(text_); token != "}"; token = takeToken(text_)) {
            if (token == "{") {
                depth = writeCondition(depth - 1, nesting + 1);
            } else if (const CalcOperator proc = token == "nop" ? nullptr : CalcOperatorLookup(token)) {
                out_.print(token, ' ');
                depth = depthAfter(token, proc, depth);
                forgetNumbers();
            } else {
                writeNumber(token);
                ++depth;
            }
            require(depth >= 0 && depth <= CalcStack::capacity, error::BadShading);
        }
        out_.print("} ");
        forgetNumbers();
        return depth;
    }

    /// Writes one or two blocks and the operator that runs them. The condition is no longer on the stack.
    int32_t writeCondition(int32_t depth, int nesting) {
        const int32_t after = writeBlock(depth, nesting);
        int32_t otherwise = depth;
        std::string_view token = takeToken(text_), expected = "if";
        if (token == "{") {
            otherwise = writeBlock(depth, nesting);
            token = takeToken(text_);
            expected = "ifelse";
        }
        require(token == expected && after == otherwise, error::BadShading);
        out_.print(token, ' ');
        return after;
    }

    void writeNumber(std::string_view word) {
        if (word.starts_with('+')) word.remove_prefix(1);
        double number = 0;
        const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
        require(error == std::errc() && end == word.data() + word.size() && std::abs(number) <= FLT_MAX,
                error::BadShading);
        out_.print(formatted("%.9g ", number));
        numbers_ = {numbers_[1], number};
    }

    /// How many values some operators move depends on numbers, which must stand right before them.
    int32_t depthAfter(std::string_view word, CalcOperator proc, int32_t depth) const {
        const auto [beforeLast, last] = numbers_;
        if (word == "copy") return depth - 1 + wholeNumber(last, 0, depth - 1);
        if (word == "index") {
            wholeNumber(last, 0, depth - 2);
            return depth;
        }
        if (word == "roll") {
            wholeNumber(beforeLast, 0, depth - 2);
            wholeNumber(last, INT32_MIN, INT32_MAX);
            return depth - 2;
        }

        constexpr int32_t mostOperands = 2;
        const int32_t operands = std::min(depth, mostOperands);
        CalcStack stack;
        for (int32_t index = 0; index < operands; ++index) stack.push({1, CalcValue::Type::Integer});
        proc(stack);
        require(!stack.failed(), error::BadShading);
        return depth - operands + stack.depth();
    }

    static int32_t wholeNumber(std::optional<double> number, int32_t least, int32_t most) {
        require(number && *number >= least && *number <= most && *number == std::floor(*number), error::BadShading);
        return int32_t(*number);
    }

    void forgetNumbers() { numbers_ = {}; }

    PostScriptWriter& out_;
    std::string_view text_;
    std::array<std::optional<double>, 2> numbers_;  ///< the last two tokens, as far as they are numbers
};

}  // namespace

void YRipPSWriteCalcFunction(PostScriptWriter& out, QabObj function, int32_t inputs, int32_t outputs) {
    constexpr int32_t calculator = 4;
    require(getInt(function, "FunctionType"_atom) == calculator, error::BadShading);
    const auto data = readWholeStream(function, limit::programTextBytes);
    require(data && CalculatorWriter(out, asText(*data)).writeFunction(inputs) == outputs, error::BadShading);
}

}  // namespace nimbrel
