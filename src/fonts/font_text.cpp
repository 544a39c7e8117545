/*
 * Turns the bytes of a shown string into UTF-16 text or into bytes for the host, and text back
 * into a font's codes. The ToUnicode data, made on first use and kept in the font under its lock,
 * chooses the path. Identity data means that the bytes are UTF-16 already, entries are looked up
 * code by code, and without entries the encoding, glyph names, CIDs or code page must tell the
 * text. The functions after the namespace take raw buffers, turn them into views and run the same
 * helpers inside guarded().
 */
#include "fonts/font_text.h"

#include <charconv>

#include "fonts/cmap/cmap_registry.h"
#include "fonts/cmap/collections.h"
#include "fonts/font_widths.h"
#include "fonts/glyph_names.h"
#include "objects/access.h"
#include "support/atoms.h"
#include "support/text/code_pages.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

// ---- ToUnicode data ----

template <class ValueOf>
std::vector<ToUnicodeEntry> oneByteEntries(ValueOf valueOf) {
    std::vector<ToUnicodeEntry> entries;
    // The counter is wider than a code because a uint8_t would wrap from 255 to 0 and the loop
    // would not end. A value of 0 means no text, and its code gets no entry.
    for (uint32_t code = 0; code < 256; ++code)
        if (const char16_t value = valueOf(uint8_t(code))) entries.push_back({code, code, {value}});
    return entries;
}

/// The codes of a subset of Wingdings mean what its glyphs mean in the whole font.
std::vector<ToUnicodeEntry> wingdingsEntries(const QDFontRec& font) {
    // Six letters and a plus sign, as in "ABCDEF+Wingdings". Only the length is checked here, and
    // it must be, since substr throws when it starts beyond the end of the name.
    constexpr size_t subsetPrefix = 7;
    const std::string_view name = atomName(font.baseFont);
    if (font.charSet || !font.embedded || name.size() < subsetPrefix || name.substr(subsetPrefix) != "Wingdings")
        return {};
    const auto table = QDEncodingGetXlateTable(font.encoding, "Wingdings"_atom);
    return oneByteEntries([&](uint8_t code) { return char16_t(table ? std::max<int16_t>((*table)[code], 0) : 0); });
}

// Codes in the font's differences get their text from the glyph name, the others by way of
// WinAnsi. Codes that neither can tell get no entry.
std::vector<ToUnicodeEntry> differencesEntries(const QDFontRec& font) {
    if (font.subtype != atom::TrueType || font.differences.none()) return {};
    bool anyNameKnown = false;
    auto entries = oneByteEntries([&](uint8_t code) -> char16_t {
        if (!font.differences[code]) {
            const int16_t winAnsi = QDEncodingTranslateCode(font.encoding, atom::WinAnsiEncoding, code);
            return winAnsi > 0 ? winAnsiToUnicode(uint8_t(winAnsi)) : 0;
        }
        const char16_t value = QDGlyphNameToUnicode(atomName(font.glyphNames[code]));
        anyNameKnown |= value != 0;
        return value;
    });
    // The flag is set while oneByteEntries runs, so it can be read only afterwards. If no name in
    // the differences is known, the WinAnsi guesses are dropped too, and the font counts as one
    // without entries, for which textOfSimpleCodes can still use numbers in the glyph names.
    return anyNameKnown ? entries : std::vector<ToUnicodeEntry>();
}

// A ToUnicode object in the font settles the matter, even if no entries come out of it. Entries
// are made up only in its absence, with the Wingdings rule tried before the differences.
QDToUnicode readToUnicode(const QDFontRec& font) {
    if (!isNull(font.toUnicodeObj)) return parseToUnicode(font.toUnicodeObj);
    std::vector<ToUnicodeEntry> entries = font.cid ? std::vector<ToUnicodeEntry>() : wingdingsEntries(font);
    QDToUnicode made;
    made.setEntries(entries.empty() ? differencesEntries(font) : std::move(entries));
    return made;
}

