// The tokenizer of content streams, and of CMaps and other data in the same syntax.
#pragma once

#include <nimbrel/content_tokens.h>

#include <string>
#include <string_view>

#include "support/bytes.h"

namespace nimbrel {

struct ContentToken {
    enum class Kind : uint8_t {
        End,
        Integer,
        Real,
        Keyword,  ///< An operator, true, false, null, or one of [ ] { } << >>.
        Name,
        String,
        HexString,
    };

    Kind kind = Kind::End;
    int32_t integer = 0;
    float real = 0;
    /// The keyword, the name with its solidus, or the bytes of the string. Valid until the next token is read.
    std::string_view text;

    bool isString() const { return kind == Kind::String || kind == Kind::HexString; }
    bool isKeyword(std::string_view word) const { return kind == Kind::Keyword && text == word; }
};

/// Where a hexadecimal string with an odd number of digits gets its missing zero.
enum class HexPadding { Back, Front };

/// What the tokenizer keeps from one token to the next.
struct ContentLexState {
    HexPadding hexPadding = HexPadding::Back;
    /// The data ended inside a comment, which goes on in the next data.
    bool inComment = false;
    /// With its delimiters. Content has a bound of its own, but other streams may go on for ever.
    size_t longestToken = size_t(64) << 20;
    std::string scratch{};
};

/// Reads the tokens of bytes in memory. Bytes that fit no token are skipped.
class ContentLexer {
public:
    explicit ContentLexer(ByteView data = {}, HexPadding hexPadding = HexPadding::Back) : unread_(data) {
        state_.hexPadding = hexPadding;
    }

    /// Fails for a token that is too long, an unterminated string and a bad hexadecimal digit.
    ContentToken next();

    ByteView unread() const { return unread_; }
    /// Goes on in other data, or further on in the same.
    void continueIn(ByteView data) { unread_ = data; }

private:
    ByteView unread_;
    ContentLexState state_;
};

/// Reads one token from a stream, and takes no byte beyond it.
ContentToken QDPageStmLex(QUStmRec& stream, ContentLexState& state);

/// The bytes of a string token as text: a hexadecimal string in UTF-8 with a byte-order mark becomes UTF-16.
std::string textOfString(std::string_view bytes, bool hexadecimal);

}  // namespace nimbrel
