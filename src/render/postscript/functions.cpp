/*
 * Writes function objects as PostScript function dictionaries, checking them on the way so that a
 * malformed one fails with BadShading. YRipPSWriteFunction writes the entries common to the types
 * and then hands over to the writer for sampled, exponential or stitching functions; the last
 * calls it again for each of its parts. Callers pass the interval of inputs they will use and the
 * number of outputs they expect, and both are checked at every level.
 */
#include <algorithm>
#include <cmath>

#include "filters/flate.h"
#include "objects/streams/whole_stream.h"
#include "render/postscript/translation.h"
#include "support/bytes.h"
#include "support/error.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

enum FunctionType : int32_t { Sampled = 0, Exponential = 2, Stitching = 3 };

std::vector<float> numbersOf(QabObj dict, QUAtom key) {
    auto numbers = asNumbers(get(dict, key));
    require(numbers.has_value(), error::BadShading);
    return std::move(*numbers);
}

/// Whether a function with this Domain can be asked for all of `inputs`.
bool includes(std::span<const float> domain, std::span<const float> inputs) {
    if (domain.size() != inputs.size()) return false;
    for (size_t i = 0; i + 1 < domain.size(); i += 2) {
        // An interval may run backwards, as Encode allows: inputs 1 0 fit a domain of 0 1, while 0
        // 2 do not.
        const auto [lowest, highest] = std::minmax(inputs[i], inputs[i + 1]);
        if (lowest < domain[i] || highest > domain[i + 1]) return false;
    }
    return true;
}

void writeRange(PostScriptWriter& out, QabObj function, size_t outputs) {
    const std::vector<float> range = numbersOf(function, "Range"_atom);
    // Only the order within each pair is checked here; the call below checks that there is one
    // pair for each output.
    for (size_t i = 0; i + 1 < range.size(); i += 2) require(range[i] <= range[i + 1], error::BadShading);
    YRipPSWriteNumArray(out, function, "Range"_atom, 2 * outputs);
}

void writeSampledFunction(PostScriptWriter& out, QabObj function, size_t inputs, size_t outputs) {
    const int32_t bits = writeBitCount(out, function, "BitsPerSample"_atom, 32);
    uint64_t sampleBits = uint64_t(bits) * outputs;
    const std::vector<QabObj> sizes = listOf(get(function, atom::Size));
    require(sizes.size() == inputs, error::BadShading);
    out.print("/Size [");
    for (const QabObj object : sizes) {
        const int32_t size = asInt(object).value_or(0);
        // The running product is tested before each multiplication, so it can't keep growing from
        // one dimension to the next. For 8 bits, 3 outputs and a single size of 16 it ends at 384
        // bits, or 48 bytes.
        require(size > 0 && sampleBits <= limit::colourDataBytes * 8, error::BadShading);
        sampleBits *= uint64_t(size);
        out.print(size, ' ');
    }
    out.print("]\n");
    // Order is either 1 or 3 in the output: a 3 is kept, and any other number becomes 1.
    if (const auto order = getInt(function, "Order"_atom)) out.print("/Order ", *order == 3 ? 3 : 1, '\n');
    writeNumbersIfGiven(out, function, atom::Decode, 2 * outputs);
    writeNumbersIfGiven(out, function, "Encode"_atom, 2 * inputs);

    const auto samples = readWholeStream(function, limit::colourDataBytes);
    // Too few samples fail here, before the printer could read past them. Surplus ones are sent
    // along.
    require(samples && uint64_t{samples->size()} * 8 >= sampleBits, error::BadShading);
    out.print("/DataSource");
    YRipPSWriteReusableData(out, std::make_unique<MemoryStream>(*samples));
}

void writeExponentialFunction(PostScriptWriter& out, QabObj function, float lowestInput, size_t outputs) {
    const float exponent = getNumber(function, atom::N).value_or(1);
    // A negative input has a real power only for a whole exponent, and zero only for an exponent
    // that is not negative. So a lowest input of -1 passes with 2 but fails with 0.5, and 0 fails
    // with -1.
    const bool hasPowers = (lowestInput >= 0 || exponent == std::floor(exponent)) && (lowestInput > 0 || exponent >= 0);
    require(hasPowers, error::BadShading);
    out.print("/N ", exponent, '\n');
    for (const QUAtom key : {"C0"_atom, "C1"_atom})
        if (outputs > 1 || has(function, key)) YRipPSWriteNumArray(out, function, key, outputs);
}

