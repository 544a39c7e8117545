#include "fonts/system/name_table.h"

#include "fonts/system/languages.h"
#include "fonts/system/sfnt_face.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

using namespace nameTable;

enum class NameId : uint16_t { Family = 1, Style = 2, Full = 4, PostScript = 6 };

constexpr uint16_t lastKnownEncoding = 5;

struct NameRecord {
    uint16_t encoding, language;
    NameId id;
    std::u16string text;
};

bool fits(std::u16string_view text, CodePage page) {
    return std::ranges::all_of(text, [&](char16_t unit) { return unit < 0x80 || encodeCharacter(page, unit); });
}

/// A name in a CJK code page comes as plain bytes or as one code in each 16-bit unit.
std::optional<std::u16string> fromLegacyEncoding(std::string_view stored, CodePage page) {
    std::string bytes(stored);
    std::erase(bytes, '\0');
    std::u16string text = fromCodePage(page, bytes);
    return toCodePage(page, text) == bytes ? std::optional(text) : std::nullopt;
}

/// nullopt for a name that no code page we know could spell.
std::optional<std::u16string> usableText(const NameRecord& record, std::string_view stored) {
    const auto languagePage = cjkCodePageOf(record.language);
    if ((!languagePage && record.language != language::English) || record.encoding > lastKnownEncoding)
        return std::nullopt;
    if (const auto page = codePageOfEncodingId(record.encoding))
        if (auto text = fromLegacyEncoding(stored, *page)) return text;

    const std::u16string text = unitsFromBytes(stored);
    const bool spellable = fits(text, languagePage.value_or(codePage::Western)) ||
                           std::ranges::any_of(cjkLanguages, [&](const auto& cjk) { return fits(text, cjk.second); });
    return spellable ? std::optional(text) : std::nullopt;
}

std::vector<NameRecord> readRecords(FontTable table) {
    const size_t count =
        table.part(0, table.u16(storageOffset)).fitting(table.u16(recordCount), headerSize, recordSize);
    const FontTable storage = table.part(table.u16(storageOffset));
    std::vector<NameRecord> records;
    for (size_t i = 0; i < count; ++i) {
        const FontTable fields = table.part(headerSize + i * recordSize);
        if (fields.u16(platformId) != windowsPlatform) continue;
        NameRecord record{fields.u16(encodingId), fields.u16(languageId), NameId(fields.u16(nameId)), {}};
        if (std::ranges::count(std::array{NameId::Family, NameId::Style, NameId::Full, NameId::PostScript},
                               record.id)) {
            const FontTable stored = storage.part(fields.u16(textOffset), fields.u16(textLength));
            const auto text = usableText(record, asText(stored.bytes()));
            if (!text) continue;
            record.text = *text;
        }
        records.push_back(std::move(record));
    }
    return records;
}

/// In the wanted language, or else in any; empty when there is none.
std::u16string findName(std::span<const NameRecord> records, NameId id, uint32_t language) {
    auto found =
        std::ranges::find_if(records, [&](const auto& name) { return name.id == id && name.language == language; });
    if (found == records.end()) found = std::ranges::find(records, id, &NameRecord::id);
    if (found == records.end()) return {};

    constexpr std::u16string_view regular = u" Regular";
    const std::u16string& text = found->text;
    return text.size() > regular.size() && text.ends_with(regular) ? text.substr(0, text.size() - regular.size())
                                                                   : text;
}

}  // namespace

std::optional<FaceNames> readFaceNames(FontTable table) {
    if (table.u16(recordCount) > mostRecords) return std::nullopt;
    const std::vector<NameRecord> records = readRecords(table);
    if (records.empty()) return std::nullopt;

    const auto cjk =
        std::ranges::find_if(records, [](const auto& name) { return cjkCodePageOf(name.language).has_value(); });
    FaceNames names{.language = cjk == records.end() ? language::English : cjk->language};
    names.symbol = (cjk == records.end() ? records.back() : *cjk).encoding == 0;
    names.nativeFull = findName(records, NameId::Full, names.language);
    names.englishFull = findName(records, NameId::Full, language::English);
    names.englishFamily = findName(records, NameId::Family, language::English);
    names.postScript = findName(records, NameId::PostScript, language::English);
    std::ranges::replace(names.postScript, u' ', u'-');
    if (names.nativeFull.empty() || names.englishFamily.empty()) return std::nullopt;
    return names;
}

}  // namespace nimbrel
