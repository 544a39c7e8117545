/*
 * Joins a letter and a separate accent into one character by building the glyph name of the pair,
 * such as "eacute" from "e" and "acute", and looking that name up.
 */
#include "text/accents.h"

#include <algorithm>
#include <string>

#include "fonts/glyph_names.h"
#include "support/ascii.h"

namespace nimbrel {
namespace {

struct Accent {
    char16_t unit;
    std::string_view name;
};

constexpr Accent accents[] = {
    {u'`', "grave"},        {u'\u00A8', "dieresis"},     {u'\u00AF', "macron"}, {u'\u00B4', "acute"},
    {u'\u00B8', "cedilla"}, {u'\u02C6', "circumflex"},   {u'\u02C7', "caron"},  {u'\u02C9', "macron"},
    {u'\u02D8', "breve"},   {u'\u02D9', "dotaccent"},    {u'\u02DA', "ring"},   {u'\u02DB', "ogonek"},
    {u'\u02DC', "tilde"},   {u'\u02DD', "hungarumlaut"},
};

}  // namespace

bool isSpacingAccent(char16_t unit) {
    // The range test spares ordinary text the search: below U+00A8 the table has the grave accent
    // alone.
    return (unit == u'`' || unit >= u'\u00A8') && std::ranges::find(accents, unit, &Accent::unit) != std::end(accents);
}

char16_t withAccent(char16_t letter, char16_t accent) {
    constexpr char16_t dotlessI = 0x0131, dotlessJ = 0x0237;
    // Glyph names are built on the dotted letter: U+0131 with U+00B4 becomes "iacute".
    if (letter == dotlessI) letter = u'i';
    if (letter == dotlessJ) letter = u'j';
    const auto* found = std::ranges::find(accents, accent, &Accent::unit);
    if (found == std::end(accents) || letter >= 0x80 || !isAsciiLetter(letter)) return 0;
    return QDGlyphNameToUnicode(char(letter) + std::string(found->name));
}

}  // namespace nimbrel
