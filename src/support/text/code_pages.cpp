/*
 * Maps character sets to code pages, ranks code pages by how much of a text they can encode, and
 * loads the files of the table folder. QUResourceTablesLoad has to run first: the ranking asks a
 * mapped table which pages encode a unit, and QUCMYKDataLoad needs the remembered folder. Until
 * then no page counts as able to encode anything and the profile is empty.
 * QUGuessCodePageForUnicode does without the table and converts the text instead.
 */
#include "support/text/code_pages.h"

#include <algorithm>

#include "platform/mapped_file.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

struct Charset {
    QUHostEncoding charset;
    CodePage page;
};

constexpr Charset charsets[] = {
    {QUEncodingRoman, 1252},
    {QUEncodingJapanese, 932},
    {QUEncodingKorean, 949},
    {QUEncodingSimplifiedChinese, 936},
    {QUEncodingTraditionalChinese, 950},
    {QUEncodingGreek, 1253},
    {QUEncodingTurkish, 1254},
    {QUEncodingHebrew, 1255},
    {QUEncodingArabic, 1256},
    {QUEncodingBaltic, 1257},
    {QUEncodingCyrillic, 1251},
    {QUEncodingThai, 874},
    {QUEncodingCentralEuropean, 1250},
};

constexpr size_t shortestCmykData = 102'400;
constexpr size_t longestCmykData = 0x100000;

/// Written only while the library starts and stops.
struct ResourceTables {
    std::string folder;
    std::optional<MappedFile> codePageTable;
};

/// Bit i is set when codePage::supported[i] can encode the unit.
unsigned codePageMask(char16_t unit) {
    const auto& file = immortal<ResourceTables>().codePageTable;
    const ByteView table = file ? file->bytes() : ByteView();
    const size_t at = 2 * size_t(unit);
    // Each unit has two bytes, the low one first: U+20AC is read from offsets 0x4158 and 0x4159. A
    // missing table or a unit past its end gives 0, so no page can encode it.
    return at + 1 < table.size() ? table[at] | table[at + 1] << 8 : 0;
}

/// Symbol fonts put ASCII into the private use area.
char16_t withoutSymbolOffset(char16_t unit) { return unit >= 0xF000 && unit <= 0xF07F ? unit & 0x7F : unit; }

/// Whether it is in East Asian code pages and in no other.
bool needsDoubleByte(char16_t unit) {
    bool isKnown = false;
    for (const CodePage page : codePage::supported) {
        if (!QUCodePageCanEncode(page, withoutSymbolOffset(unit))) continue;
        // One single-byte page is enough to decide against it. A unit that no page encodes also
        // ends as false, so it does not bring the double-byte pages into a ranking.
        if (!codePage::isDoubleByte(page)) return false;
        isKnown = true;
    }
    return isKnown;
}

}  // namespace

CodePage QUCharsetToCodePage(QUHostEncoding charset) {
    const auto* found = std::ranges::find(charsets, charset, &Charset::charset);
    return found != std::end(charsets) ? found->page : QUGetACP();
}

QUHostEncoding QUCodePageToCharset(CodePage page) {
    const auto* found = std::ranges::find(charsets, page, &Charset::page);
    return found != std::end(charsets) ? found->charset : QUCodePageToCharset(QUGetACP());
}

bool QUHostEncodingIsValid(QUHostEncoding charset) {
    return std::ranges::count(charsets, charset, &Charset::charset) != 0;
}

bool QUCodePageCanEncode(CodePage page, char16_t unit) {
    const size_t bit = std::ranges::find(codePage::supported, page) - codePage::supported.begin();
    // An unsupported page yields the size of the list, which has to be caught before the shift.
    // The order of codePage::supported must match the bits of the table.
    return bit < codePage::supported.size() && (codePageMask(unit) >> bit & 1);
}

std::vector<CodePage> QURankCodePagesForText(std::u16string_view text, CodePage preferred) {
    const auto encodable = [&](CodePage page) {
        return std::ranges::count_if(
            text, [&](char16_t unit) { return QUCodePageCanEncode(page, withoutSymbolOffset(unit)); });
    };
    const bool known = std::ranges::count(codePage::supported, preferred) != 0;
    // When the preferred page encodes just as many units as Western, as can happen with plain
    // ASCII text, Western takes over the tie-break.
    if (known && encodable(preferred) == encodable(codePage::Western)) preferred = codePage::Western;

    struct Candidate {
        CodePage page;
        std::pair<ptrdiff_t, bool> merit;
    };
    std::vector<Candidate> candidates;
    const bool allPages = std::ranges::any_of(text, needsDoubleByte);
    for (const CodePage page : codePage::supported)
        if (allPages || !codePage::isDoubleByte(page))
            candidates.push_back({page, {encodable(page), page == preferred}});
    // The count decides and the preference only breaks ties; pages equal in both keep the order of
    // codePage::supported.
    std::ranges::stable_sort(candidates, std::greater(), &Candidate::merit);

    std::vector<CodePage> ranked;
    for (const Candidate& candidate : candidates) ranked.push_back(candidate.page);
    return ranked;
}

CodePage QUGuessCodePageForUnicode(std::u16string_view text) {
    using namespace codePage;
    if (std::ranges::all_of(text, [](char16_t unit) { return unit < 0x100; })) return Western;
    // The longest conversion wins, since a two-byte character adds an extra byte. The first of
    // equals is taken, so the host's code page wins a tie.
    return std::ranges::max({QUGetACP(), TraditionalChinese, Japanese, Korean, SimplifiedChinese}, {},
                            [&](CodePage page) { return toCodePage(page, text).size(); });
}

void QUResourceTablesLoad(const std::string& tableFolder) {
    auto& tables = immortal<ResourceTables>();
    require(!tableFolder.empty(), error::FileNotFound);
    tables.folder = tableFolder;
    tables.codePageTable = MappedFile::open(tableFolder + "CPT.Tab");
    require(tables.codePageTable.has_value(), error::FileNotFound);
}

void QUResourceTablesFree() { immortal<ResourceTables>() = {}; }

Bytes QUCMYKDataLoad() {
    const std::string& folder = immortal<ResourceTables>().folder;
    const auto file = folder.empty() ? std::nullopt : MappedFile::open(folder + "cmyk.dat");
    if (!file || file->bytes().size() < shortestCmykData) return {};
    // Anything past the first 1,048,576 bytes is cut off. What is kept is copied, because the
    // mapping ends with this function.
    const ByteView profile = file->bytes().first(std::min(file->bytes().size(), longestCmykData));
    return {profile.begin(), profile.end()};
}

}  // namespace nimbrel
