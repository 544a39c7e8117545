/*
 * Splits page content into numbers, names, strings and keywords. One Scanner works on either of
 * two inputs, bytes in memory or a stream: the class of a token's first byte picks the scan
 * function, and masks of classes tell which bytes continue or end the token. ContentLexState
 * carries the scratch buffer and an unfinished comment from call to call. A token's text is a view
 * of the input or of that buffer, so it must be used or copied before the next scan.
 * QDPageStmGetToken does so for hosts, filling their record.
 */
#include "objects/read/content_lexer.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cmath>
#include <cstring>

#include "geometry/public_types.h"
#include "objects/characters.h"
#include "objects/read/parser.h"
#include "support/ascii.h"
#include "support/escapes.h"
#include "support/files/stream.h"

namespace nimbrel {
namespace {

using Kind = ContentToken::Kind;

constexpr int endOfData = Stream::End;

/// Each byte is in one class. A class is a bit, so that a set of classes is a mask.
enum ByteClass : uint32_t {
    White = 1 << 0,
    Control = 1 << 1,  ///< 0x01 to 0x05: white space between tokens, a character inside one.
    Digit = 1 << 2,
    Letter = 1 << 3,
    High = 1 << 4,
    Punctuation = 1 << 5,
    Quote = 1 << 6,
    Percent = 1 << 7,
    OpenParen = 1 << 8,
    CloseParen = 1 << 9,
    Sign = 1 << 10,
    Point = 1 << 11,
    Solidus = 1 << 12,
    Less = 1 << 13,
    Greater = 1 << 14,
    OpenBracket = 1 << 15,
    CloseBracket = 1 << 16,
    OpenBrace = 1 << 17,
    CloseBrace = 1 << 18,
    Backslash = 1 << 19,
    Hash = 1 << 20,
};

// What may end each kind of token, and what may go on inside it.
constexpr uint32_t separators =
    White | Percent | OpenParen | Solidus | Less | Greater | OpenBracket | CloseBracket | OpenBrace;
constexpr uint32_t afterInteger = separators | High;
constexpr uint32_t afterSign = White | Percent | OpenParen | Less | OpenBracket;
constexpr uint32_t afterPoint = White | Percent | Sign;
constexpr uint32_t afterName = separators | CloseParen | CloseBrace;
constexpr uint32_t afterSingleCharacter = separators | Digit | Letter | Sign | Point | Control;
// Signs and further points stay in the token, and realToken then ignores them: "1.2-3" is one
// number, 1.2.
constexpr uint32_t insideFraction = Digit | Sign | Point;
constexpr uint32_t insideKeyword = Digit | Letter | High | Punctuation | Sign | Point | Control | Hash;
// All letters are let in, so that a wrong one such as G reaches packHexDigits and throws there,
// while punctuation makes scanHexString drop the token.
constexpr uint32_t insideHexString = White | Control | Digit | Letter;

constexpr ByteClass classify(int byte) {
    switch (byte) {
        case '"':
        case '\'': return Quote;
        case '+':
        case '-': return Sign;
        case '%': return Percent;
        case '(': return OpenParen;
        case ')': return CloseParen;
        case '.': return Point;
        case '/': return Solidus;
        case '<': return Less;
        case '>': return Greater;
        case '[': return OpenBracket;
        case ']': return CloseBracket;
        case '{': return OpenBrace;
        case '}': return CloseBrace;
        case '\\': return Backslash;
        case '#': return Hash;
    }
    if (byte >= 0x01 && byte <= 0x05) return Control;
    // Takes the zero byte and the negative endOfData as well. Control has to be tested before
    // this, as its bytes are also below the space.
    if (byte <= ' ') return White;
    if (byte >= 0x80) return High;
    if (isDigit(byte)) return Digit;
    return isAsciiLetter(byte) ? Letter : Punctuation;
}

/// The class of a byte. The end of the data counts as white space.
ByteClass classOf(int byte) {
    static constexpr auto classes = [] {
        // One place more than there are bytes: endOfData comes first, at index 0, and byte 0
        // follows at index 1.
        std::array<ByteClass, 257> table{};
        for (int value = endOfData; value < 256; ++value) table[value - endOfData] = classify(value);
        return table;
    }();
    return classes[byte - endOfData];
}

/// Bytes in memory, whose words are read in place.
class MemoryInput {
public:
    explicit MemoryInput(ByteView data) : cursor_(data.data()), end_(data.data() + data.size()) {}