// Ranks the code pages by a sample of the text that the entries can give. An entry for 0x20 to
// 0x7E adds 32 of its 95 values, so that one long range does not fill the sample of 3000 units.
// The result 0 means that there was nothing to rank or that no page came out.
CodePage bestCodePageFor(const QDToUnicode& toUnicode) {
    constexpr size_t sampleSize = 3000;
    constexpr uint32_t valuesPerEntry = 32;
    std::u16string sample;
    for (const ToUnicodeEntry& entry : toUnicode.entries.entries())
        for (uint32_t i = 0; i < valuesPerEntry && i <= entry.high - entry.low && sample.size() < sampleSize; ++i)
            sample += char16_t(entry.firstUnit() + i);
    const auto ranked = sample.empty() ? std::vector<CodePage>() : QURankCodePagesForText(sample, QUGetACP());
    return ranked.empty() ? 0 : ranked.front();
}

// The text counts up along with the code: if an entry starts at code 0x41 with U+0061, code 0x43
// gives U+0063.
std::optional<char16_t> firstUnitOf(const ToUnicodeEntry* entry, uint32_t code) {
    return entry ? std::optional(char16_t(entry->firstUnit() + (code - entry->low))) : std::nullopt;
}

bool hasUnicodeCMap(const QDFontRec& font) {
    return font.subtype == atom::Type0 && font.cmap && font.cmap->unicodeKeyed;
}

// ---- Text without ToUnicode entries ----

struct Translation {
    QUAtom source, target;
};

/// The encodings between which a simple font's codes are translated for the host; a source of 0 translates nothing.
Translation hostTranslation(const QDFontRec& font) {
    // Without an encoding object, only a font flagged as nonsymbolic is taken to use
    // StandardEncoding. For the others the codes are left alone.
    if (isNull(font.encodingObj))
        return {font.metrics.flags & QDFontNonsymbolic ? atom::StandardEncoding : 0, atom::WinAnsiEncoding};
    // These two fonts keep their own encoding as the target, so a translated code is not a WinAnsi
    // code. That is why textOfSimpleCodes looks at the target before it trusts the host code.
    const bool ownEncoding =
        (font.metrics.flags & QDFontSymbolic) && (font.baseFont == atom::Symbol || font.baseFont == atom::ZapfDingbats);
    return {font.encoding, ownEncoding ? font.baseFont : atom::WinAnsiEncoding};
}

std::shared_ptr<const QDXlateTable> hostTable(const QDFontRec& font) {
    const auto [source, target] = hostTranslation(font);
    return QDEncodingGetXlateTable(source, target);
}

// Each byte is replaced by exactly one byte, so the length stays the same. Where there is no
// table, or its value is 0 or negative, the byte is kept.
std::string translated(const QDXlateTable* table, ByteView bytes) {
    std::string result(asText(bytes));
    for (char& byte : result)
        if (table && (*table)[uint8_t(byte)] > 0) byte = char((*table)[uint8_t(byte)]);
    return result;
}

/// Such as "G41" at code 0x41.
bool spellsOwnCodeInHex(std::string_view name, uint8_t code) {
    // The first character may be anything. For "G41" the digits 4 and 1 are compared with 0x41 /
    // 16 and 0x41 % 16.
    return name.size() == 3 && hexDigitValue(name[1]) == code / 16 && hexDigitValue(name[2]) == code % 16;
}

/// Some producers name their glyphs by code, such as "65" or "G65".
std::optional<uint8_t> codeSpelledIn(std::string_view name) {
    // The number is read as decimal, first from the start of the name and then from its second
    // character. With "G65" the first try finds no digit and leaves 0, and the second gives 65.
    for (size_t start = 0; start < 2 && start < name.size(); ++start) {
        uint32_t number = 0;
        std::from_chars(name.data() + start, name.data() + name.size(), number);
        // The first number other than 0 decides. "G300" is no byte and "G12" lies below the space,
        // so both give nothing.
        if (number != 0) return number >= ' ' && number < 256 ? std::optional(uint8_t(number)) : std::nullopt;
    }
    return std::nullopt;
}

// Ligatures are spelled out as two letters, so one code can give more than one unit. An empty
// result means that the name is unknown.
std::u16string textOfGlyphName(QUAtom glyph) {
    if (glyph == atom::fi) return u"fi";
    if (glyph == atom::fl) return u"fl";
    if (glyph == atom::fraction) return u"/";
    const char16_t value = QDGlyphNameToUnicode(atomName(glyph));
    return value ? std::u16string{value} : u"";
}

