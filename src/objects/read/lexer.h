// Splits the bytes of a PDF file into tokens (ISO 32000-1, 7.2 and 7.3).
#pragma once

#include <nimbrel/objects.h>

#include <optional>
#include <string>

#include "support/files/stream.h"

namespace nimbrel {

struct QabToken {
    enum Kind : uint8_t {
        End,     ///< the data are used up, or end inside a token
        Scalar,  ///< a number, boolean or name; also null and endobj, which read as the null object
        String,  ///< its bytes are the lexer's `text`
        ArrayOpen,
        ArrayClose,
        DictOpen,
        DictClose,
        Reference,  ///< R
        Obj,
        StreamStart,  ///< the source is then on the first byte of the data
        ImageData,    ///< ID; likewise
        Xref,
        Trailer,
        Other,  ///< any other keyword, or a stray delimiter
    };

    Kind kind = End;
    QabObj scalar{};
    /// The value of a number without a point, even where it is too large for an integer object.
    std::optional<int64_t> whole = {};

    /// A whole number as 32 unsigned bits, as offsets need; larger ones saturate.
    std::optional<uint32_t> asUnsigned() const;
};

/// Takes no more from its source than the tokens that it returns.
class QabLexer {
public:
    explicit QabLexer(Stream& source) : source_(source) {}

    /// The next token; comments are skipped. Throws for a hexadecimal string with a bad digit.
    QabToken QabLexScan();

    /// Skips whitespace and comments, and returns the next byte without taking it.
    int QabLexSkipWhite();

    /// The bytes of the string just scanned.
    std::string& text() { return text_; }
    /// Whether that string was written in hexadecimal digits.
    bool isHexText() const { return isHexText_; }

private:
    QabToken scanLiteralString();
    QabToken scanHexString();
    QabToken scanName();
    QabToken scanNumberOrKeyword();
    std::optional<std::string_view> scanWord();
    void skipLine();
    bool skipIf(int byte);

    Stream& source_;
    std::string text_;
    bool isHexText_ = false;
};

}  // namespace nimbrel
