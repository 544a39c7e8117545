// The exported functions that read the names of a font file.
#include <cstddef>
#include <optional>

#include "fonts/system/languages.h"
#include "fonts/system/loaded_font.h"
#include "fonts/system/style_names.h"
#include "support/ascii.h"
#include "support/files/path_text.h"
#include "support/memory.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

// The values are the name IDs of the OpenType name table.
enum NameId : uint32_t { Family = 1, Style = 2, Full = 4, PostScript = 6 };

// Encoding IDs of the Windows platform. Names under both are stored in 16-bit units, while its
// other encodings are treated as code pages.
constexpr uint16_t symbolEncoding = 0, unicodeEncoding = 1;
constexpr uint32_t mostRecords = 256;

// A null table and one with more than mostRecords records both give an empty span, so searches
// over it find nothing and need no check of their own.
std::span<const YttNameRecord> recordsOf(const YttNameTable* name) {
    return {name ? name->records : nullptr, name && name->count <= mostRecords ? name->count : size_t(0)};
}

// Gives the index of the first match, which callers may use on name->records directly, or the
// negative YttFailure.
template <class Predicate>
int32_t findRecord(const YttNameTable* name, Predicate matches) {
    const auto records = recordsOf(name);
    const auto found = std::ranges::find_if(records, matches);
    return found == records.end() ? YttFailure : int32_t(found - records.begin());
}

/// The encoding of the Windows platform that belongs to a language.
uint16_t encodingOfLanguage(uint32_t language) {
    // A language without a Chinese, Japanese or Korean code page has no page here, so the loop
    // does not run and the Unicode encoding is the answer.
    const auto page = cjkCodePageOf(language);
    for (uint16_t encoding = 0; page && encoding < 6; ++encoding)
        if (codePageOfEncodingId(encoding) == page) return encoding;
    return unicodeEncoding;
}

// One name in two forms: bytes in a code page for hosts that take char text, and UTF-16.
struct NameText {
    std::string bytes;
    std::u16string units;
};

// The language has to be that of the record, since it selects the code page in which the bytes are
// read. An index out of range, YttFailure included, gives empty text.
NameText textOf(const YttNameTable& name, int32_t record, uint32_t language) {
    constexpr size_t mostTextBytes = 510;
    const auto records = recordsOf(&name);
    if (record < 0 || size_t(record) >= records.size()) return {};
    const auto& [platform, encoding, recordLanguage, id, length, offset] = records[record];
    const std::string_view stored = asText({name.strings + offset, std::min<size_t>(length, mostTextBytes)});
    const std::u16string units = unitsFromBytes(stored);
    // These names are already UTF-16; only the byte form needs converting, to the code page of the
    // system.
    if (encoding == symbolEncoding || encoding == unicodeEncoding) return {toCodePage(QUGetACP(), units), units};

    // In a code page, each unit holds one byte, or the name is plain bytes.
    const bool byteInUnit = std::ranges::all_of(units, [](char16_t unit) { return unit <= 0xFF; });
    // Units 0041 0042 give the bytes 41 42. One unit above FF, such as 82A0, shows that the stored
    // bytes are the text themselves, and they are taken up to the first zero.
    std::string bytes(stored.substr(0, stored.find('\0')));
    if (byteInUnit) bytes.assign(units.begin(), units.end());
    return {bytes, fromCodePage(ytt_LangToNameCodePage(language), bytes)};
}

std::optional<NameText> findText(const YttNameTable& name, uint32_t encoding, uint32_t language, NameId id) {
    // The search may settle for a record in another language, and the text must then be decoded by
    // that language, not by the one asked for.
    uint32_t found = language;
    const int32_t record = ytt_FindNameRecord(&name, windowsPlatform, encoding, language, id, &found);
    return record < 0 ? std::nullopt : std::optional(textOf(name, record, found));
}

