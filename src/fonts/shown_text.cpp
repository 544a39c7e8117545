// The text of shown strings: from a font's ToUnicode entries, and by its encoding where those are silent.
#include <charconv>

#include "fonts/cmap/cmap_registry.h"
#include "fonts/cmap/collections.h"
#include "fonts/font_text.h"
#include "fonts/glyph_names.h"
#include "objects/access.h"
#include "support/atoms.h"
#include "support/text/code_pages.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

// ---- Text without ToUnicode entries ----

/// Such as "G41" at code 0x41.
bool spellsOwnCodeInHex(std::string_view name, uint8_t code) {
    return name.size() == 3 && hexDigitValue(name[1]) == code / 16 && hexDigitValue(name[2]) == code % 16;
}

/// Some producers name their glyphs by code, such as "65" or "G65".
std::optional<uint8_t> codeSpelledIn(std::string_view name) {
    // Reads a decimal number from the first character, then from the second. In "G65" the first
    // attempt fails and leaves 0, so the second gives 65. A number outside 32 to 255, such as
    // "300", ends the search at once.
    for (size_t start = 0; start < 2 && start < name.size(); ++start) {
        uint32_t number = 0;
        std::from_chars(name.data() + start, name.data() + name.size(), number);
        if (number != 0) return number >= ' ' && number < 256 ? std::optional(uint8_t(number)) : std::nullopt;
    }
    return std::nullopt;
}

std::u16string plainTextOf(QUAtom glyph) {
    if (glyph == atom::fi) return u"fi";
    if (glyph == atom::fl) return u"fl";
    return glyph == atom::fraction ? u"/" : textOfGlyphName(atomName(glyph));
}

std::u16string textOfSimpleCodes(const QDFontRec& font, ByteView bytes) {
    const auto [source, target] = hostTranslation(font);
    const auto table = encodingTable(source, target);
    std::u16string text;
    for (const uint8_t code : bytes) {
        const int16_t hostCode = table ? (*table)[code] : 0;
        // Translated codes go first only when the target is WinAnsi, which winAnsiToUnicode reads.
        // For another target the glyph name is preferred, and the translated code is the fallback.
        // A host code of 0 or less counts as untranslated.
        if (hostCode > 0 && target == atom::WinAnsiEncoding) {
            text += winAnsiToUnicode(uint8_t(hostCode));
        } else if (const std::u16string named = plainTextOf(font.glyphNames[code]); !named.empty()) {
            text += named;
        } else if (hostCode > 0) {
            text += winAnsiToUnicode(uint8_t(hostCode));
        } else {
            const std::string_view name = atomName(font.glyphNames[code]);
            // "G41" at code 0x41 must stay an A: codeSpelledIn would read a decimal 41 and give a
            // closing parenthesis. Without a table the code itself is used, whatever the name.
            const bool nameMayTell = table && !spellsOwnCodeInHex(name, code);
            text += winAnsiToUnicode(nameMayTell ? codeSpelledIn(name).value_or(code) : code);
        }
    }
    return text;
}

// Each two bytes form one CID, high byte first; an odd byte at the end is ignored.
std::u16string textOfCIDs(QUAtom ordering, ByteView bytes) {
    const CIDToUnicode collection(ordering);
    std::u16string text;
    for (size_t i = 0; i + 1 < bytes.size(); i += 2) text += collection.textOf(bigEndianValue(bytes.subspan(i, 2)));
    return text;
}

std::u16string textThroughCodePage(const QDFontRec& font, CodePage page, ByteView bytes) {
    std::u16string text = fromCodePage(page, QDCMapRecodeString(font.ordering, font.encoding, bytes));
    // Japanese fonts traditionally show byte 0x5C as a yen sign, so the backslash that decoding
    // yields is replaced to match.
    if (page == codePage::Japanese) std::ranges::replace(text, u'\\', u'\u00A5');
    return text;
}

/// A collection has many more characters than its code page. The others come from the CID, or from the code itself.
std::u16string textOfCollectionCodes(const QDFontRec& font, CodePage page, ByteView bytes) {
    const QDCMapRec& cmap = *font.cmap;
    const QUAtom native = QDCMapGetDefaultForOrdering(font.encoding, font.ordering);
    std::u16string text;
    while (!bytes.empty()) {
        const CharCode code = cmap.nextCode(bytes);
        const uint16_t cid = cmap.cidOf(code);
        std::u16string shown;
        // The code page is asked only where the font already uses the ordering's default encoding
        // or the CID has a code in it.
        if (native == font.encoding || QDCMapCIDToCodeDefault(cid, native) != noCode)
            shown = textThroughCodePage(font, page, bytes.first(code.length));
        if (shown.empty() || std::ranges::any_of(shown, isCodePageStandIn))
            if (const std::u16string ofCID = QDCMapOrderingCIDToUnicode(font.ordering, cid); !ofCID.empty())
                shown = ofCID;
        if (shown.empty() && cmap.unicodeKeyed) shown = char16_t(code.value);
        text += shown;
        bytes = bytes.subspan(code.length);
    }
    return text;
}

