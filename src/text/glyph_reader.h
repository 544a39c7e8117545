// From the codes of a font to the characters of a finder's alphabet.
#pragma once

#include <span>
#include <string>
#include <unordered_map>

#include "fonts/font_record.h"
#include "text/alphabet.h"

namespace nimbrel {

/// The text of one glyph, in the order in which it is shown.
class GlyphText {
public:
    struct Character {
        char16_t value;
        uint16_t type;
    };

    explicit GlyphText(CharClass charClass) : charClass(charClass) {}

    /// What does not fit is left out.
    void add(char16_t value, uint16_t type) {
        if (count_ < characters_.size()) characters_[count_++] = {value, type};
    }
    std::span<const Character> characters() const { return {characters_.data(), count_}; }

    CharClass charClass;
    /// The values take two bytes: they are UTF-16 units, or codes of a double-byte code page.
    bool wide = false;
    /// From this glyph on, the characters of its run are words by themselves.
    bool startsCJK = false;

private:
    uint8_t count_ = 0;
    std::array<Character, 10> characters_;
};

/// Reads the glyphs of one font, each only once.
class GlyphReader {
public:
    GlyphReader(const Alphabet& alphabet, QDFontRec& font);

    /// Whether the font is one of a language that is written without spaces.
    bool isCJKFont() const;

    /// The bytes at the start of a string, not empty, that make one character.
    int32_t lengthOfCode(ByteView bytes) const;

    /// `inCJK` tells whether the run is CJK text up to here. The result is never empty.
    const GlyphText& read(ByteView code, bool inCJK) {
        if (code.size() > 1) return lookUp(code, inCJK);
        const GlyphText*& known = oneByteCodes_[inCJK][code.front()];
        return known ? *known : *(known = &lookUp(code, inCJK));
    }

private:
    const GlyphText& lookUp(ByteView code, bool inCJK);

    // Simple fonts
    GlyphText readSimple(uint8_t code, bool inCJK) const;
    bool mapOverrulesName(uint8_t code) const;
    QUAtom tellingNameInProgram(uint8_t code) const;
    GlyphText readByName(uint8_t code, QUAtom name, bool inCJK) const;
    GlyphText readUnknownName(uint8_t code, QUAtom name) const;
    GlyphText readSymbol(uint8_t code, QUAtom name) const;
    GlyphText classifySimple(std::u16string text, bool inCJK) const;
    std::optional<uint8_t> outputCodeOf(char16_t unit) const;
    GlyphText inOutputCodes(uint8_t code, std::u16string_view text) const;

    // Composite fonts
    GlyphText readThroughCodePage(ByteView code, bool inCJK) const;
    GlyphText readComposite(ByteView code, bool inCJK) const;
    GlyphText classifyComposite(std::u16string text) const;

    GlyphText outputCode(uint8_t code, CharClass charClass) const;
    GlyphText units(std::u16string_view text, CharClass charClass) const;
    GlyphText spelledOut(QUAtom ligature) const;
    GlyphText rightToLeft(std::u16string text) const;

    const Alphabet& alphabet_;
    QDFontRec& font_;
    const bool hasUnicodeMap_;
    const uint32_t codePage_;

    std::unordered_map<uint64_t, GlyphText> known_;
    std::array<std::array<const GlyphText*, 256>, 2> oneByteCodes_{};
};

/// The glyph name of a code of a simple font; 0 when it has none.
QUAtom glyphNameOf(const QDFontRec& font, uint8_t code);

/// A character's code in code page 1252, which also stands for the Unicode hyphen.
std::optional<uint8_t> winAnsiCodeOf(char16_t unit);

/// The type of a character in a word of UTF-16 units.
uint16_t typeOfUnit(const Alphabet& alphabet, char16_t unit);

}  // namespace nimbrel
