#include <charconv>

#include "colour/functions/calculator.h"
#include "filters/flate.h"
#include "objects/streams/whole_stream.h"
#include "render/postscript/translation.h"
#include "support/error.h"
#include "support/format.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

enum FunctionType : int32_t { Sampled = 0, Exponential = 2, Stitching = 3, Calculator = 4 };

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

bool isOperator(std::string_view word) {
    return word == "if" || word == "ifelse" || (word != "nop" && CalcOperatorLookup(word));
}

/// Tries the darkest, the middle and the brightest values. A function that goes astray does so for most of its inputs.
bool keepsToItsValues(std::string_view text, int32_t inputs, int32_t outputs) {
    const std::optional<CalcProgram> program = CalcProgramCreate(text);
    return program && std::ranges::all_of(std::array{0.0, 0.5, 1.0}, [&](double input) {
               CalcStack stack;
               for (int32_t index = 0; index < inputs; ++index) stack.push({input, CalcValue::Type::Real});
               CalcProgramRun(*program, stack);
               return !stack.failed() && stack.depth() == outputs;
           });
}

void writeNumber(PostScriptWriter& out, std::string_view word) {
    if (word.starts_with('+')) word.remove_prefix(1);
    double number = 0;
    const auto [end, error] = std::from_chars(word.data(), word.data() + word.size(), number);
    require(error == std::errc() && end == word.data() + word.size() && std::isfinite(number), error::BadShading);
    out.print(formatted("%.9g", number));
}

void writeSampledFunction(PostScriptWriter& out, QabObj function) {
    out.print("/Size [");
    for (const QabObj size : elementsOf(get(function, atom::Size))) out.print(asInt(size).value_or(0), ' ');
    out.print("]\n");
    writeInteger(out, function, "BitsPerSample"_atom);
    if (has(function, "Order"_atom)) writeInteger(out, function, "Order"_atom);
    writeNumbersIfGiven(out, function, atom::Decode);
    writeNumbersIfGiven(out, function, "Encode"_atom);
    out.print("/DataSource");
    YRipPSWriteReusableData(out, function);
}

void writeStitchingFunction(PostScriptWriter& out, QabObj function, int nesting) {
    YRipPSWriteNumArray(out, function, "Bounds"_atom);
    YRipPSWriteNumArray(out, function, "Encode"_atom);
    out.print("/Functions\n[\n");
    for (const QabObj part : elementsOf(get(function, "Functions"_atom))) YRipPSWriteFunction(out, part, nesting + 1);
    out.print("]\n");
}

}  // namespace

void YRipPSWriteNumArray(PostScriptWriter& out, QabObj dict, QUAtom key, size_t count) {
    const auto numbers = asNumbers(get(dict, key));
    require(numbers && (count == 0 || numbers->size() == count), error::BadShading);
    out.print('/', atomName(key), " [");
    for (const float number : *numbers) out.print(number, ' ');
    out.print("]\n");
}

void writeInteger(PostScriptWriter& out, QabObj dict, QUAtom key) {
    const auto number = getInt(dict, key);
    require(number.has_value(), error::BadShading);
    out.print('/', atomName(key), ' ', *number, '\n');
}

void YRipPSWriteReusableData(PostScriptWriter& out, QabObj stream) {
    out.print(
        " [ currentfile /ASCII85Decode filter dup /FlateDecode filter dup ] dup dup length 1 sub get  <</Intent 2>> \n"
        "/ReusableStreamDecode {filter exch { aload length { dup status 1 index currentfile ne and\n"
        "{ dup flushfile closefile } { pop } ifelse } repeat } } \n exec\n");
    writeAscii85(out, QUFilterOpenFlateEncode(openStream(stream)));
}

void YRipPSWriteFunction(PostScriptWriter& out, QabObj function, int nesting) {
    const auto type = getInt(function, "FunctionType"_atom);
    require(type.has_value() && nesting < limit::colourNesting, error::BadShading);
    out.print("<< /FunctionType ", *type, '\n');
    writeNumbersIfGiven(out, function, atom::Domain);
    writeNumbersIfGiven(out, function, "Range"_atom);
    switch (*type) {
        case Sampled: writeSampledFunction(out, function); break;
        case Exponential:
            out.print("/N ", getNumber(function, atom::N).value_or(1), '\n');
            writeNumbersIfGiven(out, function, "C0"_atom);
            writeNumbersIfGiven(out, function, "C1"_atom);
            break;
        case Stitching: writeStitchingFunction(out, function, nesting); break;
        default: fail(error::BadShading);
    }
    out.print(">>\n");
}

void YRipPSWriteCalcFunction(PostScriptWriter& out, QabObj function, int32_t inputs, int32_t outputs) {
    require(getInt(function, "FunctionType"_atom) == Calculator, error::BadShading);
    const auto data = readWholeStream(function, limit::calculatorBytes);
    require(data.has_value(), error::BadShading);
    std::string_view text = asText(*data);
    require(keepsToItsValues(text, inputs, outputs), error::BadShading);
    int32_t openBraces = 0;
    do {
        const std::string_view token = takeToken(text);
        if (token == "{")
            ++openBraces;
        else if (token == "}")
            --openBraces;
        else
            require(openBraces > 0 && !token.empty(), error::BadShading);
        if (token == "{" || token == "}" || isOperator(token))
            out.print(token);
        else
            writeNumber(out, token);
        out.print(' ');
    } while (openBraces > 0);
    require(openBraces == 0 && takeToken(text).empty(), error::BadShading);
}

}  // namespace nimbrel
