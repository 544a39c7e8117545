// The text form of a cabinet: between "<<" and ">>", a line "/key [/tag value]" for each entry.
#include <charconv>
#include <cmath>

#include "support/ascii.h"
#include "support/atoms.h"
#include "support/bytes.h"
#include "support/cabinets/cabinet.h"
#include "support/escapes.h"
#include "support/files/stream.h"
#include "support/format.h"
#include "support/limits.h"
#include "support/memory.h"
#include "support/text/text.h"

namespace nimbrel {
namespace {

/// Indexed by kind.
constexpr std::string_view kindTags = "biadstrpcnu";

std::string literalString(std::string_view bytes) {
    std::string text = "(";
    for (const char byte : bytes) {
        if (std::string_view("\n\r()\\").find(byte) != std::string_view::npos) text += '\\';
        text += byte == '\n' ? 'n' : byte == '\r' ? 'r' : byte;
    }
    return text + ')';
}

bool isOneOf(int c, std::string_view set) { return c > 0 && set.find(char(c)) != set.npos; }

bool isInNames(int c) { return c > ' ' && !isOneOf(c, "()+/<>[\\]"); }

/// Reading takes a string for a name, so what a name cannot hold survives in one.
std::string nameText(std::string_view name) {
    return std::ranges::all_of(asBytes(name), isInNames) ? "/" + std::string(name) : literalString(name);
}

std::string cabinetText(const QUCabRec& cab);

std::string valueText(const CabValue& value) {
    using std::get;
    switch (value.index()) {
        case QUCabBool: return get<QUCabBool>(value) ? "true" : "false";
        case QUCabInt: return std::to_string(get<QUCabInt>(value));
        case QUCabUns: return std::to_string(get<QUCabUns>(value));
        case QUCabAtom: return nameText(atomName(get<QUCabAtom>(value)));
        case QUCabDouble: return formatted("%f", std::isfinite(get<QUCabDouble>(value)) ? get<QUCabDouble>(value) : 0);
        case QUCabString: return literalString(get<QUCabString>(value).get());
        case QUCabText: return literalString(utf8Of(get<QUCabText>(value)));
        case QUCabBinary: return literalString(get<QUCabBinary>(value).bytes());
        case QUCabCabinet: return cabinetText(*get<QUCabCabinet>(value));
        default: return "null";
    }
}

std::string cabinetText(const QUCabRec& cab) {
    std::string text = "<<";
    for (const std::string_view key : cab.keysInWalkOrder()) {
        const CabValue& value = *cab.find(key);
        if (value.index() == QUCabPointer) continue;
        text += nameText(key) + " [/" + kindTags[value.index()] + " " + valueText(value) + "]\n";
    }
    return text + ">>";
}

struct Token {
    enum class Kind { Number, Keyword, Name, String, Cabinet } kind;
    std::string text;  ///< Without a name's slash or a string's parentheses.
    CabPtr cabinet;

    bool isKeyword(std::string_view word) const { return kind == Kind::Keyword && text == word; }
};

/// Splits the text form into tokens. A token that runs into a byte that cannot follow it is dropped with that byte.
class Tokenizer {
public:
    explicit Tokenizer(Stream& stream) : stream_(stream) {}

    std::optional<Token> QUCabReadToken() {
        for (int first; (first = stream_.get()) != Stream::End;)
            if (auto token = readFrom(first)) return token;
        return std::nullopt;
    }

private:
    std::optional<Token> readFrom(int first) {
        text_.assign(1, char(first));
        if (first == '(') return readString();
        if (first == '/') return readName();
        if (isDigit(first) || isOneOf(first, "+-.")) return readNumber(first);
        if (isOneOf(first, "<>"))
            return stream_.get() == first ? finish(Token::Kind::Keyword, text_ + text_) : std::nullopt;
        if (isOneOf(first, "[]"))
            return isOneOf(stream_.peekByte(), "[]") ? drop() : finish(Token::Kind::Keyword, text_);
        if (!isAlphanumeric(first)) return std::nullopt;
        takeWhile(isAlphanumeric);
        return finishBefore("(/<[]", Token::Kind::Keyword);
    }

    std::optional<Token> readName() {
        text_.clear();
        takeWhile(isInNames);
        return finishBefore("(<[]", Token::Kind::Name);
    }

    std::optional<Token> readNumber(int first) {
        const bool digitDue = first == '.' || (!isDigit(first) && stream_.peekByte() != '.');
        if (digitDue && !isDigit(stream_.peekByte())) return drop();
        takeWhile([&](int c) { return isDigit(c) || (c == '.' && text_.find('.') == text_.npos); });
        if (first == '+') text_.erase(0, 1);
        return finishBefore("(/<>[]", Token::Kind::Number);
    }