std::u16string textOfSimpleCodes(const QDFontRec& font, ByteView bytes) {
    const auto [source, target] = hostTranslation(font);
    const auto table = QDEncodingGetXlateTable(source, target);
    std::u16string text;
    for (const uint8_t code : bytes) {
        const int16_t hostCode = table ? (*table)[code] : 0;
        // A WinAnsi host code comes before the glyph name. With another target the name goes
        // first, and the host code is used only if the name is unknown.
        if (hostCode > 0 && target == atom::WinAnsiEncoding) {
            text += winAnsiToUnicode(uint8_t(hostCode));
        } else if (const std::u16string named = textOfGlyphName(font.glyphNames[code]); !named.empty()) {
            text += named;
        } else if (hostCode > 0) {
            text += winAnsiToUnicode(uint8_t(hostCode));
        } else {
            // The last resort is a number in the glyph name, or else the code itself, read as
            // WinAnsi. "G65" at code 1 gives "A". "G41" at code 0x41 must not be read as decimal
            // 41, which would give a closing parenthesis, so the hexadecimal spelling is ruled out
            // first.
            const std::string_view name = atomName(font.glyphNames[code]);
            const bool nameMayTell = table && !spellsOwnCodeInHex(name, code);
            text += winAnsiToUnicode(nameMayTell ? codeSpelledIn(name).value_or(code) : code);
        }
    }
    return text;
}

std::u16string textOfCIDs(QUAtom ordering, ByteView bytes) {
    const CIDToUnicode collection(ordering);
    std::u16string text;
    // CIDs are two bytes each, high byte first, and an odd byte at the end is ignored. Writing the
    // test as i + 1 < size also keeps it right for an empty string, where size - 1 would wrap.
    for (size_t i = 0; i + 1 < bytes.size(); i += 2) text += collection.textOf(bigEndianValue(bytes.subspan(i, 2)));
    return text;
}

std::u16string textThroughCodePage(const QDFontRec& font, CodePage page, ByteView bytes) {
    std::u16string text = fromCodePage(page, QDCMapRecodeString(font.ordering, font.encoding, bytes));
    // In Japanese encodings the byte 0x5C is shown as a yen sign, while the code page decodes it
    // as a backslash.
    if (page == codePage::Japanese) std::ranges::replace(text, u'\\', u'\u00A5');
    return text;
}

/// A collection has many more characters than its code page. The others come from the CID, or from the code itself.
std::u16string textOfCollectionCodes(const QDFontRec& font, CodePage page, ByteView bytes) {
    // The caller has to make sure that the font has a CMap.
    const QDCMapRec& cmap = *font.cmap;
    const QUAtom native = QDCMapGetDefaultForOrdering(font.encoding, font.ordering);
    std::u16string text;
    while (!bytes.empty()) {
        const CharCode code = cmap.nextCode(bytes);
        const uint16_t cid = cmap.cidOf(code);
        // The code page can express a character if the font already uses the native CMap of its
        // collection, or if that CMap has a code for the CID. A character that none of the three
        // ways can tell adds nothing to the text.
        if (native == font.encoding || QDCMapCIDToCodeDefault(cid, native) != noCode)
            text += textThroughCodePage(font, page, bytes.first(code.length));
        else if (const std::u16string ofCID = QDCMapOrderingCIDToUnicode(font.ordering, cid); !ofCID.empty())
            text += ofCID;
        else if (cmap.unicodeKeyed)
            text += char16_t(code.value);
        // The loop ends only because each code takes at least one byte, and the length must not
        // exceed what is left.
        bytes = bytes.subspan(code.length);
    }
    return text;
}

std::u16string textWithoutEntries(const QDFontRec& font, const QDToUnicode& toUnicode, ByteView bytes) {
    if (!font.cid) return textOfSimpleCodes(font, bytes);
    // Here the codes are CIDs themselves, so no CMap is needed, only the collection that gives
    // them meaning.
    if (QDFontUsesCJKCodePage(&font))
        return textOfCIDs(font.identityCID ? toUnicode.collection() : font.ordering, bytes);

    const auto page = QDFontGetCodePage(&font);
    // With neither a code page nor an encoding stream there is nothing to go by, and the text is
    // empty. A stream without a known page is read as Western further down.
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
    // The subtraction is unsigned, so units below U+F700 wrap to huge indexes and one comparison
    // checks both ends. U+F70A has index 10, finds 0x48 and becomes U+0E48.
    const size_t index = size_t(unit) - firstVariant;
    return index < std::size(characters) ? thaiBlock + characters[index] : unit;
}

