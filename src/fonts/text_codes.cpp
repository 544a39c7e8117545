// From text back to the codes of a font.
#include "fonts/font_text.h"
#include "support/atoms.h"
#include "support/text/code_pages.h"

namespace nimbrel {
namespace {

// An entry maps a range of codes to consecutive characters. With codes 3 to 97 and a first unit of
// ' ', the letter 'A' lies 33 further on and gets code 36. A space without an entry of its own
// falls back to the code of the no-break space.
std::optional<uint32_t> codeOfUnit(const ToUnicodeMap& toUnicode, char16_t unit) {
    const auto entries = toUnicode.entries.entries();
    // A longer text that starts with the unit, such as that of a ligature, is the second choice.
    for (const bool ofOneUnit : {true, false})
        for (const ToUnicodeEntry& entry : entries)
            if ((entry.text.size() == 1) == ofOneUnit && unit >= entry.firstUnit() &&
                uint32_t(unit - entry.firstUnit()) <= entry.high - entry.low)
                return entry.low + (unit - entry.firstUnit());
    if (unit != ' ') return std::nullopt;
    const auto noBreakSpace = std::ranges::find(entries, u'\u00A0', &ToUnicodeEntry::firstUnit);
    return noBreakSpace == entries.end() ? std::nullopt : std::optional(noBreakSpace->low);
}

size_t replaceUnitsByCodes(const QDFontRec& font, std::span<char16_t> units) {
    const auto toUnicode = toUnicodeOf(&font);
    // The units already serve as codes here and stay unchanged.
    if (toUnicode->identity || hasUnicodeCMap(&font)) return units.size();
    if (!toUnicode->entries.empty()) {
        size_t count = 0;
        for (const char16_t unit : units)
            if (const auto code = codeOfUnit(*toUnicode, unit)) units[count++] = char16_t(*code);
        return count;
    }
    const bool western = !font.cid && QDFontGetCodePage(&font) == codePage::Western;
    if (const auto table = western ? encodingTable(atom::WinAnsiEncoding, font.encoding) : nullptr) {
        for (char16_t& unit : units) {
            // A character outside the Western code page is looked up as '?', and one that the
            // font's encoding lacks becomes a space.
            const int16_t code = (*table)[uint8_t(encodeCharacter(codePage::Western, unit).value_or('?'))];
            unit = code > 0 ? char16_t(code) : u' ';
        }
    }
    return units.size();
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

// Rewrites the caller's units in place; only as many as the returned count are meaningful
// afterwards.
int32_t QDFontGetCodeFromUCode(QDFont font, char16_t* units, int32_t count) {
    if (!units || count <= 0) return 0;
    return guarded([&] { return int32_t(replaceUnitsByCodes(*font, {units, size_t(count)})); });
}
