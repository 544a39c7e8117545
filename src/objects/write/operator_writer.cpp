/*
 * Turns numbers, names, strings and whole objects into the text of a content stream. Operands are
 * appended to one string with a blank behind them, which lets calls be chained in the order the
 * stream needs. Most numbers are scaled to an integer and printed digit by digit; std::to_chars
 * takes over where that would overflow or not read back as the same float. Whole objects are
 * walked recursively and come out through the same operand methods, so escaping is done in one
 * place.
 */
#include "objects/write/operator_writer.h"

#include <nimbrel/geometry.h>

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#include "objects/write/writer.h"
#include "support/error.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

constexpr double powersOfTen[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9};
// The last index of powersOfTen. Raising one means extending the other.
constexpr int mostDecimals = 9;

/// A number that was scaled by a power of ten. Decimals that are zero at the end are left out unless it is `padded`.
void appendScaled(std::string& text, bool negative, uint64_t scaled, int decimals, bool padded) {
    // Filled from the end backwards, as the lowest digit comes first. With 4 decimals, 10500 drops
    // its two last zeros, keeps the one after the point because a digit already stands behind it,
    // and becomes 1.05.
    char digits[32];
    char* const end = std::end(digits);
    char* first = end;
    for (; decimals > 0; --decimals, scaled /= 10)
        if (const auto digit = char(scaled % 10); digit != 0 || padded || first != end) *--first = char('0' + digit);
    if (first != end) *--first = '.';
    // Runs at least once, so a number below 1 gets its leading zero: 0.5, not .5.
    do *--first = char('0' + scaled % 10);
    while ((scaled /= 10) != 0);
    if (negative) *--first = '-';
    text.append(first, size_t(end - first));
}

void appendFloat(std::string& text, float value) {
    // Smaller numbers would take a long row of zeros, and larger ones have no decimals anyway.
    constexpr float least = 1e-4F, most = 1e7F;
    // NaN fails both comparisons and infinity the second, so both go to appendDecimal, which turns
    // them into numbers.
    const float magnitude = std::abs(value);
    if (magnitude >= least && magnitude < most)
        appendShortest(text, value);
    else
        appendDecimal(text, value, mostDecimals);
}

void appendString(std::string& text, std::string_view bytes) {
    text += '(';
    for (const char byte : bytes) {
        switch (byte) {
            // All three octal digits are written, so that a digit that follows is not read as part
            // of the escape: a zero byte and then 7 give \0007.
            case '\0': text += "\\000"; break;
            // A reader turns a bare carriage return into a line feed.
            case '\r': text += "\\r"; break;
            case '(':
            case ')':
            case '\\': text += '\\'; [[fallthrough]];
            default: text += byte;
        }
    }
    text += ')';
}

}  // namespace

// Tries four decimals first and checks that they read back as the same float. 0.1 becomes 1000 and
// passes; a third becomes 3333, fails, and gets 0.33333334 from to_chars. A scaled value of 0 also
// stands for 1000 and above, so it never takes the short way. Infinity and NaN would come out as
// words, so callers must deal with them first.
void appendShortest(std::string& text, float value) {
    // Most numbers are small and have few decimals. Up to here, floats lie closer together than these.
    constexpr int fewDecimals = 4;
    constexpr float most = 1000;
    const float magnitude = std::abs(value);
    const auto scaled = magnitude < most ? uint64_t(double(magnitude) * powersOfTen[fewDecimals] + 0.5) : 0;
    if (scaled != 0 && float(double(scaled) / powersOfTen[fewDecimals]) == magnitude)
        return appendScaled(text, value < 0, scaled, fewDecimals, /*padded=*/false);
    char digits[64];
    text.append(digits, std::to_chars(digits, digits + sizeof digits, value, std::chars_format::fixed).ptr - digits);
}