bool inCodespace(const QDToUnicode& toUnicode, CharCode code) {
    // A range may be longer than the code but not shorter: a one-byte code 0x41 can lie in a
    // two-byte range, while a two-byte code never lies in a one-byte range. Without any ranges all
    // codes are allowed.
    const auto covers = [&](const auto& range) { return range.length >= code.length && range.contains(code.value); };
    return toUnicode.spaces.empty() || std::ranges::any_of(toUnicode.spaces, covers);
}

// One-byte codes look among the one-byte entries first, because a longer code may have the same
// value. In the general entries, a range that starts at 0x20 answers directly for 0x20 to 0x22,
// and from 0x23 on the nearest entry is asked.
const ToUnicodeEntry* entryOfCode(const QDToUnicode& toUnicode, CharCode code) {
    if (const ToUnicodeEntry* own = code.length == 1 ? toUnicode.oneByteEntries.find(code.value) : nullptr) return own;
    const ToUnicodeEntry* entry = toUnicode.entries.find(code.value);
    // Deep inside a range, an entry that starts nearer is taken for an exception to it.
    return entry && code.value - entry->low > 2 ? toUnicode.findNearest(code.value) : entry;
}

std::optional<std::u16string> textOfCode(const QDToUnicode& toUnicode, CharCode code) {
    const ToUnicodeEntry* entry = entryOfCode(toUnicode, code);
    if (!entry) return std::nullopt;
    std::u16string text = entry->text;
    // Only the last unit counts up: for a range from 0x10 with the text "ab", code 0x12 gives
    // "ad". Zeros are erased afterwards, since a range may start at U+0000 and its later codes
    // still have text.
    if (!text.empty()) text.back() = char16_t(text.back() + (code.value - entry->low));
    std::erase(text, 0);
    std::ranges::transform(text, text.begin(), withoutThaiVariant);
    // An entry without usable text gives a space. That differs from nullopt, which sends the
    // caller on to its other sources.
    return text.empty() ? u" " : text;
}