void writeStitchingFunction(PostScriptWriter& out, QabObj function, std::span<const float> domain, size_t outputs,
                            int nesting) {
    const std::vector<QabObj> parts = elementsOf(get(function, "Functions"_atom));
    const std::vector<float> bounds = numbersOf(function, "Bounds"_atom), encode = numbersOf(function, "Encode"_atom);
    const bool isInOrder = std::ranges::is_sorted(bounds) &&
                           std::ranges::all_of(bounds, [&](float b) { return b >= domain[0] && b <= domain[1]; });
    // Three parts need two bounds and six Encode numbers. Adding 1 on the left avoids wrapping
    // below zero for an empty list, which fails here. Equal bounds are accepted.
    require(bounds.size() + 1 == parts.size() && encode.size() == 2 * parts.size() && isInOrder, error::BadShading);
    YRipPSWriteNumArray(out, function, "Bounds"_atom);
    YRipPSWriteNumArray(out, function, "Encode"_atom);
    out.print("/Functions\n[\n");
    for (size_t i = 0; i < parts.size(); ++i)
        YRipPSWriteFunction(out, parts[i], std::span(encode).subspan(2 * i, 2), outputs, nesting + 1);
    out.print("]\n");
}

}  // namespace

// A count of 0 accepts any length; a missing array fails either way.
void YRipPSWriteNumArray(PostScriptWriter& out, QabObj dict, QUAtom key, size_t count) {
    const std::vector<float> numbers = numbersOf(dict, key);
    require(count == 0 || numbers.size() == count, error::BadShading);
    out.print('/', atomName(key), " [");
    for (const float number : numbers) out.print(number, ' ');
    out.print("]\n");
}

int32_t writeBitCount(PostScriptWriter& out, QabObj dict, QUAtom key, int32_t most) {
    constexpr int32_t known[] = {1, 2, 4, 8, 12, 16, 24, 32};
    // A missing entry becomes 0, which is not among the known counts and so fails.
    const int32_t bits = getInt(dict, key).value_or(0);
    require(std::ranges::count(known, bits) && bits <= most, error::BadShading);
    out.print('/', atomName(key), ' ', bits, '\n');
    return bits;
}

void YRipPSWriteReusableData(PostScriptWriter& out, StreamPtr data) {
    // The filters undo the encodings in reverse, ASCII85 first and then Flate. They read from the
    // program itself, so the data has to follow the exec directly, and this text can't be put
    // inside a procedure.
    out.print(
        " [ currentfile /ASCII85Decode filter dup /FlateDecode filter dup ] dup dup length 1 sub get  <</Intent 2>> \n"
        "/ReusableStreamDecode {filter exch { aload length { dup status 1 index currentfile ne and\n"
        "{ dup flushfile closefile } { pop } ifelse } repeat } } \n exec\n");
    writeAscii85(out, QUFilterOpenFlateEncode(std::move(data)));
}

void YRipPSWriteFunction(PostScriptWriter& out, QabObj function, std::span<const float> inputs, size_t outputs,
                         int nesting) {
    const auto type = getInt(function, "FunctionType"_atom);
    const std::vector<float> domain = numbersOf(function, atom::Domain);
    // The depth limit stops stitching functions that contain themselves. It is checked with the
    // domain before any part of this dictionary is printed.
    require(type && nesting < limit::colourNesting && includes(domain, inputs), error::BadShading);
    out.print("<< /FunctionType ", *type, '\n');
    YRipPSWriteNumArray(out, function, atom::Domain);
    // A sampled function must have a Range, so writeRange is called even when it is absent, and
    // fails then.
    if (*type == Sampled || has(function, "Range"_atom)) writeRange(out, function, outputs);
    switch (*type) {
        case Sampled: writeSampledFunction(out, function, inputs.size() / 2, outputs); break;
        case Exponential: writeExponentialFunction(out, function, domain.front(), outputs); break;
        case Stitching: writeStitchingFunction(out, function, domain, outputs, nesting); break;
        default: fail(error::BadShading);
    }
    out.print(">>\n");
}

}  // namespace nimbrel