    std::optional<Token> readString() {
        text_.clear();
        for (int depth = 0, c; (c = stream_.get()) != Stream::End;) {
            if (c == ')' && depth-- == 0) return finish(Token::Kind::String, text_);
            if (c == '(') ++depth;
            if (const auto byte = c == '\\' ? QDPageStmReadEscape(stream_) : uint8_t(c)) text_ += char(*byte);
        }
        return std::nullopt;
    }

    void takeWhile(auto accepts) {
        while (accepts(stream_.peekByte())) text_ += char(stream_.get());
    }

    std::optional<Token> finishBefore(std::string_view delimiters, Token::Kind kind) {
        const int next = stream_.peekByte();
        return next <= ' ' || isOneOf(next, delimiters) ? finish(kind, text_) : drop();
    }

    static std::optional<Token> finish(Token::Kind kind, std::string text) { return Token{kind, std::move(text)}; }

    std::optional<Token> drop() {
        stream_.get();
        return std::nullopt;
    }

    Stream& stream_;
    std::string text_;
};

template <class Number>
Number numberOf(const Token& token) {
    Number value = 0;
    if (token.kind == Token::Kind::Number)
        std::from_chars(token.text.data(), token.text.data() + token.text.size(), value);
    return value;
}

void putTagged(QUCab cab, const char* key, std::string_view tag, Token& value) {
    switch (tag.size() == 1 ? int(kindTags.find(tag)) : QUCabNoKind) {
        case QUCabBool: QUCabPutBool(cab, key, value.isKeyword("true")); break;
        case QUCabInt: QUCabPutInt(cab, key, int32_t(numberOf<int64_t>(value))); break;
        case QUCabUns: QUCabPutUns(cab, key, uint32_t(numberOf<int64_t>(value))); break;
        case QUCabAtom: QUCabPutAtom(cab, key, atomOf(value.text)); break;
        case QUCabDouble: QUCabPutDouble(cab, key, numberOf<double>(value)); break;
        case QUCabString: QUCabPutString(cab, key, copyForHost(value.text)); break;
        case QUCabText: QUCabPutText(cab, key, makeText(fromUtf8(value.text)).release()); break;
        case QUCabBinary: QUCabPutBinary(cab, key, copyForHost(value.text), value.text.size()); break;
        case QUCabNull: QUCabPutNull(cab, key); break;
        case QUCabCabinet:
            if (value.cabinet) QUCabPutCab(cab, key, value.cabinet.release());
            break;
    }
}

CabPtr assemble(std::vector<Token>& tokens) {
    enum { Key, Open, Tag, Value, Close, TokensPerEntry };
    CabPtr cab(QUCabNew());
    for (size_t at = 0; at + TokensPerEntry <= tokens.size(); at += TokensPerEntry)
        putTagged(cab.get(), tokens[at + Key].text.c_str(), tokens[at + Tag].text, tokens[at + Value]);
    return cab;
}

bool isPartOfAnEntry(const Token& token) {
    return token.kind != Token::Kind::Keyword || token.text == "true" || token.text == "false" ||
           token.text == "null" || token.text == "[" || token.text == "]";
}

CabPtr readCabinet(Stream& stream) {
    // The tokens of each cabinet that is open, behind those that stand outside any.
    std::vector<std::vector<Token>> levels(1);
    std::optional<std::pair<size_t, size_t>> newest;
    Tokenizer tokenizer(stream);
    while (auto token = tokenizer.QUCabReadToken()) {
        if (token->isKeyword("<<")) {
            require(levels.size() <= limit::nesting, error::TooComplex);
            levels.emplace_back();
        } else if (token->isKeyword(">>") && levels.size() == 1) {
            newest.reset();
        } else if (token->isKeyword(">>")) {
            CabPtr cab = assemble(levels.back());
            levels.pop_back();
            newest = {levels.size() - 1, levels.back().size()};
            levels.back().push_back({Token::Kind::Cabinet, "", std::move(cab)});
        } else if (isPartOfAnEntry(*token)) {
            levels.back().push_back(std::move(*token));
        }
    }
    return newest ? std::move(levels[newest->first][newest->second].cabinet) : nullptr;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QUCabWriteToStream(QUCab cab, QUStm stream) {
    if (cab && stream) guarded([&] { stream->write(asBytes(cabinetText(liveCabinet(cab)))); });
}

QUCab QUCabReadFromStream(QUStm stream) {
    return guarded([&] { return stream ? readCabinet(*stream).release() : nullptr; });
}
