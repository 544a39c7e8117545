// The characters that a finder spells its words with, and how each of them breaks words.
#pragma once

#include <nimbrel/words.h>

#include <array>
#include <optional>
#include <vector>

namespace nimbrel {

enum class CharClass : uint8_t {
    Letter,  ///< And whatever has no other class.
    Digit,
    Separator,  ///< Punctuation that ends a word.
    Comma,
    FullStop,
    Space,
    Ligature,  ///< A glyph that is spelled out.
    Alone,     ///< A word by itself: an ideograph, or a code without a known character.
    Joiner,    ///< Punctuation inside a word: the apostrophe.
    Symbol,    ///< Of a font with the Symbol encoding.
    RightToLeft,
};
inline constexpr size_t charClassCount = size_t(CharClass::RightToLeft) + 1;

class Alphabet {
public:
    /// Of 256 output codes. A null table stands for that of WinAnsiEncoding.
    Alphabet(const uint16_t* types, const char* const* glyphNames, const char* const* ligatures);
    /// Of UTF-16 units. Those of code page 1252 have the types of their codes there.
    static Alphabet unicode();

    bool isUnicode() const { return unicode_; }
    uint16_t typeOf(uint8_t code) const { return types_[code]; }
    CharClass classOf(uint8_t code) const;
    /// The first output code of a glyph.
    std::optional<uint8_t> codeOf(QUAtom glyphName) const;
    /// Of a character that code page 1252 lacks.
    std::optional<uint8_t> codeOfCharacter(char16_t character) const;
    bool isLigature(QUAtom glyphName) const;

private:
    bool unicode_ = false;
    std::array<uint16_t, 256> types_;
    std::array<QUAtom, 256> glyphNames_;
    /// Those of a host's glyph names; none without such names.
    std::array<char16_t, 256> characters_{};
    std::vector<QUAtom> ligatures_;
};

}  // namespace nimbrel