void appendDecimal(std::string& text, double value, int decimals, bool padded) {
    constexpr double largest = std::numeric_limits<float>::max();
    if (std::isnan(value)) value = 0;
    decimals = std::clamp(decimals, 0, mostDecimals);
    const double magnitude = std::min(std::abs(value), largest);
    // Half a unit is added so that the cast rounds: 1.23456 with 2 decimals becomes 123.956 and is
    // written as 1.23.
    const double scaled = magnitude * powersOfTen[decimals] + 0.5;
    // From 2 to the power of 63 on, the cast could overflow, and the number is written without its
    // decimals instead. The sign is dropped when everything rounds away: -0.00001 with 4 decimals
    // gives 0, not -0.
    if (scaled < 0x1p63) return appendScaled(text, value < 0 && scaled >= 1, uint64_t(scaled), decimals, padded);
    if (value < 0) text += '-';

    char digits[64];
    text.append(digits, std::to_chars(digits, digits + sizeof digits, magnitude, std::chars_format::fixed, 0).ptr);
    // Without a point it would be an integer, and too large for one.
    text += ".0";
}

OperatorWriter& OperatorWriter::integer(int64_t value) {
    char digits[24];
    text_.append(digits, std::to_chars(digits, digits + sizeof digits, value).ptr);
    text_ += ' ';
    return *this;
}

OperatorWriter& OperatorWriter::number(double value, int decimals) {
    // Has to be tested first, since appendDecimal would clamp asFloat, which is -1, to no decimals
    // at all.
    if (decimals == asFloat)
        appendFloat(text_, float(value));
    else
        appendDecimal(text_, value, decimals, style_.padded);
    text_ += ' ';
    return *this;
}

OperatorWriter& OperatorWriter::fixed(QUFixed value) {
    constexpr int enoughDecimals = 5;
    constexpr int64_t powers[] = {1, 10, 100, 1000, 10000, 100000};
    // Widened before abs, because the lowest QUFixed has no positive counterpart in 32 bits.
    const int64_t magnitude = std::abs(int64_t(value));
    int decimals = 0;
    int64_t scaled = 0;
    // Adds decimals until reading the number back gives the same value. If QUFixedOne is 65536,
    // 32768 is first rounded to 1, which reads back as 65536; one decimal gives 5, which reads
    // back as 32768, so 0.5 is written. Five decimals are accepted without the check.
    for (;; ++decimals) {
        const int64_t power = powers[decimals];
        scaled = (magnitude * power + QUFixedOne / 2) / QUFixedOne;
        if (decimals == enoughDecimals || (scaled * QUFixedOne + power / 2) / power == magnitude) break;
    }
    appendScaled(text_, value < 0, scaled, decimals, /*padded=*/false);
    text_ += ' ';
    return *this;
}

OperatorWriter& OperatorWriter::name(QUAtom name) {
    text_ += '/';
    text_ += QabNameEscape(name);
    text_ += ' ';
    return *this;
}

OperatorWriter& OperatorWriter::string(std::string_view bytes) {
    appendString(text_, bytes);
    text_ += ' ';
    return *this;
}

OperatorWriter& OperatorWriter::numbers(std::span<const double> array) {
    text_ += '[';
    for (const double value : array) number(value);
    text_ += "] ";
    return *this;
}

OperatorWriter& OperatorWriter::value(QabObj object) {
    appendObject(object, 0);
    return *this;
}

void OperatorWriter::appendObject(QabObj object, int depth) {
    // References are followed, so a dictionary that contains itself would never end without this
    // limit. What was appended before the failure stays in the text.
    require(depth < limit::nesting, error::ObjectTooComplex);
    switch (kindOf(object)) {
        case QabInteger: integer(*asInt(object)); break;
        // Reals inside objects get the digits they need, whatever the style asks for.
        case QabReal: raw(formatReal(*asNumber(object))).raw(" "); break;
        case QabBoolean: raw(*asBool(object) ? "true " : "false "); break;
        case QabName: name(*asName(object)); break;
        case QabString: string(*asString(object)); break;
        case QabArray:
            raw("[");
            for (const QabObj element : elementsOf(object)) appendObject(element, depth + 1);
            raw("] ");
            break;
        case QabDict:
            raw("<<");
            for (const auto& [key, entry] : pairsOf(object)) {
                name(key);
                appendObject(entry, depth + 1);
            }
            raw(">> ");
            break;
        // Kinds that have no case above are written as null, which keeps arrays at their length
        // and keys paired with a value.
        default: raw("null ");
    }
}

}  // namespace nimbrel
