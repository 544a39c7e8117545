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
        Scalar,  ///< a number, boolean, name or null
        String,  ///< its bytes are the lexer's `text`
        ArrayOpen,
        ArrayClose,
        DictOpen,
        DictClose,
        Reference,  ///< R
        Obj,
        EndObj,       ///< stands for the null object where a value is due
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
    /// The text of a keyword that means nothing, when damage is passed over.
    QUAtom word = QUAtomNull;

    /// Whether an object ends here at the latest.
    bool endsObject() const {
        return kind == End || kind == Obj || kind == EndObj || kind == StreamStart || kind == Xref || kind == Trailer;
    }

    /// A whole number as 32 unsigned bits, as offsets need; larger ones saturate.
    std::optional<uint32_t> asUnsigned() const;
};

/// What to do about faults of syntax.
enum class Damage : uint8_t {
    Fails,
    PassedOver,       ///< As much is read as can be made out.
    InStringsAsWell,  ///< The same where a string has a parenthesis too many, and does not end where it should.
};

/// Takes no more from its source than the tokens that it returns.
class QabLexer {
public:
    explicit QabLexer(Stream& source, Damage damage = Damage::Fails) : source_(source), damage_(damage) {}

    bool passesOverDamage() const { return damage_ != Damage::Fails; }

    /// Whether a string has gone on beyond its object.
    bool hasRunOver() const { return hasRunOver_; }

    /// Whether the newest keyword was stream.
    bool isBeforeData() const { return isBeforeData_; }

    /// The next token; comments are skipped. Throws for a hexadecimal string with a bad digit, unless that is passed
    /// over.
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
    bool isBeforeNextEntry();
    void skipLine();
    bool skipIf(int byte);

    Stream& source_;
    Damage damage_;
    std::string text_;
    bool isHexText_ = false;
    bool hasRunOver_ = false, isBeforeData_ = false;
};

}  // namespace nimbrel