std::string withoutAnyRegular(const std::string& text, bool alsoHyphenForm) {
    constexpr std::string_view suffix = "-Regular";
    // With alsoHyphenForm, "Foo-Regular" becomes "Foo". A name that is nothing but the suffix is
    // not cut here, as no name would remain.
    const bool cut = alsoHyphenForm && text.size() > suffix.size() && text.ends_with(suffix);
    return cut ? text.substr(0, text.size() - suffix.size()) : withoutRegular(text);
}

/// The name of a file without its folder and its extension.
std::string stemOf(std::string_view path) {
    const std::string_view name = pathText::nameOf(path);
    // Only the last extension goes: "a.b.ttf" gives "a.b". Without a dot, rfind gives npos and the
    // whole name stays.
    return std::string(name.substr(0, name.rfind('.')));
}

// The names that a face goes by in one language; a member is empty when the records do not supply
// it.
struct StyleNames {
    std::optional<std::string> comma, space, family;
};

// Family "Foo" with style "Bold" gives "Foo,Bold" and "Foo Bold", and with style "Regular" just
// "Foo" for both. These joined names last only if there is no full name, which replaces them both.
// The family name is given only if the style has a record too.
StyleNames styleNamesOf(const YttNameTable& name, uint32_t encoding, uint32_t language) {
    const auto family = findText(name, encoding, language, Family), style = findText(name, encoding, language, Style);
    auto full = findText(name, encoding, language, Full);
    StyleNames names;
    if (family && style) {
        const std::string lower = lowerAscii(style->bytes);
        const bool plain = lower == "regular" || lower == "roman" || lower == "normal";
        names.family = family->bytes;
        names.comma = family->bytes + (plain ? "" : "," + style->bytes);
        names.space = family->bytes + (plain ? "" : " " + style->bytes);
        // Unlike the test above, this one depends on case: a style stored as "regular" leaves the
        // full name uncut.
        if (full && (style->bytes == "Regular" || style->bytes == "Normal")) full->bytes = withoutRegular(full->bytes);
    }
    if (full) names.comma = names.space = full->bytes;
    return names;
}

// All about one face

/// A name that may have had to be made up.
struct FoundName {
    // Holds a substitute as long as found is false, which tells later sources that they may still
    // replace it.
    std::string text;
    bool found = false;

    void use(std::string better) {
        text = std::move(better);
        found = true;
    }
};

// What is reported about a face. The language is that of the local name, or YttSymbolFont for a
// symbol font.
struct FaceInfo {
    int32_t language;
    FoundName pdf, style, postScript;
    std::string family;
    NameText local;
};

uint32_t styleFlagsOf(const YttLoadedFont& font) {
    constexpr uint16_t bold = 700, semibold = 600, italicSelected = 0x0001;
    constexpr size_t italicAngle = 1;
    uint32_t flags = 0;
    // The weights must match exactly: a weight of 800 sets neither flag.
    if (font.os2 && font.os2->usWeightClass == bold) flags |= YttStyleBold;
    if (font.os2 && font.os2->usWeightClass == semibold) flags |= YttStyleSemibold;
    // Either sign of a slant is enough. The angle is the second 32-bit word of the post table, and
    // as it is only compared with zero, its byte order does not matter.
    if ((font.os2 && font.os2->fsSelection & italicSelected) ||
        (font.post && static_cast<const uint32_t*>(font.post)[italicAngle] != 0))
        flags |= YttStyleItalic;
    return flags;
}

/// nullopt when no record holds it.
std::optional<std::string> postScriptNameOf(const YttNameTable& name, uint32_t encoding) {
    auto text = findText(name, encoding, language::English, PostScript);
    uint32_t otherEncoding, otherLanguage;
    // Without an English record, the name is taken in whatever encoding and language the table has
    // it.
    if (!text && ytt_FindNameRecordEncoding(&name, &otherEncoding, &otherLanguage, PostScript))
        text = findText(name, otherEncoding, otherLanguage, PostScript);
    if (!text) return std::nullopt;
    // A PostScript name may not contain spaces.
    std::ranges::replace(text->bytes, ' ', '-');
    return text->bytes;
}

