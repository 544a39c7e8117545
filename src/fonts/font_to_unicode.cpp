// What a font's dictionary says about the text of its codes: ToUnicode data, its stand-ins, and the code page.
#include <algorithm>

#include "fonts/cmap/collections.h"
#include "fonts/font_names.h"
#include "fonts/font_text.h"
#include "fonts/glyph_names.h"
#include "objects/access.h"
#include "support/atoms.h"
#include "support/complete.h"
#include "support/files/waiting.h"
#include "support/text/code_pages.h"

namespace nimbrel {
namespace {

// An empty string means that the code has no text and gets no entry. Each entry covers a single
// code, in ascending order.
template <class TextOf>
std::vector<ToUnicodeEntry> oneByteEntries(TextOf textOf) {
    std::vector<ToUnicodeEntry> entries;
    for (uint32_t code = 0; code < 256; ++code)
        if (std::u16string text = textOf(uint8_t(code)); !text.empty())
            entries.push_back({code, code, std::move(text)});
    return entries;
}

// A 0 has to become an empty string, because a string that holds U+0000 is not empty and would
// make an entry.
std::u16string textOf(char16_t unit) { return unit ? std::u16string{unit} : std::u16string(); }

/// The codes of a subset of Wingdings mean what its glyphs mean in the whole font.
std::vector<ToUnicodeEntry> wingdingsEntries(const QDFontRec& font) {
    const std::string_view name = atomName(font.baseFont);
    // The name must carry a subset tag: plain "Wingdings" is left to the other rules, as is a font
    // that is not embedded or has a charSet.
    if (font.charSet || !font.embedded || !hasSubsetTag(name) || withoutSubsetTag(name) != "Wingdings") return {};
    const auto table = encodingTable(font.encoding, "Wingdings"_atom);
    return oneByteEntries([&](uint8_t code) { return textOf(table ? std::max<int16_t>((*table)[code], 0) : 0); });
}

std::vector<ToUnicodeEntry> differencesEntries(const QDFontRec& font) {
    if (font.subtype != atom::TrueType || font.differences.none()) return {};
    // Set by the callback below, and read only after all 256 codes have been through it. Codes
    // outside the differences do not count, since their WinAnsi values say nothing about whether
    // the names are understood.
    bool anyNameKnown = false;
    auto entries = oneByteEntries([&](uint8_t code) {
        if (!font.differences[code]) {
            const int16_t winAnsi = QDEncodingTranslateCode(font.encoding, atom::WinAnsiEncoding, code);
            return textOf(winAnsi > 0 ? winAnsiToUnicode(uint8_t(winAnsi)) : 0);
        }
        std::u16string text = textOfGlyphName(atomName(font.glyphNames[code]));
        anyNameKnown |= !text.empty();
        return text;
    });
    return anyNameKnown ? entries : std::vector<ToUnicodeEntry>();
}

ToUnicodeMap readToUnicode(const QDFontRec& font) {
    if (!isNull(font.toUnicodeObj)) return parseToUnicode(font.toUnicodeObj);
    std::vector<ToUnicodeEntry> entries = font.cid ? std::vector<ToUnicodeEntry>() : wingdingsEntries(font);
    ToUnicodeMap made;
    made.setEntries(entries.empty() ? differencesEntries(font) : std::move(entries));
    return made;
}

CodePage bestCodePageFor(const ToUnicodeMap& toUnicode) {
    constexpr size_t sampleSize = 3000;      // given
    constexpr uint32_t valuesPerEntry = 32;  // given
    // Each entry adds at most its first 32 values: a range of 256 codes gives 32 units, a single
    // code gives one. An empty sample is not ranked, and 0 then reports that there is no page.
    std::u16string sample;
    for (const ToUnicodeEntry& entry : toUnicode.entries.entries())
        for (uint32_t i = 0; i < valuesPerEntry && i <= entry.high - entry.low && sample.size() < sampleSize; ++i)
            sample += char16_t(entry.firstUnit() + i);
    const auto ranked = sample.empty() ? std::vector<CodePage>() : QURankCodePagesForText(sample, QUGetACP());
    return ranked.empty() ? 0 : ranked.front();
}

// Adds the code's distance from the start of the entry to the first unit, and passes a missing
// entry on as nullopt.
std::optional<char16_t> firstUnitOf(const ToUnicodeEntry* entry, uint32_t code) {
    return entry ? std::optional(char16_t(entry->firstUnit() + (code - entry->low))) : std::nullopt;
}

}  // namespace

std::shared_ptr<const ToUnicodeMap> toUnicodeOf(const QDFontRec* font) {
    return waitingUnlocked([&] {
        const std::lock_guard lock(font->lock);
        // A map given from outside replaces the font's own only as long as the font still has the
        // ToUnicode object that it was given for. Once the keys differ, the font's own data is
        // used again.
        if (font->givenToUnicode && ObjKey(font->givenInsteadOf) == ObjKey(font->toUnicodeObj))
            return font->givenToUnicode;
        return font->toUnicode.get([&] { return std::make_shared<const ToUnicodeMap>(readToUnicode(*font)); });
    });
}

bool hasUnicodeCMap(const QDFontRec* font) {
    return font->subtype == atom::Type0 && font->cmap && font->cmap->unicodeKeyed;
}

bool QDFontHasUnicodeMap(const QDFontRec* font) {
    const auto toUnicode = toUnicodeOf(font);
    return !toUnicode->entries.empty() || toUnicode->identity || hasUnicodeCMap(font);
}

bool QDFontUsesCJKCodePage(const QDFontRec* font) {
    return (font->encoding == atom::Identity_H || font->encoding == atom::Identity_V) && !QDFontHasUnicodeMap(font) &&
           codePage::isDoubleByte(QDFontGetCodePage(font).value_or(0));
}

std::optional<uint32_t> QDFontGetCodePage(const QDFontRec* font) {
    // toUnicodeOf takes this lock again on the same thread, so it has to be a recursive one.
    const std::lock_guard lock(font->lock);
    const auto toUnicode = toUnicodeOf(font);
    if (const auto page = standardCodePageOf(toUnicode->collection())) return page;
    if (font->codePage) return font->codePage;
    const uint32_t ranked = font->rankedCodePage.get([&] { return bestCodePageFor(*toUnicodeOf(font)); });
    // A rank of 0 means that no page was found, and callers must see that as nullopt rather than
    // as a page number.
    return ranked ? std::optional(ranked) : std::nullopt;
}

std::optional<char16_t> QDFontLookupToUnicode(const QDFontRec* font, uint32_t code) {
    return firstUnitOf(toUnicodeOf(font)->entries.find(code), code);
}

std::optional<char16_t> QDFontLookupToUnicodeBest(const QDFontRec* font, uint32_t code) {
    return firstUnitOf(toUnicodeOf(font)->findNearest(code), code);
}

}  // namespace nimbrel