    int peekByte() const { return cursor_ != end_ ? *cursor_ : endOfData; }
    int get() { return cursor_ != end_ ? *cursor_++ : endOfData; }
    void beginWord() { wordStart_ = cursor_; }
    // There is no check for the end here, so callers must have peeked at a real byte first.
    void addToWord() { ++cursor_; }
    std::string_view word() const { return asText({wordStart_, cursor_}); }
    ByteView unread() const { return {cursor_, end_}; }

private:
    const uint8_t* cursor_;
    const uint8_t* end_;
    const uint8_t* wordStart_ = nullptr;
};

/// A stream, whose words are gathered in a buffer.
class StreamInput {
public:
    StreamInput(Stream& stream, ContentLexState& state)
        : stream_(stream), word_(state.scratch), longestToken_(state.longestToken) {}

    int peekByte() { return stream_.peekByte(); }
    int get() { return stream_.get(); }
    void beginWord() { word_.clear(); }
    void addToWord() {
        require(word_.size() < longestToken_, error::TooComplex);
        word_.push_back(char(get()));
    }
    std::string_view word() const { return word_; }

private:
    Stream& stream_;
    std::string& word_;
    size_t longestToken_;
};

/// Removes a leading sign and tells whether it was a minus.
bool takeSign(std::string_view& word) {
    const bool negative = word.front() == '-';
    if (negative || word.front() == '+') word.remove_prefix(1);
    return negative;
}

/// An integer that does not fit 32 bits reads as 0.
ContentToken integerToken(std::string_view word) {
    constexpr int64_t beyondRange = int64_t(1) << 32;
    const bool negative = takeSign(word);
    int64_t value = 0;
    // The clamp keeps long runs of digits from overflowing, yet out of range: 12345678901 is held
    // at 4294967296 and so reads as 0. The wide type also lets -2147483648 pass through its
    // positive value.
    for (const char c : word) value = std::clamp(value * 10 + (c - '0'), -beyondRange, beyondRange);
    if (negative) value = -value;
    return {.kind = Kind::Integer, .integer = std::in_range<int32_t>(value) ? int32_t(value) : 0};
}

constexpr bool marksExponent(int byte) { return byte == 'e' || byte == 'E'; }

/// The power of ten that the text behind a number's digits asks for. PDF has no exponents, but producers that format
/// with C's "%g" write tiny numbers so.
float exponentFactor(std::string_view text) {
    constexpr int largestExponent = 38;
    if (text.empty() || !marksExponent(text.front())) return 1;
    // from_chars accepts a minus but no plus, so a plus is skipped together with the e: "e+05"
    // leaves "05", and "e-05" leaves "-05".
    text.remove_prefix(text.size() > 1 && text[1] == '+' ? 2 : 1);
    int exponent = 0;
    // When no number can be read, exponent stays 0 and the factor is 1.
    std::from_chars(text.data(), text.data() + text.size(), exponent);
    return std::pow(10.0f, float(std::clamp(exponent, -largestExponent, largestExponent)));
}

/// Whatever else follows the digits of the fraction is ignored.
ContentToken realToken(std::string_view word) {
    static constexpr float powersOfTen[] = {1, 1e1f, 1e2f, 1e3f, 1e4f, 1e5f, 1e6f, 1e7f, 1e8f, 1e9f};
    constexpr size_t mostFractionDigits = std::size(powersOfTen) - 1;

    const bool negative = takeSign(word);
    // A second sign ends up here: "--5.2" gives an integer token, not a real.
    if (!isDigit(word.front()) && word.front() != '.') return {.kind = Kind::Integer};

    auto c = word.begin();
    float value = 0;
    for (; c != word.end() && isDigit(*c); ++c) value = value * 10 + float(*c - '0');
    if (c != word.end() && *c == '.') {
        ++c;
        uint32_t fraction = 0;
        size_t digits = 0;
        // Nine digits at most fit 32 bits, as 999999999 is below 4294967295. Collecting them as an
        // integer leaves one division: "12.375" adds 375 / 1000.
        for (; c != word.end() && isDigit(*c) && digits < mostFractionDigits; ++c, ++digits)
            fraction = fraction * 10 + (*c - '0');
        value += float(fraction) / powersOfTen[digits];
    }
    if (c != word.end()) value *= exponentFactor({c, word.end()});
    return {.kind = Kind::Real, .real = negative ? -value : value};
}

/// Turns hexadecimal digits into the bytes they spell.
void packHexDigits(std::string& text, HexPadding padding) {
    std::erase_if(text, isWhitespace);
    // An odd digit count needs a zero: "ABC" becomes "0ABC", bytes 0A BC, with Front, and "ABC0",
    // bytes AB C0, otherwise.
    if (text.size() % 2 != 0) text.insert(padding == HexPadding::Front ? text.begin() : text.end(), '0');
    for (size_t i = 0; i < text.size() / 2; ++i) {
        const int high = hexDigitValue(text[2 * i]), low = hexDigitValue(text[2 * i + 1]);
        require(high >= 0 && low >= 0, error::BadHexString);
        // Packing in place works because byte i is written after digits 2i and 2i + 1 have been
        // read.
        text[i] = char(high << 4 | low);
    }
    text.resize(text.size() / 2);
}

/// Each `scan` function starts behind the first byte of its token. When a byte can neither continue nor end the
/// token, both are dropped, and the function answers a token of kind End.
template <class Input>
class Scanner {
public:
    Scanner(Input& input, ContentLexState& state) : in_(input), state_(state) {}