// Each name starts as the file name and is replaced by the first source that has a better one: the
// English records, then the PostScript name, then the local name. The order of the blocks is this
// precedence. The font must have a name table, which the caller checks.
FaceInfo readFaceInfo(const YttLoadedFont& font, const std::string& fileName) {
    constexpr uint16_t regularSelected = 0x0040;
    const YttNameTable& name = *font.name;
    // A full name under the symbol encoding marks a symbol font, and the English names are then
    // read under that encoding too.
    const auto symbolName = findText(name, symbolEncoding, language::English, Full);
    const uint16_t encoding = symbolName ? symbolEncoding : unicodeEncoding;

    FaceInfo info{.language = language::English};
    const StyleNames english = styleNamesOf(name, encoding, language::English);
    info.family = english.family.value_or("");
    info.pdf = {fileName};
    info.style = {fileName};
    info.postScript = {fileName};
    if (english.comma && !english.comma->empty()) info.pdf.use(*english.comma);
    if (english.space && !english.space->empty()) info.style.use(*english.space);
    if (const auto postScript = postScriptNameOf(name, encoding); postScript && !postScript->empty()) {
        info.postScript.use(*postScript);
        const bool regular = font.os2 && font.os2->fsSelection & regularSelected;
        // Only names that the English records left open are taken from the PostScript name. The
        // hyphenated suffix is cut only if the OS/2 table marks the face as regular, so
        // "Foo-Regular" then gives "Foo".
        for (FoundName* other : {&info.pdf, &info.style})
            if (!other->found) other->use(withoutAnyRegular(*postScript, regular));
    }
    if (symbolName) {
        info.language = YttSymbolFont;
        info.local = *symbolName;
        return info;
    }

    const int32_t cjk = ytt_FindCJKNameLanguage(&name);
    // Without a Chinese, Japanese or Korean name, the English full name serves as the local one,
    // or empty text if there is none.
    if (cjk == YttFailure) {
        info.local = findText(name, encoding, language::English, Full).value_or(NameText());
        return info;
    }
    info.language = cjk;
    // The composed name is a fallback: a full name in that language replaces it below and also
    // brings the UTF-16 form, which stays empty otherwise.
    info.local.bytes = styleNamesOf(name, unicodeEncoding, uint32_t(cjk)).comma.value_or("");
    const int32_t full = ytt_FindNameRecordForLang(&name, windowsPlatform, uint32_t(cjk), Full);
    if (full >= 0) info.local = textOf(name, full, uint32_t(cjk));
    // This comes last because it needs the finished local name. A PostScript name found earlier
    // has settled all three, so they stay as they are.
    for (FoundName* other : {&info.pdf, &info.style, &info.postScript})
        if (!other->found) other->use(info.local.bytes);
    return info;
}

// Header, records and strings share one block, so the host has a single pointer to release. The
// copy's strings pointer leads into that same block.
YttNameTableCopy* copyNameTable(const YttNameTable& name) {
    constexpr size_t recordsOffset = offsetof(YttNameTableCopy, records), stringsOffset = 28;
    const auto records = recordsOf(&name);
    // The table does not state how long its strings are, so the furthest end of a record decides:
    // records at 0 with length 10 and at 8 with length 6 need 14 bytes.
    size_t stringsSize = 0;
    for (const YttNameRecord& record : records)
        stringsSize = std::max<size_t>(stringsSize, record.offset + record.length);

    const size_t stringsStart = stringsOffset + sizeof(YttNameRecordCopy) * records.size();
    auto* block = allocateForHost<uint8_t>(stringsStart + stringsSize);
    auto* copy = reinterpret_cast<YttNameTableCopy*>(block);
    *copy = {.strings = block + stringsStart, .format = name.format, .count = name.count};
    auto* out = reinterpret_cast<YttNameRecordCopy*>(block + recordsOffset);
    for (const auto& [platform, encoding, language, id, length, offset] : records)
        *out++ = {platform, encoding, language, id, length, offset};
    // Copied from the very start, so the offsets in the records hold for the copy without change.
    std::copy_n(name.strings, stringsSize, block + stringsStart);
    return copy;
}

// Results for a host

