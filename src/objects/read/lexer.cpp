/*
 * Turns the bytes of a source into PDF tokens, one for each call of QabLexScan. The first byte
 * behind whitespace and comments picks the scanner: a regular byte stays in the source for
 * scanWord, while a delimiter is taken first. The bytes of a string are left in text_, which
 * scanWord clears as well, so a caller must use them before the next scan. How a fault ends
 * depends on damage_. Once set, hasRunOver_ stays set, and the loader reads the value again with a
 * new lexer that ends strings sooner.
 */
#include "objects/read/lexer.h"

#include <cfloat>
#include <charconv>
#include <cmath>

#include "objects/access.h"
#include "objects/characters.h"
#include "support/escapes.h"

namespace nimbrel {
namespace {

constexpr size_t maxWordLength = 10240;  // given

QabToken scalarToken(QabObj scalar) { return {QabToken::Scalar, scalar}; }

/// A number of digits and a point, as nearly all are, in less time than std::from_chars takes.
std::optional<double> shortDecimal(std::string_view text) {
    static constexpr double powersOfTen[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9};
    uint64_t digits = 0;
    size_t point = text.size();
    for (size_t i = 0; i < text.size(); ++i) {
        if (isDigit(text[i]))
            digits = digits * 10 + uint64_t(text[i] - '0');
        else if (text[i] == '.' && point == text.size())
            point = i;
        else
            return std::nullopt;
    }
    // For "12.50", digits is 1250 and decimals is 2, which gives 12.5. Fifteen characters keep
    // digits below 2^53, so it is exact as a double. In longer text digits may have wrapped, but
    // that result is dropped.
    const size_t decimals = point == text.size() ? 0 : text.size() - point - 1;
    // Up to here, the division rounds once.
    if (text.size() > 15 || decimals >= std::size(powersOfTen)) return std::nullopt;
    return double(digits) / powersOfTen[decimals];
}

/// Converts as much of the text as makes a number. A float has no fraction left above 2^23, so a value
/// there is better kept as an integer.
QabObj realFrom(std::string_view digits, bool negative) {
    constexpr double largestWithFraction = 8388600;  // given
    double value = 0;
    if (const auto known = shortDecimal(digits)) {
        value = *known;
    } else if (const auto [end, status] = std::from_chars(digits.begin(), digits.end(), value);
               status == std::errc::result_out_of_range) {
        const std::string_view number(digits.begin(), end);
        // std::from_chars leaves value alone when it is out of range, so the text must tell which
        // way. The sign is already gone, so a minus is that of an exponent, as in "1e-400"; a
        // point behind nothing but zeros also means tiny.
        const bool tiny = number.find('-') != number.npos || number[number.find_first_not_of('0')] == '.';
        value = tiny ? 0 : FLT_MAX;
    }
    // The fraction is cut off: 8388700.5 becomes the integer 8388700. The upper bound keeps the
    // cast within int32_t for both signs.
    if (value > largestWithFraction && value < INT32_MAX) return makeInt(int32_t(negative ? -value : value));
    const auto real = float(std::min<double>(value, FLT_MAX));
    return makeReal(negative ? -real : real);
}

/// PDF has no exponents, but producers that format with C's "%g" write tiny numbers so.
bool isExponent(std::string_view text) {
    if (!text.starts_with('e') && !text.starts_with('E')) return false;
    const size_t digits = text.size() > 1 && (text[1] == '-' || text[1] == '+') ? 2 : 1;
    // Without a digit here it is no exponent, so "12endobj" remains the integer 12.
    return digits < text.size() && isDigit(text[digits]);
}

/// The word starts with a digit, a sign or a point. Whatever follows the number in it is ignored.
QabToken QabLexNumber(std::string_view word) {
    // Low enough that another step of times ten plus a digit cannot overflow; longer numbers stay
    // at this value.
    constexpr int64_t ceiling = INT64_MAX / 100;
    const bool negative = word[0] == '-';
    if (negative || word[0] == '+') word.remove_prefix(1);

    int64_t magnitude = 0;
    size_t length = 0;
    for (; length < word.size() && isDigit(word[length]); ++length)
        magnitude = std::min(magnitude * 10 + (word[length] - '0'), ceiling);
    if (const std::string_view rest = word.substr(length); rest.starts_with('.') || isExponent(rest))
        return scalarToken(realFrom(word, negative));

    // 4294967292 is too large for an integer object, so its scalar is a real, but whole keeps it
    // exactly. The loader needs that for permission bits, which it turns into -4.
    const int64_t whole = negative ? -magnitude : magnitude;
    return {QabToken::Scalar, magnitude <= INT32_MAX ? makeInt(int32_t(whole)) : realFrom(word, negative), whole};
}

QabToken keywordToken(std::string_view word) {
    if (word == "R") return {QabToken::Reference};
    if (word == "obj") return {QabToken::Obj};
    if (word == "endobj") return {QabToken::EndObj};
    if (word == "null") return scalarToken(nullObj);
    if (word == "true" || word == "false") return scalarToken(makeBool(word == "true"));
    if (word == "stream") return {QabToken::StreamStart};
    if (word == "ID") return {QabToken::ImageData};
    if (word == "xref") return {QabToken::Xref};
    if (word == "trailer") return {QabToken::Trailer};
    return {QabToken::Other};
}

}  // namespace

std::optional<uint32_t> QabToken::asUnsigned() const {
    if (!whole) return std::nullopt;
    // Negative numbers within the range wrap, so -1 gives 4294967295. The ceiling in QabLexNumber
    // keeps std::abs away from the one value that it cannot negate.
    return std::abs(*whole) > UINT32_MAX ? UINT32_MAX : uint32_t(*whole);
}

QabToken QabLexer::QabLexScan() {
    const int first = QabLexSkipWhite();
    if (first == Stream::End) return {};
    if (isRegular(first)) return scanNumberOrKeyword();

    source_.consume(1);
    switch (first) {
        case '/': return scanName();
        case '(': return scanLiteralString();
        case '<': return skipIf('<') ? QabToken{QabToken::DictOpen} : scanHexString();
        case '>': return {skipIf('>') ? QabToken::DictClose : QabToken::Other};
        case '[': return {QabToken::ArrayOpen};
        case ']': return {QabToken::ArrayClose};
        default: return {QabToken::Other};
    }
}

int QabLexer::QabLexSkipWhite() {
    for (;;) {
        const int byte = source_.peekByte();
        if (byte == '%')
            skipLine();
        else if (byte != Stream::End && isWhitespace(byte))
            source_.consume(1);
        else
            return byte;
    }
}

bool QabLexer::skipIf(int byte) {
    if (source_.peekByte() != byte) return false;
    source_.consume(1);
    return true;
}

void QabLexer::skipLine() {
    int byte = source_.get();
    while (byte != Stream::End && !isLineEnd(byte)) byte = source_.get();
    // CR LF is one line end. Were the LF left behind, it would become the first byte of the data
    // after the keyword stream.
    if (byte == '\r') skipIf('\n');
}

/// Takes a run of regular bytes and decodes its escapes; nullopt if it is too long. A plain word that lies
/// inside one block of the source, as nearly all do, is not copied.
std::optional<std::string_view> QabLexer::scanWord() {
    text_.clear();
    for (ByteView block = source_.peek(); !block.empty(); block = source_.peek()) {
        size_t length = 0;
        bool escaped = false;
        for (; length < block.size() && isRegular(block[length]); ++length) escaped |= block[length] == '#';
        source_.consume(length);
        // text_ never grows beyond maxWordLength, so the subtraction cannot wrap. The whole run
        // has been consumed by now; an overlong word is cut when damage is passed over, and
        // otherwise gives an End token.
        const size_t kept = std::min(length, maxWordLength - text_.size());
        if (kept < length && !passesOverDamage()) return std::nullopt;

        const bool complete = length < block.size();
        if (complete && !escaped && text_.empty()) return asText(block.first(kept));
        text_ += asText(block.first(kept));
        if (complete) break;
    }
    text_.resize(QabNameDecodeEscapes(text_.data(), text_.size()));
    return std::string_view(text_.c_str());  // An atom's text ends at a zero byte.
}

QabToken QabLexer::scanName() {
    const auto word = scanWord();
    return word ? scalarToken(makeName(atomOf(*word))) : QabToken();
}

QabToken QabLexer::scanNumberOrKeyword() {
    const auto word = scanWord();
    if (!word) return {};
    // A word whose first escape decodes to a zero byte comes back empty. The blank sends it on to
    // the keywords, and QabLexNumber can rely on a first character.
    const char first = word->empty() ? ' ' : word->front();
    if (isDigit(first) || first == '-' || first == '+' || first == '.') return QabLexNumber(*word);

    QabToken token = keywordToken(*word);
    if (token.kind == QabToken::Other && passesOverDamage()) token.word = atomOf(*word);
    isBeforeData_ = token.kind == QabToken::StreamStart;
    if (isBeforeData_) skipLine();
    if (token.kind == QabToken::ImageData) {
        // Just one byte of whitespace is taken, since a second one may already belong to the image
        // data.
        const int separator = source_.peekByte();
        if (separator != Stream::End && isWhitespace(separator)) source_.consume(1);
    }
    return token;
}

QabToken QabLexer::scanLiteralString() {
    text_.clear();
    isHexText_ = false;
    for (size_t depth = 0;;) {
        const int byte = source_.get();
        if (byte == Stream::End) {
            hasRunOver_ = true;
            return {};
        }
        // Escapes are handled before parentheses are counted, so an escaped one neither opens nor
        // closes a level.
        if (byte == '\\') {
            if (const auto escaped = QDPageStmReadEscape(source_)) text_ += char(*escaped);
            continue;
        }
        if (byte == '(') ++depth;
        // In "(a(b)c)" the first closer brings depth from 1 to 0 and is kept as text; the second
        // finds 0 and ends the string. With InStringsAsWell, "(a(b) /Next" ends at its only
        // closer, because a name follows.
        if (byte == ')' && (depth-- == 0 || (damage_ == Damage::InStringsAsWell && isBeforeNextEntry()))) {
            hasRunOver_ |= contains(text_, "endobj");
            return {QabToken::String};
        }
        text_ += char(byte);
    }
}

bool QabLexer::isBeforeNextEntry() {
    const std::string_view rest = asText(source_.peek());
    // Looks no further than the current block and takes nothing. If only whitespace is left in it,
    // the answer is yes.
    const auto next = std::ranges::find_if_not(rest, isWhitespace);
    return next == rest.end() || *next == '/' || *next == '>' || *next == ']';
}

/// Only the first digit of a pair is checked; junk before the second is passed over.
QabToken QabLexer::scanHexString() {
    text_.clear();
    isHexText_ = true;
    bool pairIsOpen = false;
    for (int byte = source_.get(); byte != '>'; byte = source_.get()) {
        if (byte == Stream::End) return {};
        const int digit = QabHexDigitValue(byte);
        if (digit < 0) {
            require(pairIsOpen || isWhitespace(byte) || passesOverDamage(), error::BadHexString);
            continue;
        }
        // The first digit fills the high half, so a last digit without a partner is followed by
        // zero: "<417>" gives the bytes 41 and 70.
        if (pairIsOpen)
            text_.back() = char(text_.back() | digit);
        else
            text_ += char(digit << 4);
        pairIsOpen = !pairIsOpen;
    }
    return {QabToken::String};
}

}  // namespace nimbrel
