/*
 * Turns glyph names into Unicode values, and relates WinAnsi bytes to characters. A name that
 * spells out its value in hex is read directly; any other is searched for in one long sorted text.
 * textOfGlyphName cuts a compound name into parts and sends each through that same lookup.
 */
#include "fonts/glyph_names.h"

#include <optional>

#include "support/bytes.h"

namespace nimbrel {
namespace {

/// Entries "name=XXXX;" in one text, which needs neither relocations nor set-up.
constexpr char glyphListText[] =
#include "fonts/tables/glyph_list.inc"
    ;
// Leaves out the terminating zero, so the text ends with the last ';'.
constexpr std::string_view glyphList(glyphListText, sizeof glyphListText - 1);

constexpr std::u16string_view winAnsi80To9F =
    u"\u20AC\x81\u201A\u0192\u201E\u2026\u2020\u2021\u02C6\u2030\u0160\u2039\u0152\x8D\u017D\x8F"
    u"\x90\u2018\u2019\u201C\u201D\u2022\u2013\u2014\u02DC\u2122\u0161\u203A\u0153\x9D\u017E\u0178";

// Reads just the first four digits and ignores what follows them.
std::optional<char16_t> leadingHexValue(std::string_view text) {
    constexpr size_t digits = 4;
    if (text.size() < digits) return std::nullopt;
    char16_t value = 0;
    for (const char digit : text.substr(0, digits)) {
        if (hexDigitValue(digit) < 0) return std::nullopt;
        value = char16_t(value << 4 | hexDigitValue(digit));
    }
    return value;
}

std::optional<char16_t> valueSpelledIn(std::string_view name) {
    if (name.size() == 7 && name.starts_with("uni")) return leadingHexValue(name.substr(3));
    // Ordinary names may start with these letters too. "Udieresis" fails at the 'i', which is no
    // hex digit, and falls through to the list.
    if ((name.size() == 5 && name.starts_with('u')) || name.starts_with('U')) return leadingHexValue(name.substr(1));
    return std::nullopt;
}

/// A binary search that halves the text, and takes the entry around its middle.
char16_t listedValue(std::string_view name) {
    // The entries must be sorted by name, byte by byte, and each must end in ';'.
    for (std::string_view rest = glyphList; !rest.empty();) {
        const size_t end = rest.find(';', rest.size() / 2);
        // For the first entry rfind finds nothing, and npos + 1 wraps to 0. In "A=0041;B=0042;"
        // the middle is 7, so the entry is "B"; a search for "A" goes on in "A=0041;".
        const size_t start = rest.rfind(';', end - 1) + 1;
        const size_t equals = rest.find('=', start);
        const int order = name.compare(rest.substr(start, equals - start));
        if (order == 0) return *leadingHexValue(rest.substr(equals + 1));
        rest = order < 0 ? rest.substr(0, start) : rest.substr(end + 1);
    }
    return 0;
}

}  // namespace

char16_t QDGlyphNameToUnicode(std::string_view name) {
    const auto spelled = valueSpelledIn(name);
    return spelled ? *spelled : listedValue(name);
}

std::u16string textOfGlyphName(std::string_view name) {
    std::u16string text;
    for (name = name.substr(0, name.find('.')); !name.empty();) {
        const std::string_view part = name.substr(0, name.find('_'));
        text += QDGlyphNameToUnicode(part);
        if (text.back() == 0) return {};
        // The last part has no '_' behind it, so the step is limited to what is left.
        name.remove_prefix(std::min(part.size() + 1, name.size()));
    }
    return text;
}

char16_t winAnsiToUnicode(uint8_t code) { return code >= 0x80 && code < 0xA0 ? winAnsi80To9F[code - 0x80] : code; }

bool QDUnicodeIsWinAnsi(char16_t value) {
    constexpr char16_t hyphen = 0x2010;
    // This comes before the table search, so the unassigned bytes, which the table holds as
    // themselves, don't count as WinAnsi.
    if (value <= 0xFF) return value < 0x7F || value >= 0xA0;
    return value == hyphen || winAnsi80To9F.find(value) != std::u16string_view::npos;
}

}  // namespace nimbrel