    ContentToken next() {
        if (state_.inComment) [[unlikely]]
            skipComment();
        for (int byte; (byte = in_.peekByte()) != endOfData;) {
            const ByteClass first = classOf(byte);
            if (first & (White | Control)) {
                in_.get();
                continue;
            }
            in_.beginWord();
            in_.addToWord();
            // End from a scan function means that bytes were dropped or a comment was skipped, so
            // the loop goes on. Only endOfData ends it.
            if (const ContentToken token = scan(first); token.kind != Kind::End) return token;
        }
        return {};
    }

private:
    ContentToken scan(ByteClass first) {
        if (first & (Digit | Sign)) return scanNumber(first);
        if (first & (Letter | High)) return scanKeyword();
        if (first & (Quote | OpenBracket | CloseBracket | OpenBrace | CloseBrace))
            return nextIs(afterSingleCharacter) ? keyword() : drop();
        switch (first) {
            case Point: return scanAfterPoint();
            case Solidus: return scanName();
            case OpenParen: return scanString();
            case Less: return nextIs(Less) ? scanSecondAngle() : scanHexString();
            case Greater: return nextIs(Greater) ? scanSecondAngle() : drop();
            case Percent: skipComment(); return {};
            // A byte that starts no token, such as '*' or a stray ')', is dropped alone.
            default: return {};
        }
    }

    bool nextIs(uint32_t classes) { return classOf(in_.peekByte()) & classes; }

    /// Adds all bytes of the given classes to the word and returns the class of the byte after them.
    ByteClass addWhile(uint32_t classes) {
        // The given classes must leave out White. It is also the class of the end of the data,
        // where the loop would otherwise not stop.
        ByteClass next;
        while ((next = classOf(in_.peekByte())) & classes) in_.addToWord();
        return next;
    }

    std::string_view word() const { return in_.word(); }

    ContentToken keyword() const { return {.kind = Kind::Keyword, .text = word()}; }

    ContentToken drop() {
        in_.get();
        return {};
    }

    void skipComment() {
        int byte;
        do byte = in_.get();
        while (byte != '\n' && byte != '\r' && byte != endOfData);
        // A comment cut off by the end of the data goes on in the next call with this state, which
        // skips up to the line end first.
        state_.inComment = byte == endOfData;
    }

    ContentToken scanNumber(ByteClass first) {
        ByteClass last = first, next;
        for (; (next = classOf(in_.peekByte())) & (Digit | Sign); last = next) in_.addToWord();
        if (next == Point) return scanFraction();
        // A sign alone reads as 0, provided that one of these classes follows.
        if (last == Sign) return next & afterSign ? integerToken(word()) : drop();
        if (next & afterInteger) return integerToken(word());
        // Looked at now, because addToWord takes the byte.
        const bool exponent = marksExponent(in_.peekByte());
        in_.addToWord();
        // "1e-05" before a space is a real. "1e" is not, since its word still ends in the e, and
        // goes on as a keyword. addWhile must run before the last character is tested.
        if (exponent && addWhile(Digit | Sign) & separators && !marksExponent(word().back())) return realToken(word());
        return scanKeyword();  // Digits that run into other characters make a keyword.
    }

    ContentToken scanAfterPoint() {
        if (nextIs(Digit)) return scanFraction();
        return nextIs(afterPoint) ? realToken(word()) : drop();
    }

    ContentToken scanFraction() {
        ByteClass next = addWhile(insideFraction);
        if (marksExponent(in_.peekByte())) {
            in_.addToWord();
            next = addWhile(Digit | Sign);
        }
        return next & separators ? realToken(word()) : drop();
    }

    ContentToken scanKeyword() { return addWhile(insideKeyword) & separators ? keyword() : drop(); }

    ContentToken scanSecondAngle() {
        in_.addToWord();
        return keyword();
    }

    ContentToken scanName() {
        // Without an escape the word serves as it is, with its leading solidus. With one, the rest
        // is added and decoded: "/A#20B" becomes "/A B".
        if (addWhile(~(afterName | Hash)) != Hash) return {.kind = Kind::Name, .text = word()};
        addWhile(~afterName);
        // The temporary copy is needed because, for a stream, word() is a view of scratch itself.
        state_.scratch = std::string(word());
        state_.scratch.resize(QabNameDecodeEscapes(state_.scratch.data(), state_.scratch.size()));
        return {.kind = Kind::Name, .text = state_.scratch};
    }

