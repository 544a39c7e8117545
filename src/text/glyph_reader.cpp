/*
 * Turns the bytes of one glyph into typed characters and a word class. A route is chosen by the
 * kind of font, and it asks glyph names, the Unicode map, the font program or a code page for the
 * text. The constructor settles the map and the code page once, and lookUp keeps each result by
 * code, length and state of the run, so the readers below it are const and run once for each key.
 * The routes end in small builders that store UTF-16 units or codes of the output encoding,
 * depending on the alphabet.
 */
#include "text/glyph_reader.h"

#include <charconv>

#include "fonts/cmap/collections.h"
#include "fonts/font_engine.h"
#include "fonts/font_text.h"
#include "fonts/font_widths.h"
#include "fonts/glyph_names.h"
#include "platform/code_page_conversion.h"
#include "support/ascii.h"
#include "support/atoms.h"
#include "text/scripts.h"

namespace nimbrel {
namespace {

using enum CharClass;

/// Stands for a character that a simple font does not tell.
constexpr char16_t unknownCharacter = u'.';
/// Codes of composite fonts without a character go to the last plane of private use.
constexpr char32_t unmappedCodeBase = 0x100000;

/// Such as "G32" or "a32".
bool spellsSpaceCode(std::string_view name) {
    // The first character is skipped, whatever it is. A name without digits after it leaves the
    // number at 0, which is no space.
    int number = 0;
    if (name.size() > 1) std::from_chars(name.data() + 1, name.data() + name.size(), number);
    return number == ' ';
}

/// Whether the code of a composite font selects a character of one of the standard collections.
bool isInCollection(const QDFontRec& font, ByteView code) {
    if (!font.cmap || !standardCodePageOf(font.ordering)) return false;
    return !QDCMapOrderingCIDToUnicode(font.ordering, font.cmap->cidOf(font.cmap->nextCode(code))).empty();
}

/// A word of one character, which has no type.
GlyphText alone(std::u16string_view text) {
    GlyphText glyph(Alone);
    // The values may be native codes instead of UTF-16, and are marked wide whatever the alphabet
    // is.
    glyph.wide = true;
    for (const char16_t unit : text) glyph.add(unit, QDCharControl);
    return glyph;
}

/// In a run of East Asian text, kana and the like stand alone as ideographs do. Its Latin words stay whole.
bool standsAlone(char16_t unit, bool inCJK) { return isCJK(unit) || (inCJK && isEastAsian(unit)); }

/// Glyph names such as "a71" tell a character only in the fonts of dingbats; elsewhere they number the codes.
std::u16string textOfGlyph(const QDFontRec& font, QUAtom glyph) {
    const bool isDingbat = font.subtype != atom::Type3 && contains(atomName(font.baseFont), "Dingbats");
    const char16_t dingbat = isDingbat ? dingbatOf(glyph) : 0;
    return dingbat ? std::u16string{dingbat} : textOfGlyphName(atomName(glyph));
}

std::u16string withSplitLigature(std::u16string text) {
    constexpr const char16_t* letters[] = {u"ff", u"fi", u"fl", u"ffi", u"ffl"};  // From U+FB00 on.
    // U+FB03 has index 3 and gives "ffi". A text of several units passes unchanged.
    return text.size() == 1 && isWithin(text[0], 0xFB00, 0xFB04) ? letters[text[0] - 0xFB00] : text;
}

// The unit is passed beside the glyph because the glyph may hold a native code, which isCJK cannot
// judge.
GlyphText withCJKMark(GlyphText glyph, char16_t unit) {
    glyph.startsCJK = isCJK(unit);
    return glyph;
}

}  // namespace

QUAtom glyphNameOf(const QDFontRec& font, uint8_t code) {
    return font.cid || font.glyphNames[code] == atom::notdef ? 0 : font.glyphNames[code];
}

std::optional<uint8_t> winAnsiCodeOf(char16_t unit) {
    constexpr char16_t hyphen = 0x2010;
    // Settles the codes that equal their Unicode value. U+0080 fails here, since code page 1252
    // has the euro at 0x80; U+20AC itself goes on to the last line.
    if (unit < 0x100 && winAnsiToUnicode(uint8_t(unit)) == unit) return uint8_t(unit);
    if (unit == hyphen) return '-';
    return QDUnicodeIsWinAnsi(unit) ? encodeCharacter(codePage::Western, unit) : std::nullopt;
}

uint16_t typeOfUnit(const Alphabet& alphabet, char16_t unit) {
    const std::optional<uint8_t> code = winAnsiCodeOf(unit);
    // A unit outside the code page becomes QDCharControl, which holdsLetters in lines.cpp counts
    // as a letter unless it is an Arabic numeral.
    return code ? alphabet.typeOf(*code) : uint16_t(QDCharControl);
}

// Both references must outlive the reader. Results are cached, so a later change to the font's
// names or map would not show in codes already read. A composite font that tells no code page
// takes the system's ANSI one, so its text can depend on the machine.
GlyphReader::GlyphReader(const Alphabet& alphabet, QDFontRec& font)
    : alphabet_(alphabet),
      font_(font),
      hasUnicodeMap_(QDFontHasUnicodeMap(&font)),
      codePage_(font.cid ? QDFontGetCodePage(&font).value_or(QUGetACP()) : codePage::Western) {}

// Korean is double-byte too, but puts spaces between its words.
bool GlyphReader::isCJKFont() const { return codePage::isDoubleByte(codePage_) && codePage_ != codePage::Korean; }

int32_t GlyphReader::lengthOfCode(ByteView bytes) const {
    constexpr size_t pairLength = 4;
    const CharCode code = nextFontCode(&font_, bytes);
    // The UTF-16 CMaps take a surrogate pair for two codes.
    const bool startsPair = font_.cmap && font_.cmap->unicodeKeyed && isHighSurrogate(char16_t(code.value));
    // A string may end inside a code, so the length is cut to what is left: a high surrogate with
    // three bytes remaining gives 3.
    return int32_t(std::min<size_t>(startsPair ? pairLength : code.length, bytes.size()));
}

const GlyphText& GlyphReader::lookUp(ByteView code, bool inCJK) {
    // The length is part of the key because 0x41 and 0x0041 are different codes of the same value:
    // outside CJK text their keys are 0x4102 and 0x4104.
    const uint64_t key = uint64_t(bigEndianValue(code)) << 8 | code.size() << 1 | inCJK;
    if (const auto found = known_.find(key); found != known_.end()) return found->second;

    const bool isIdentity = font_.encoding == atom::Identity_H || font_.encoding == atom::Identity_V;
    const GlyphText glyph = !font_.cid                     ? readSimple(code.front(), inCJK)
                            : isIdentity || hasUnicodeMap_ ? readComposite(code, inCJK)
                                                           : readThroughCodePage(code, inCJK);
    // References into an unordered_map survive a rehash. read keeps pointers to these entries in
    // oneByteCodes_, so no entry may be erased.
    return known_.emplace(key, glyph).first->second;
}

// ---- The forms of a result ----

GlyphText GlyphReader::outputCode(uint8_t code, CharClass charClass) const {
    GlyphText glyph(charClass);
    glyph.wide = alphabet_.isUnicode();
    // For a Unicode alphabet the code is taken as one of code page 1252; otherwise it is stored as
    // it stands.
    glyph.add(glyph.wide ? winAnsiToUnicode(code) : code, alphabet_.typeOf(code));
    return glyph;
}

GlyphText GlyphReader::units(std::u16string_view text, CharClass charClass) const {
    GlyphText glyph(charClass);
    glyph.wide = true;
    for (const char16_t unit : text) glyph.add(unit, typeOfUnit(alphabet_, unit));
    return glyph;
}

GlyphText GlyphReader::spelledOut(QUAtom ligature) const {
    GlyphText glyph(Ligature);
    glyph.wide = alphabet_.isUnicode();
    // The name itself is the spelling: "ffi" adds f, f and i.
    for (const char letter : atomName(ligature)) glyph.add(uint8_t(letter), QDCharLetter);
    return glyph;
}

/// A word of such glyphs is read backwards, so the letters of a ligature are kept backwards too.
GlyphText GlyphReader::rightToLeft(std::u16string text) const {
    // A single unit of another direction, such as a Latin letter, leaves the order as it is.
    if (std::ranges::all_of(text, isRightToLeft)) std::ranges::reverse(text);
    return units(text, RightToLeft);
}

// ---- Simple fonts ----

GlyphText GlyphReader::readSimple(uint8_t code, bool inCJK) const {
    const QUAtom name = glyphNameOf(font_, code);
    // The order of these tests matters. Without a Unicode map the name decides. With one, the name
    // still wins for a ligature, unless the map contradicts it. The font program is asked about
    // codes without a name, and shownText answers for what remains.
    if (name && font_.encoding == atom::Symbol) return readSymbol(code, name);
    if (name && !hasUnicodeMap_) return readByName(code, name, inCJK);
    if (alphabet_.isLigature(name) && !mapOverrulesName(code)) return spelledOut(name);
    if (const QUAtom ownName = name ? 0 : tellingNameInProgram(code)) return readByName(code, ownName, inCJK);

    std::u16string text = shownText(&font_, {&code, 1});
    if (!alphabet_.isUnicode()) return inOutputCodes(code, withSplitLigature(std::move(text)));
    return text.empty() ? outputCode(code, code == ' ' ? Space : Letter) : classifySimple(std::move(text), inCJK);
}

/// The output code of a character, by the name of its glyph.
std::optional<uint8_t> GlyphReader::outputCodeOf(char16_t unit) const {
    // The way leads through the glyph name because the alphabet may hold a character at another
    // code than 1252 does.
    const std::optional<uint8_t> winAnsi = isTypographicSpace(unit) ? uint8_t(' ') : winAnsiCodeOf(unit);
    return winAnsi ? alphabet_.codeOf(QDEncodingGetGlyphName(atom::WinAnsiEncoding, *winAnsi))
                   : alphabet_.codeOfCharacter(unit);
}

/// A text that the output encoding cannot spell leaves the code as it is in the font.
GlyphText GlyphReader::inOutputCodes(uint8_t code, std::u16string_view text) const {
    Bytes outputs;
    for (const char16_t unit : text)
        if (const std::optional<uint8_t> output = outputCodeOf(unit)) outputs.push_back(*output);
    // It is all or nothing: two units with one output make 1 < 2, and the font's own code replaces
    // the whole text.
    if (text.empty() || outputs.size() < text.size())
        return outputCode(code, text == u" " || (text.empty() && code == ' ') ? Space : Letter);

    GlyphText glyph(alphabet_.classOf(outputs.front()));
    for (const uint8_t output : outputs) glyph.add(output, alphabet_.typeOf(output));
    return glyph;
}

/// A subset numbers its glyphs as it likes, so the name that a base encoding has at the code may be an accident.
bool GlyphReader::mapOverrulesName(uint8_t code) const {
    const std::optional<char16_t> mapped = QDFontLookupToUnicode(&font_, code);
    const std::string_view name = atomName(font_.glyphNames[code]);
    // A name set by the font's differences stands. So does "fi" when the map gives 'f', which is
    // its first letter and no contradiction.
    return mapped && !font_.differences[code] && mapped != QDGlyphNameToUnicode(name) && mapped != name.front();
}

/// TeX leaves the encoding of its fonts to their programs. A program is opened only when nothing else explains a code.
QUAtom GlyphReader::tellingNameInProgram(uint8_t code) const {
    if (QDFontLookupToUnicode(&font_, code)) return 0;
    const QUAtom name = glyphNameInProgram(&font_, code);
    // A name that yields no text counts as none, so that readSimple goes on to shownText.
    return name && !textOfGlyph(font_, name).empty() ? name : 0;
}

GlyphText GlyphReader::readByName(uint8_t code, QUAtom name, bool inCJK) const {
    // The alphabet's code replaces the font's: a subset may have "A" at code 1, and the output is
    // the alphabet's code for "A".
    if (const std::optional<uint8_t> output = alphabet_.codeOf(name))
        return alphabet_.typeOf(*output) & QDCharLigature ? spelledOut(name)
                                                          : outputCode(*output, alphabet_.classOf(*output));
    if (alphabet_.isLigature(name)) return spelledOut(name);
    if (!alphabet_.isUnicode()) return outputCode(code, code == ' ' && font_.subtype == atom::Type3 ? Space : Letter);
    const std::u16string text = textOfGlyph(font_, name);
    return text.empty() ? readUnknownName(code, name) : classifySimple(text, inCJK);
}

GlyphText GlyphReader::readUnknownName(uint8_t code, QUAtom name) const {
    const std::u16string text = shownText(&font_, {&code, 1});
    const char16_t unit = text.empty() ? 0 : text.front();
    // A letter or digit is believed in spite of the unknown name, and can join a word. Other units
    // stand alone.
    if (const std::optional<uint8_t> output = winAnsiCodeOf(unit);
        output && alphabet_.typeOf(*output) & (QDCharLetter | QDCharUpperCase | QDCharDigit))
        return units({&unit, 1}, alphabet_.classOf(*output));
    const bool mayBeSpace = (code == ' ' && font_.subtype == atom::Type3) || spellsSpaceCode(atomName(name));
    // A space would part a word, so it needs support from the name or from code 32 of a Type 3
    // font. With "G32" it stays; with "G7" in another kind of font it becomes '.'.
    return alone(std::u16string{unit == 0 || (unit == u' ' && !mayBeSpace) ? unknownCharacter : unit});
}

GlyphText GlyphReader::readSymbol(uint8_t code, QUAtom name) const {
    constexpr uint8_t euroCode = 160;
    if (!alphabet_.isUnicode()) return outputCode(code, Symbol);
    if (hasUnicodeMap_)
        if (const std::u16string text = shownText(&font_, {&code, 1}); !text.empty()) return units(text, Symbol);
    // Code 160 gives the euro whatever its name is, once the map has told nothing.
    const char16_t value = code == euroCode ? u'\u20AC' : QDGlyphNameToUnicode(atomName(name));
    return value ? units({&value, 1}, Symbol) : outputCode(code, Symbol);
}

GlyphText GlyphReader::classifySimple(std::u16string text, bool inCJK) const {
    // The text must not be empty, since its first unit is read next. NUL is replaced before that,
    // or it would count as a Space like other control codes.
    std::ranges::replace(text, u'\0', unknownCharacter);
    const char16_t first = text.front();
    if (isTypographicSpace(first)) return units(text, Space);
    if (const std::optional<uint8_t> code = winAnsiCodeOf(first))
        return units(text, *code < ' ' ? Space : alphabet_.classOf(*code));
    if (standsAlone(first, inCJK)) return withCJKMark(alone(text), first);
    return isRightToLeft(first) ? rightToLeft(std::move(text)) : units(text, Letter);
}

// ---- Composite fonts ----

GlyphText GlyphReader::readThroughCodePage(ByteView code, bool inCJK) const {
    if (code.size() > 2) return readComposite(code, inCJK);  // No code page has such codes.
    // Up to 0xFF this is a one-byte code of the code page, above that a two-byte one. From noCode
    // on there is none.
    const uint32_t native = QDCMapCodeToUnicodeForWords(font_.ordering, font_.encoding, bigEndianValue(code)).code;
    if (native >= noCode && alphabet_.isUnicode() && isInCollection(font_, code)) return readComposite(code, inCJK);
    if (native == 0 || native >= noCode) return outputCode(' ', Space);

    const bool isByte = native <= 0xFF;
    const std::optional<char16_t> decoded = decodeCharacter(codePage_, uint16_t(native));
    // A failed decoding is put to the same test as '?'. The collection can help only when the
    // output is Unicode.
    if (isCodePageStandIn(decoded.value_or(u'?')) && alphabet_.isUnicode() && isInCollection(font_, code))
        return readComposite(code, inCJK);
    // Without a decoding, a two-byte code falls back to its lead byte: 0x8140 gives 0x81.
    char16_t unit = decoded.value_or(isByte ? native : native >> 8);
    // The unit now differs from its byte 0x5C, so the next test fails and the yen sign becomes a
    // word by itself.
    if (unit == u'\\' && codePage_ == codePage::Japanese) unit = u'\u00A5';
    // Plain ASCII ends here. Byte 0xB1 is the half-width kana U+FF71 in the Japanese code page, so
    // it goes on and stands alone.
    if (isByte && unit == native) return outputCode(uint8_t(native), alphabet_.classOf(uint8_t(native)));

    // The text may be native from here on, so the tests below use the Unicode unit.
    const std::u16string text{alphabet_.isUnicode() ? unit : char16_t(native)};
    if (isByte || standsAlone(unit, inCJK)) return withCJKMark(alone(text), unit);
    return alphabet_.isUnicode() ? classifyComposite(text) : units(text, Letter);
}

GlyphText GlyphReader::readComposite(ByteView code, bool inCJK) const {
    std::u16string text = shownText(&font_, code);
    const bool unmapped = text.empty();
    // Taking two bytes at most keeps the sum in range: 0x0041 gives U+100041, and 0xFFFF gives
    // U+10FFFF, the last code point.
    if (unmapped) appendUtf16(text, unmappedCodeBase + bigEndianValue(code.first(std::min<size_t>(code.size(), 2))));
    if (isTypographicSpace(text.front())) text = u" ";

    const char16_t first = text.front();
    // Past this line are unmapped codes, NUL and characters that stand alone.
    if (!unmapped && first != 0 && !standsAlone(first, inCJK)) return classifyComposite(std::move(text));
    if (!alphabet_.isUnicode()) {
        // A character without a double-byte code is written as a space.
        const uint16_t native = encodeCharacter(codePage_, first).value_or(0);
        text = {native > 0xFF ? char16_t(native) : u' '};
    }
    // The mark comes from the Unicode unit, since the text may have become native above.
    return withCJKMark(alone(first == 0 ? u" " : text), first);
}

GlyphText GlyphReader::classifyComposite(std::u16string text) const {
    text = withSplitLigature(std::move(text));
    const char16_t first = text.front();
    if (isRightToLeft(first)) return rightToLeft(text.size() == 1 ? withoutPresentationForm(first) : text);

    // Units below 0x100 are taken as codes directly, so 0x85 is classed as code 0x85 without a
    // search.
    const std::optional<uint8_t> code = first < 0x100 ? uint8_t(first) : winAnsiCodeOf(first);
    if (!code) return units(text, Letter);
    if (alphabet_.isUnicode()) return units(text, alphabet_.classOf(*code));
    // This glyph stays narrow: each unit becomes one byte, and the first unit sets the class for
    // all.
    GlyphText glyph(alphabet_.classOf(*code));
    for (const char16_t unit : text) {
        const uint8_t output = winAnsiCodeOf(unit).value_or(uint8_t(unit));
        glyph.add(output, alphabet_.typeOf(output));
    }
    return glyph;
}

}  // namespace nimbrel