std::u16string textWithoutEntries(const QDFontRec& font, const ToUnicodeMap& toUnicode, ByteView bytes) {
    if (!font.cid) return textOfSimpleCodes(font, bytes);
    if (QDFontUsesCJKCodePage(&font))
        return textOfCIDs(font.identityCID ? toUnicode.collection() : font.ordering, bytes);

    const auto page = QDFontGetCodePage(&font);
    // Without a code page only a font whose encoding is a stream goes on, and is read as Western;
    // the rest give no text.
    if (!page && !isStream(font.encodingObj)) return {};
    if (page && font.cmap && standardCodePageOf(font.ordering)) return textOfCollectionCodes(font, *page, bytes);
    return textThroughCodePage(font, page.value_or(codePage::Western), bytes);
}

// ---- Text from ToUnicode entries ----

/// Thai fonts keep the shifted forms of their marks in the private use area.
char16_t withoutThaiVariant(char16_t unit) {
    constexpr char16_t firstVariant = 0xF700, thaiBlock = 0x0E00;
    constexpr uint8_t characters[] = {0x10, 0x34, 0x35, 0x36, 0x37, 0x48, 0x49, 0x4A, 0x4B,
                                      0x4C, 0x48, 0x49, 0x4A, 0x4B, 0x4C, 0x0D, 0x31, 0x4D,
                                      0x47, 0x48, 0x49, 0x4A, 0x4B, 0x4C, 0x38, 0x39, 0x3A};
    // Below 0xF700 the unsigned difference wraps to a huge index, so one comparison rejects units
    // on both sides. U+F700 has index 0 and becomes U+0E10.
    const size_t index = size_t(unit) - firstVariant;
    return index < std::size(characters) ? thaiBlock + characters[index] : unit;
}

// A range admits codes of its own length or shorter, so a one-byte code can lie in a two-byte
// range. A map that declares no codespace admits every code.
bool inCodespace(const ToUnicodeMap& toUnicode, CharCode code) {
    const auto covers = [&](const auto& range) { return range.length >= code.length && range.contains(code.value); };
    return toUnicode.spaces.empty() || std::ranges::any_of(toUnicode.spaces, covers);
}

const ToUnicodeEntry* entryOfCode(const ToUnicodeMap& toUnicode, CharCode code) {
    if (const ToUnicodeEntry* own = code.length == 1 ? toUnicode.oneByteEntries.find(code.value) : nullptr) return own;
    // An entry that starts at 0x20 is final for codes 0x20 to 0x22; from 0x23 on, findNearest
    // decides.
    const ToUnicodeEntry* entry = toUnicode.entries.find(code.value);
    // Deep inside a range, an entry that starts nearer is taken for an exception to it.
    return entry && code.value - entry->low > 2 ? toUnicode.findNearest(code.value) : entry;
}

std::optional<std::u16string> textOfCode(const ToUnicodeMap& toUnicode, CharCode code) {
    const ToUnicodeEntry* entry = entryOfCode(toUnicode, code);
    if (!entry) return std::nullopt;
    std::u16string text = entry->text;
    // Only the last unit advances through a range: an entry from 0x20 with the text "A" gives "C"
    // at 0x22. Zeros are removed afterwards, because a range may start from a zero unit.
    if (!text.empty()) text.back() = char16_t(text.back() + (code.value - entry->low));
    std::erase(text, 0);
    std::ranges::transform(text, text.begin(), withoutThaiVariant);
    // An entry with nothing left still gives a space; only a code without an entry gives nullopt,
    // which sends textFromEntries to its fallbacks.
    return text.empty() ? u" " : text;
}

std::u16string textFromEntries(const QDFontRec& font, const ToUnicodeMap& toUnicode, ByteView bytes) {
    // Where the entries are all there is to go by, a codespace that contradicts them is the mistake.
    const bool entriesAlone = font.cid && !toUnicode.collection();
    std::u16string text;
    for (ByteView rest = bytes; !rest.empty();) {
        const CharCode code = !font.cmap               ? CharCode{rest.front(), 1}
                              : toUnicode.hasLongCodes ? font.cmap->nextCode(rest)
                                                       : font.cmap->nextShortCode(rest);
        // Without text from the entries, a simple font whose toUnicode.cmap is null decodes just
        // this code by its encoding. Otherwise a collection makes the whole string be read again
        // as CIDs, dropping the text gathered so far. With neither, the code adds nothing.
        if (const auto found =
                entriesAlone || inCodespace(toUnicode, code) ? textOfCode(toUnicode, code) : std::nullopt)
            text += *found;
        else if (toUnicode.cmap == QUAtomNull && !font.cid)
            text += textOfSimpleCodes(font, rest.first(code.length));
        else if (const QUAtom ordering = toUnicode.collection())
            return textOfCIDs(ordering, bytes);
        rest = rest.subspan(code.length);
    }
    return text;
}

}  // namespace

// Bytes that already are Unicode are taken as they stand, ahead of any entries. A single entry is
// enough to choose textFromEntries.
std::u16string shownText(const QDFontRec* font, ByteView bytes) {
    const auto toUnicode = toUnicodeOf(font);
    if (toUnicode->identity || (hasUnicodeCMap(font) && QDCMapInUnicodeRange(bytes)))
        return unitsFromBytes(asText(bytes));
    return toUnicode->entries.empty() ? textWithoutEntries(*font, *toUnicode, bytes)
                                      : textFromEntries(*font, *toUnicode, bytes);
}

}  // namespace nimbrel