    void addToString(int byte) {
        require(byte != endOfData, error::UnterminatedString);
        constexpr size_t delimiters = 2;
        // The two delimiters count towards the limit: with 32000, a string can have 31998 bytes.
        require(state_.scratch.size() + delimiters < state_.longestToken, error::TooComplex);
        state_.scratch.push_back(char(byte));
    }

    ContentToken scanString() {
        state_.scratch.clear();
        for (int open = 1;;) {
            const int byte = in_.get();
            if (byte == '(') ++open;
            // Only the parenthesis that brings the count to 0 ends the string; inner pairs are
            // kept, so "(a(b)c)" gives "a(b)c".
            if (byte == ')' && --open == 0) return {.kind = Kind::String, .text = state_.scratch};
            if (byte != '\\')
                addToString(byte);
            else if (const auto escaped = QDPageStmReadEscape(in_))
                addToString(*escaped);
        }
    }

    ContentToken scanHexString() {
        state_.scratch.clear();
        while (nextIs(insideHexString)) addToString(in_.get());
        if (in_.get() != '>') return {};
        packHexDigits(state_.scratch, state_.hexPadding);
        return {.kind = Kind::HexString, .text = state_.scratch};
    }

    Input& in_;
    ContentLexState& state_;
};

/// Hands a word or a string to a host: in the record when it fits, else through the procedure, else cut.
void storeText(const ContentToken& token, QDPageStmLongTokenProc longTokenProc, void* clientData,
               QDPageStmToken& record) {
    const std::string text = textOfString(token.text, token.kind == Kind::HexString);
    const bool literal = token.kind == Kind::String;
    const size_t room = sizeof record.text;
    const bool fits = text.size() + (literal ? 2 : 0) < room;  // The parentheses count.
    if (!fits && longTokenProc) {
        // The length passed for a word includes the terminating zero, that for a string does not.
        longTokenProc(text.c_str(), int32_t(text.size() + !token.isString()), clientData);
        record.length = literal ? 0 : text.size();
        return;
    }
    // A literal string is cut one byte earlier, so it keeps its terminating zero. Other text may
    // fill the record to the last byte and then has none, so readers must go by length.
    record.length = std::min(text.size(), literal ? room - 1 : room);
    std::memcpy(record.text, text.data(), record.length);
    if (record.length < room) record.text[record.length] = 0;
}

}  // namespace

ContentToken ContentLexer::next() {
    MemoryInput input(unread_);
    const ContentToken token = Scanner(input, state_).next();
    // Skipped when the scan throws, so the next call starts at the same place again.
    unread_ = input.unread();
    return token;
}

ContentToken QDPageStmLex(Stream& stream, ContentLexState& state) {
    StreamInput input(stream, state);
    return Scanner(input, state).next();
}

std::string textOfString(std::string_view bytes, bool hexadecimal) {
    std::optional<std::string> converted = hexadecimal ? QabUtf8BomToText(bytes) : std::nullopt;
    return converted ? std::move(*converted) : std::string(bytes);
}

}  // namespace nimbrel

using namespace nimbrel;

uint32_t QDPageStmGetToken(QUStm stream, uint32_t, QDPageStmLongTokenProc longTokenProc, void* clientData,
                           QDPageStmToken* record) {
    return guarded([&]() -> uint32_t {
        constexpr double largestReal = 32767.999;
        require(record);
        record->size = sizeof *record;
        // Cleared before anything can fail or return early, so a null stream or the end of the
        // data leaves kind 0.
        record->kind = record->reserved = record->value = record->length = record->text[0] = 0;
        if (!stream) return 0;

        const uint64_t start = stream->position();
        // Hosts may have a buffer of that size for long tokens.
        ContentLexState state{.longestToken = 32'000};
        const ContentToken token = QDPageStmLex(*stream, state);
        switch (token.kind) {
            // Answers 0 even when white space was consumed, so 0 tells a host that no token is
            // left.
            case Kind::End: return 0;
            case Kind::Integer:
                record->kind = QDTokenInteger;
                record->value = token.integer;
                break;
            case Kind::Real:
                require(token.real >= -largestReal && token.real <= largestReal, error::NumberOutOfRange);
                record->kind = QDTokenReal;
                record->value = FloatToQUFixed(token.real);
                break;
            default:
                record->kind = token.isString() ? QDTokenString : QDTokenWord;
                storeText(token, longTokenProc, clientData, *record);
        }
        // Counts what was skipped before the token too: "  12 Tf" gives 4 for the first token, as
        // the space after it is only peeked at.
        return stream->position() - start;
    });
}
