/*
 * Sorts the 256 output codes into classes that make or break words, and finds the code for a glyph
 * name or a character. The constructor starts from the tables of WinAnsiEncoding and lays a host's
 * own tables over them; the lookups only read. An alphabet of UTF-16 units keeps the
 * WinAnsiEncoding tables and differs by a flag and one more ligature. In the table of names 0
 * marks a code that has none, so the lookups refuse 0 as a key.
 */
#include "text/alphabet.h"

#include <algorithm>

#include "fonts/encodings.h"
#include "fonts/glyph_names.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

constexpr std::array<uint16_t, 256> winAnsiTypes() {
    constexpr uint16_t sign = QDCharSeparator | QDCharPunctuation, accented = QDCharLetter | QDCharAccent;
    std::array<uint16_t, 256> types{};
    const auto setRange = [&](int first, int last, uint16_t type) {
        std::fill(types.begin() + first, types.begin() + last + 1, type);
    };
    const auto set = [&](std::string_view codes, uint16_t type) {
        // Where char is signed, \xA0 would index before the array without the cast.
        for (const char code : codes) types[uint8_t(code)] = type;
    };

    // Later calls replace what earlier ones wrote, bits and all, so the wide ranges must come
    // first: 0xD7 becomes an accented letter with its range and turns back into a sign at the end.
    setRange(0, 0x1F, QDCharControl);
    setRange(0x20, 0xBF, sign);
    setRange(0xC0, 0xFF, accented);
    setRange('0', '9', QDCharDigit);
    setRange('A', 'Z', QDCharLetter | QDCharUpperCase);
    setRange('a', 'z', QDCharLetter);
    set("\t \xA0", QDCharSeparator);
    set("!:;?", sign | QDCharEndsClause);
    set(",", sign | QDCharEndsClause | QDCharComma);
    set(".", sign | QDCharEndsClause | QDCharFullStop);
    set("-\xAD", sign | QDCharHyphen);
    set("'\x92", QDCharPunctuation);                             // apostrophes
    set("^~\x88\x98", sign | QDCharAccent);                      // circumflexes and tildes
    set("`\xA8\xAF\xB4\xB8", QDCharPunctuation | QDCharAccent);  // the other spacing accents
    set("\x8A\x9A\x9F", accented);                               // Scaron, scaron, Ydieresis
    set("\x8C\x9C", QDCharLigature);                             // OE, oe
    set("\xB5\xDE\xDF\xFE", QDCharLetter);                       // mu, Thorn, germandbls, thorn
    set("\xD7\xF7", sign);                                       // multiply, divide
    return types;
}

constexpr const char* usualLigatures[] = {"oe", "OE", "fi", "fl", "ffi", "ffl", "ch",
                                          "cl", "ct", "ll", "ss", "fs",  "st",  ""};

/// A list that seems to have no end counts as empty.
std::vector<QUAtom> atomsOf(const char* const* names) {
    // The null or empty name that ends a list must come within this many entries: 255 names and an
    // end are taken, 256 names give an empty list even if an end follows.
    constexpr size_t mostNames = 256;  // given
    std::vector<QUAtom> atoms;
    for (; atoms.size() < mostNames; ++names) {
        if (!*names || !**names) return atoms;
        atoms.push_back(atomOf(*names));
    }
    return {};
}

}  // namespace

Alphabet::Alphabet(const uint16_t* types, const char* const* glyphNames, const char* const* ligatures)
    : types_(winAnsiTypes()),
      glyphNames_(encodingNames(atom::WinAnsiEncoding, QDFontNonsymbolic)),
      ligatures_(atomsOf(ligatures ? ligatures : usualLigatures)) {
    if (types) std::copy_n(types, types_.size(), types_.begin());
    for (size_t code = 0; glyphNames && code < glyphNames_.size(); ++code) {
        // A null entry clears the code; it does not keep the WinAnsiEncoding name.
        const std::string_view name = glyphNames[code] ? glyphNames[code] : "";
        glyphNames_[code] = name.empty() ? 0 : atomOf(name);
        characters_[code] = QDGlyphNameToUnicode(name);
    }
}

Alphabet Alphabet::unicode() {
    Alphabet alphabet(nullptr, nullptr, nullptr);
    alphabet.unicode_ = true;
    alphabet.ligatures_.push_back("ff"_atom);
    return alphabet;
}

CharClass Alphabet::classOf(uint8_t code) const {
    // The order decides where types overlap: a comma is also punctuation and a separator, and
    // would come out as Separator if its own bit were not asked first.
    const uint16_t type = types_[code];
    if (type & QDCharDigit) return CharClass::Digit;
    if (type & (QDCharLetter | QDCharUpperCase)) return CharClass::Letter;
    // Only the bare separator type makes a space. Control codes and ligatures such as 0x8C fall to
    // Letter.
    if (!(type & QDCharPunctuation)) return type == QDCharSeparator ? CharClass::Space : CharClass::Letter;
    if (type & QDCharComma) return CharClass::Comma;
    if (type & QDCharFullStop) return CharClass::FullStop;
    return type & QDCharSeparator ? CharClass::Separator : CharClass::Joiner;
}

std::optional<uint8_t> Alphabet::codeOf(QUAtom glyphName) const {
    // Some producers name a glyph by its character, such as "1" or "+".
    if (const std::string_view name = atomName(glyphName); name.size() == 1 && uint8_t(name[0]) < 0x80)
        glyphName = QDEncodingGetGlyphName(atom::WinAnsiEncoding, uint8_t(name[0]));

    // The search starts at code 1, so code 0 is never found.
    const auto found = std::find(glyphNames_.begin() + 1, glyphNames_.end(), glyphName);
    if (glyphName == 0 || found == glyphNames_.end()) return std::nullopt;
    // WinAnsiEncoding also has a bullet for each of its unused codes.
    return glyphName == atom::bullet ? winAnsiBullet : uint8_t(found - glyphNames_.begin());
}

std::optional<uint8_t> Alphabet::codeOfCharacter(char16_t character) const {
    const auto found = std::ranges::find(characters_, character);
    return character == 0 || found == characters_.end() ? std::nullopt
                                                        : std::optional(uint8_t(found - characters_.begin()));
}

bool Alphabet::isLigature(QUAtom glyphName) const { return std::ranges::count(ligatures_, glyphName) > 0; }

}  // namespace nimbrel