std::u16string textFromEntries(const QDFontRec& font, const QDToUnicode& toUnicode, ByteView bytes) {
    // Where the entries are all there is to go by, a codespace that contradicts them is the mistake.
    const bool entriesAlone = font.cid && !toUnicode.collection();
    std::u16string text;
    for (ByteView rest = bytes; !rest.empty();) {
        const CharCode code = !font.cmap               ? CharCode{rest.front(), 1}
                              : toUnicode.hasLongCodes ? font.cmap->nextCode(rest)
                                                       : font.cmap->nextShortCode(rest);
        // A code without text from the entries goes through the simple encoding if the font is not
        // a CID font and the data names no CMap. Otherwise a known collection rereads the whole
        // string as CIDs and discards what was gathered so far. Failing that, the code is skipped.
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

std::string hostText(const QDFontRec& font, ByteView bytes) {
    const auto toUnicode = QDFontGetToUnicode(&font);
    // With ToUnicode data the way leads through UTF-16 into the system's code page. The two
    // returns below recode the bytes without going through text.
    if (toUnicode->identity || !toUnicode->entries.empty()) return toCodePage(QUGetACP(), shownText(&font, bytes));
    if (font.subtype == atom::Type0) return QDCMapRecodeString(font.ordering, font.encoding, bytes);
    return translated(hostTable(font).get(), bytes);
}

// ---- From text to codes ----

std::optional<uint32_t> codeOfUnit(const QDToUnicode& toUnicode, char16_t unit) {
    // The first entry whose run holds the unit wins. If codes 0x03 to 0x20 start at U+0020, then
    // U+0025 gives 0x03 + 5 = 0x08. The test against the first unit comes first because the
    // subtraction would otherwise go negative.
    for (const ToUnicodeEntry& entry : toUnicode.entries.entries())
        if (unit >= entry.firstUnit() && uint32_t(unit - entry.firstUnit()) <= entry.high - entry.low)
            return entry.low + (unit - entry.firstUnit());
    // A font may map only the no-break space, whose code then serves for the plain one.
    if (unit != ' ') return std::nullopt;
    const auto entries = toUnicode.entries.entries();
    const auto noBreakSpace = std::ranges::find(entries, u'\u00A0', &ToUnicodeEntry::firstUnit);
    return noBreakSpace == entries.end() ? std::nullopt : std::optional(noBreakSpace->low);
}

size_t replaceUnitsByCodes(const QDFontRec& font, std::span<char16_t> units) {
    const auto toUnicode = QDFontGetToUnicode(&font);
    if (toUnicode->identity || hasUnicodeCMap(font)) return units.size();
    if (!toUnicode->entries.empty()) {
        // Units that have no code are dropped and the rest move up. The write position never
        // passes the unit being read, so nothing is overwritten before its turn.
        size_t count = 0;
        for (const char16_t unit : units)
            if (const auto code = codeOfUnit(*toUnicode, unit)) units[count++] = char16_t(*code);
        return count;
    }
    const bool western = !font.cid && QDFontGetCodePage(&font) == codePage::Western;
    if (const auto table = western ? QDEncodingGetXlateTable(atom::WinAnsiEncoding, font.encoding) : nullptr) {
        for (char16_t& unit : units) {
            // Here the count stays the same: a character outside the Western page is looked up as
            // a question mark, and one that the font's encoding lacks becomes a space.
            const int16_t code = (*table)[uint8_t(encodeCharacter(codePage::Western, unit).value_or('?'))];
            unit = code > 0 ? char16_t(code) : u' ';
        }
    }
    return units.size();
}

// ---- Buffers of the host ----

ByteView hostBytes(const uint8_t* bytes, int32_t length) {
    // A negative length must be caught here, as it would turn into a huge size in the view.
    return bytes && length > 0 ? ByteView(bytes, length) : ByteView();
}

/// Copies the whole units that fit, or only counts when there is no room at all.
int32_t deliver(std::string_view bytes, size_t unitSize, uint8_t* out, int32_t outSize) {
    if (!out || outSize == 0) return int32_t(bytes.size());
    // The room is rounded down to whole units: 5 bytes for units of 2 take 4. A negative size
    // copies nothing and returns 0. No terminator is written.
    const size_t count = std::min(bytes.size(), size_t(std::max(outSize, 0)) / unitSize * unitSize);
    std::copy_n(bytes.begin(), count, out);
    return int32_t(count);
}

}  // namespace

std::shared_ptr<const QDToUnicode> QDFontGetToUnicode(const QDFontRec* font) {
    // QDFontGetCodePage calls this while it holds the same lock, so the lock must allow the same
    // thread in again. The shared pointer keeps the data alive after the lock is released.
    const std::lock_guard lock(font->lock);
    if (!font->toUnicode) font->toUnicode = std::make_shared<QDToUnicode>(readToUnicode(*font));
    return font->toUnicode;
}

bool QDFontHasUnicodeMap(const QDFontRec* font) {
    const auto toUnicode = QDFontGetToUnicode(font);
    return !toUnicode->entries.empty() || toUnicode->identity || hasUnicodeCMap(*font);
}

bool QDFontUsesCJKCodePage(const QDFontRec* font) {
    return (font->encoding == atom::Identity_H || font->encoding == atom::Identity_V) && !QDFontHasUnicodeMap(font) &&
           codePage::isDoubleByte(QDFontGetCodePage(font).value_or(0));
}

// The collection of the ToUnicode data goes before the page set in the font, and ranking is the
// last resort. A ranked 0 is stored as well, so that a search without result is not repeated.
std::optional<uint32_t> QDFontGetCodePage(const QDFontRec* font) {
    const std::lock_guard lock(font->lock);
    const auto toUnicode = QDFontGetToUnicode(font);
    if (const auto page = standardCodePageOf(toUnicode->collection())) return page;
    if (font->codePage) return font->codePage;
    if (!font->rankedCodePage) font->rankedCodePage = bestCodePageFor(*toUnicode);
    return *font->rankedCodePage ? font->rankedCodePage : std::nullopt;
}

std::optional<char16_t> QDFontLookupToUnicode(const QDFontRec* font, uint32_t code) {
    return firstUnitOf(QDFontGetToUnicode(font)->entries.find(code), code);
}

std::optional<char16_t> QDFontLookupToUnicodeBest(const QDFontRec* font, uint32_t code) {
    return firstUnitOf(QDFontGetToUnicode(font)->findNearest(code), code);
}

std::u16string shownText(const QDFontRec* font, ByteView bytes) {
    const auto toUnicode = QDFontGetToUnicode(font);
    // Identity data is taken at its word, while a CMap keyed by Unicode also needs bytes that pass
    // the range check. If they fail it, the text is found like that of other fonts.
    if (toUnicode->identity || (hasUnicodeCMap(*font) && QDCMapInUnicodeRange(bytes)))
        return unitsFromBytes(asText(bytes));
    return toUnicode->entries.empty() ? textWithoutEntries(*font, *toUnicode, bytes)
                                      : textFromEntries(*font, *toUnicode, bytes);
}

}  // namespace nimbrel