void give(const std::string& text, char* buffer) { copyToBuffer(text, buffer, YttNameBytes); }
// A missing name leaves the host's buffer as it was, rather than emptying it.
void give(const std::optional<std::string>& text, char* buffer) {
    if (text) give(*text, buffer);
}
void give(const std::u16string& text, uint16_t* buffer) {
    if (!buffer) return;
    // One unit is kept back for the terminating zero, so longer text is cut to YttNameUnits - 1
    // units.
    const size_t count = std::min<size_t>(text.size(), YttNameUnits - 1);
    std::copy_n(text.begin(), count, buffer);
    buffer[count] = 0;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

// Looks for the exact language first. Only a search for English under the Unicode encoding may
// fall back on another language, and foundLanguage then tells which one it was. On failure
// foundLanguage is not written.
int32_t ytt_FindNameRecord(const YttNameTable* name, uint32_t platformID, uint32_t encodingID, uint32_t language,
                           uint32_t nameID, uint32_t* foundLanguage) {
    const auto isWanted = [&](const YttNameRecord& record) {
        return record.platformID == platformID && record.encodingID == encodingID && record.nameID == nameID;
    };
    int32_t found = findRecord(
        name, [&](const YttNameRecord& record) { return isWanted(record) && record.languageID == language; });
    if (found != YttFailure) {
        setIfGiven(foundLanguage, language);
        return found;
    }
    if (language != language::English || encodingID != unicodeEncoding) return YttFailure;
    found = findRecord(name, isWanted);
    if (found == YttFailure) return YttFailure;
    const uint32_t otherLanguage = name->records[found].languageID;
    // Another language's name passes only if its bytes are plain text. Where char is signed, bytes
    // from 0x80 up are negative and fail the test just as control characters do, and so does the
    // "\x80" that stands for a failed conversion.
    const std::string text = valueOr<std::string>("\x80", [&] { return textOf(*name, found, otherLanguage).bytes; });
    if (!std::ranges::all_of(text, [](char c) { return c >= ' '; })) return YttFailure;
    setIfGiven(foundLanguage, otherLanguage);
    return found;
}

int32_t ytt_FindNameRecordForLang(const YttNameTable* name, uint32_t platformID, uint32_t language, uint32_t nameID) {
    const auto find = [&](auto hasEncoding) {
        return findRecord(name, [&](const YttNameRecord& record) {
            return record.platformID == platformID && record.languageID == language && record.nameID == nameID &&
                   hasEncoding(record.encodingID);
        });
    };
    // The language's own encoding goes first; a record under the symbol or Unicode encoding counts
    // only when there is none.
    const int32_t own = find([&](uint16_t encoding) { return encoding == encodingOfLanguage(language); });
    return own != YttFailure ? own : find([](uint16_t encoding) { return encoding <= unicodeEncoding; });
}

// Returns 1 or 0, not an index as the other searches do. Records of the Windows platform are
// preferred, and other platforms are considered only if it lacks the name. The outputs are written
// only on success.
int32_t ytt_FindNameRecordEncoding(const YttNameTable* name, uint32_t* encodingID, uint32_t* language,
                                   uint32_t nameID) {
    int32_t found = findRecord(name, [&](const YttNameRecord& record) {
        return record.platformID == windowsPlatform && record.nameID == nameID;
    });
    if (found == YttFailure)
        found = findRecord(name, [&](const YttNameRecord& record) { return record.nameID == nameID; });
    if (found == YttFailure) return 0;
    setIfGiven(encodingID, name->records[found].encodingID);
    setIfGiven(language, name->records[found].languageID);
    return 1;
}

int32_t ytt_FindCJKNameLanguage(const YttNameTable* name) {
    int32_t language = YttFailure;
    // There is no break, so the last such record decides if the table has names in several of
    // these languages.
    for (const YttNameRecord& record : recordsOf(name))
        if (record.platformID == windowsPlatform && cjkCodePageOf(record.languageID)) language = record.languageID;
    return language;
}

uint32_t ytt_LangToNameCodePage(uint32_t language) {
    // English names are always read as Western text, without asking for the code page of the
    // language.
    return language == language::English ? codePage::Western : ytt_LangToCodePage(language);
}

// Either buffer may be null if only the other form is wanted. The language should be the record's
// own, as it selects the code page for names not stored as Unicode.
void ytt_NameRecordToText(const YttNameTable* name, int32_t record, char* text, uint16_t* utf16, uint32_t language) {
    attempt([&] {
        if (!name) return;
        const NameText found = textOf(*name, record, language);
        give(found.bytes, text);
        give(found.units, utf16);
    });
}

void ytt_StripRegular(char* text, QUBool alsoHyphenForm) {
    attempt([&] {
        // Shortens the text in place by a new terminating zero, which works because the stripped
        // name is the beginning of the old one.
        if (text) text[withoutAnyRegular(text, alsoHyphenForm).size()] = '\0';
    });
}

// A name that the table does not yield leaves its buffer untouched, so a host should fill the
// buffers beforehand.
void ytt_GetStyleNames(const YttNameTable* name, uint32_t encodingID, uint32_t language, char* commaName,
                       char* spaceName, char* familyName) {
    attempt([&] {
        if (!name) return;
        const StyleNames names = styleNamesOf(*name, encodingID, language);
        give(names.comma, commaName);
        give(names.space, spaceName);
        give(names.family, familyName);
    });
}

int32_t ytt_GetFontInfo(const char* fontPath, uint32_t faceIndex, char* localName, char* pdfName, char* postScriptName,
                        char* styleName, char* familyName, uint16_t* localNameUtf16, uint32_t* styleFlags,
                        YttNameTableCopy** nameTable) {
    // Cleared before anything can fail, so the host never finds a stale pointer there.
    setIfGiven(nameTable, nullptr);
    return valueOr<int32_t>(YttFailure, [&]() -> int32_t {
        const auto face = fontPath ? SfntFace::open(fontPath, faceIndex) : nullptr;
        if (!face) return YttFailure;
        const LoadedFont font(*face, YttName | YttOS2 | YttPost);
        // Set before the check for names, so a host has the style flags even when the result is
        // YttNoNameTable.
        setIfGiven(styleFlags, styleFlagsOf(font));
        if (!font.name) return YttNoNameTable;

        const FaceInfo info = readFaceInfo(font, stemOf(fontPath));
        if (nameTable) *nameTable = copyNameTable(*font.name);
        give(info.local.bytes, localName);
        give(info.local.units, localNameUtf16);
        give(info.pdf.text, pdfName);
        give(info.postScript.text, postScriptName);
        give(info.style.text, styleName);
        give(info.family, familyName);
        return info.language;
    });
}

int32_t ytt_GetFontName(const char* fontPath, uint32_t faceIndex, uint8_t* name, uint32_t, uint32_t language) {
    return valueOr<int32_t>(YttFailure, [&]() -> int32_t {
        const auto face = fontPath && name ? SfntFace::open(fontPath, faceIndex) : nullptr;
        if (!face) return YttFailure;
        const LoadedFont font(*face, YttName);
        // Without a language, the first record in Chinese, Japanese or Korean decides, on whatever
        // platform it is; English is the default.
        if (language == YttNoLanguage) {
            const int32_t first = findRecord(
                font.name, [](const YttNameRecord& record) { return cjkCodePageOf(record.languageID).has_value(); });
            language = first == YttFailure ? language::English : font.name->records[first].languageID;
        }
        // Here the match is strict, with no other language or encoding to fall back on, so a
        // language picked above can still end in YttFailure.
        const int32_t found = findRecord(font.name, [&](const YttNameRecord& record) {
            return record.platformID == windowsPlatform && record.encodingID == unicodeEncoding &&
                   record.languageID == language && record.nameID == Full;
        });
        if (found == YttFailure) return YttFailure;
        const YttNameRecord& record = font.name->records[found];
        name[0] = uint8_t(record.length);
        std::copy_n(font.name->strings + record.offset, record.length, name + 1);
        return int32_t(language);
    });
}