using namespace nimbrel;

const int16_t* QDFontAcquireXlateTable(QDFont font) {
    return guarded([&] {
        const auto [source, target] = hostTranslation(*font);
        return QDEncodingAcquireXlateTable(source, target);
    });
}

void QDFontXlateTableRelease(const int16_t* table) { QDEncodingReleaseXlateTable(table); }

QUBool QDFontXlateString(QDFont font, const uint8_t* in, uint8_t* out, int32_t length) {
    return guarded([&]() -> QUBool {
        const auto table = hostTable(*font);
        // The translation is finished in a string of its own before the copy, so both buffers may
        // be the same. Without a table the bytes are still copied, and only the result tells.
        deliver(translated(table.get(), hostBytes(in, length)), 1, out, length);
        return table != nullptr;
    });
}

void QDFontXlateWidths(QDFont font, const int16_t* in, int16_t* out) {
    guarded([&] {
        const auto table = font->encoding == atom::WinAnsiEncoding ? nullptr : hostTable(*font);
        // Both buffers hold 256 widths. Each width moves to the place of its host code: if 0xB7
        // translates to 0x95, in[0xB7] ends up at 0x95. Places that no code reaches stay 0, and of
        // two codes with the same target the later one wins.
        std::array<int16_t, 256> widths{};
        for (int16_t code = 0; code < 256; ++code) {
            if (!table)
                widths[code] = in[code];
            else if ((*table)[code] > 0)
                widths[(*table)[code]] = in[code];
        }
        std::ranges::copy(widths, out);
    });
}

int32_t QDFontXlateToHost(QDFont font, const uint8_t* in, int32_t length, uint8_t* out, int32_t outSize) {
    return guarded([&] { return deliver(hostText(*font, hostBytes(in, length)), 1, out, outSize); });
}

int32_t QDFontXlateToUCS(QDFont font, const uint8_t* in, int32_t length, uint8_t* out, int32_t outSize) {
    // Sizes and the result count bytes, not units.
    return guarded([&] { return deliver(unitsToBytes(shownText(font, hostBytes(in, length))), 2, out, outSize); });
}

QUBool QDFontCanXlateToUCS(QDFont font) {
    return guarded([&]() -> QUBool {
        return QDFontHasUnicodeMap(font) || font->isCMapEncoding || QDFontGetCodePage(font) || font->charSet == 1 ||
               (!font->encoding && !font->embedded);
    });
}

int32_t QDFontGetCodeFromUCode(QDFont font, char16_t* units, int32_t count) {
    // This test has to precede the conversion to size_t. The units are replaced in place, and
    // those beyond the returned count mean nothing.
    if (!units || count <= 0) return 0;
    return guarded([&] { return int32_t(replaceUnitsByCodes(*font, {units, size_t(count)})); });
}

uint32_t QDFontGetANSICodepage(QDFont font) {
    // Western stands in when no page is known, so callers cannot tell the two cases apart.
    return guarded([&] { return QDFontGetCodePage(font).value_or(codePage::Western); });
}
