/*
 * Finds fonts that together can show the characters of a text and returns them to a host as
 * records with codes and widths. requestFor settles the font, charactersOfText reduces the text to
 * a sorted set, and QDPelandiFormBuildFontRes shares that out. A standard font takes what it can;
 * groupCharacters assigns the rest to the requested font or, by code page, to fallbacks. Each font
 * dictionary is made once its characters are known, and the widths are read back from it.
 * fillRecord copies the groups into memory that QDPelandiFormReleaseFontRes frees.
 */
#include <nimbrel/form_fonts.h>

#include <memory>

#include "fonts/cmap/cmap_registry.h"
#include "fonts/cmap/collections.h"
#include "fonts/embed/default_resources.h"
#include "fonts/embed/font_dictionaries.h"
#include "fonts/embed/short_names.h"
#include "fonts/encodings.h"
#include "fonts/font_widths.h"
#include "fonts/standard_fonts.h"
#include "fonts/system/font_search.h"
#include "fonts/system/installed_fonts.h"
#include "fonts/system/languages.h"
#include "support/memory.h"
#include "support/text/code_pages.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

/// Stands for all characters that a font has outside its own code page.
constexpr CodePage unicodePage = 1200;

// ---- Code pages ----

/// Those that a character may be counted to, the best first.
std::vector<CodePage> candidatePages(CodePage preferred) {
    constexpr CodePage others[] = {1250, 1253, 1254, 1251, 1255, 1256, 1257, 874};
    // For 1252 the list is 1252, the single-byte pages, then CJK; for 932 it is 932, 1252, CJK,
    // then the others. A page may occur twice, which changes nothing, as the searches stop at the
    // first match.
    std::vector<CodePage> pages{preferred};
    if (preferred != codePage::Western) pages.push_back(codePage::Western);
    const std::vector<uint32_t> cjk = YTFGetCJKCodePages();
    if (preferred != codePage::Western) pages.insert(pages.end(), cjk.begin(), cjk.end());
    pages.insert(pages.end(), std::begin(others), std::end(others));
    if (preferred == codePage::Western) pages.insert(pages.end(), cjk.begin(), cjk.end());
    return pages;
}

/// The code in PDFDocEncoding of a character that Windows code page 1252 has too; 0 for any other.
uint8_t docCodeOf(char16_t unit) {
    constexpr char16_t euro = 0x20AC, noBreakSpace = 0xA0, softHyphen = 0xAD;
    constexpr uint8_t euroCode = 160;
    if (unit == euro) return euroCode;
    // Here a Latin-1 value cannot serve as the code. 0xA0, for one, is the euro sign in
    // PDFDocEncoding, so a no-break space must not pass as itself.
    if (unit < ' ' || (unit > '~' && unit <= noBreakSpace) || unit == softHyphen) return 0;
    if (unit <= 0xFF) return uint8_t(unit);
    // Characters above 0xFF go by way of their 1252 code: the bullet 0x2022 is 0x95 there and 0x80
    // in PDFDocEncoding. A negative result of the translation becomes 0.
    const auto code = encodeCharacter(codePage::Western, unit);
    return code ? uint8_t(std::max<int16_t>(
                      QDEncodingTranslateCode(atom::WinAnsiEncoding, atom::PDFDocEncoding, uint8_t(*code)), 0))
                : 0;
}

// ---- Records ----

/// Characters and the font that shows them.
struct FontPart {
    // Either `codes` and `widths` are both as long as `units`, or both are empty because no font
    // was made.
    std::u16string units;
    std::vector<uint16_t> codes, widths;
    FormFont font{};
    bool embedded = false;
    uint32_t kind = QDFormCodesUnicode;
};

// The characters counted to one code page. `main` is for the font that was asked for, `fallback`
// for `fallbackFont`, which stays null until a character needs it.
struct FontGroup {
    CodePage page;
    FontPart main, fallback;
    SysFontPtr fallbackFont;
};

/// The font that was asked for, and what may be done to the document.
struct FormFontRequest {
    QabDoc doc;
    QUAtom name;
    SysFontPtr installed;  ///< Null for a standard font.
    CodePage page = codePage::Western;
    bool addToDR, embed;
};

void useStandardFont(FontPart& part, const FormFontRequest& request) {
    const bool symbolic = isStandardSymbolFont(request.name);  // The units are codes.
    part.font = QDPelandiFormNewFontDict(request.doc, request.name, nullptr, FormFontKind::Standard, request.addToDR,
                                         symbolic ? u"" : std::u16string_view(part.units));
    part.kind = QDFormCodesOneByte;
    const auto record = QDFontRecNew(part.font.dict);
    for (const char16_t unit : part.units) {
        const uint8_t code = symbolic ? uint8_t(unit) : codeInFont(*record, unit).value_or(docCodeOf(unit));
        part.codes.push_back(code);
        part.widths.push_back(record->widths[code]);
    }
}

/// Chooses the kind of font that suits characters of `page` in a font of `fontPage`.
FormFontKind kindFor(CodePage page, CodePage fontPage, const YTFSysFontEntry& font, bool embed) {
    // The order of the tests matters: a double-byte page is written in Unicode whatever the font's
    // own page is. One-byte Latin needs both pages to be 1252, so 1251 and the collective
    // unicodePage end up with an identity encoding.
    if (codePage::isDoubleByte(page)) return FormFontKind::UnicodeCMap;
    if (page == codePage::Western && fontPage == codePage::Western) return FormFontKind::Latin;
    return embed && font.embeddingAllowed ? FormFontKind::EmbeddedIdentity : FormFontKind::Identity;
}

void useInstalledFont(FontPart& part, CodePage page, const FormFontRequest& request) {
    if (!request.installed || part.units.empty()) return;
    const YTFSysFontEntry& font = *request.installed;
    const FormFontKind kind = kindFor(page, request.page, font, request.embed);
    part.font = QDPelandiFormNewFontDict(request.doc, request.name, &font, kind, request.addToDR, part.units);
    part.embedded = kind == FormFontKind::EmbeddedIdentity;
    part.kind = kind == FormFontKind::UnicodeCMap ? QDFormCodesUnicode
                : kind == FormFontKind::Latin     ? QDFormCodesOneByte
                                                  : QDFormCodesTwoBytes;
    const auto record = QDFontRecNew(part.font.dict);
    const uint8_t codeLength = kind == FormFontKind::Latin ? 1 : 2;
    for (const char16_t unit : part.units) {
        const QUAtom subtype = kind == FormFontKind::Latin ? atom::TrueType : atom::Type0;
        // With a Unicode CMap the code is the character itself. For the other kinds the installed
        // font supplies it, as a one-byte or a two-byte code according to the subtype.
        const uint16_t code =
            kind == FormFontKind::UnicodeCMap ? unit : QDSysFontGetCodeWidth(font, unit, subtype).code;
        part.codes.push_back(code);
        // Characters that share a CID have one width.
        part.widths.push_back(uint16_t(QDFontGetCodeWidthCore(record.get(), {code, codeLength}).thousandths));
    }
}

// Pages other than CJK and Thai share Arial. The result can be null, which PageFont::hasGlyph
// checks.
SysFontPtr fallbackFontFor(CodePage page) {
    constexpr CodePage thai = 874;
    if (codePage::isDoubleByte(page)) return YTFGetCJKFallbackFont(page);
    SysFontPtr font;
    if (page == thai) font = YTFFindSysFontByName("Tahoma", nullptr);
    if (page == thai && !font) font = YTFFindSysFontByName("CordiaNew", nullptr);
    return font ? font : YTFFindSysFontByName("Arial", nullptr);
}

// ---- Sharing the characters out ----

/// What text of a code page is shown with.
struct PageFont {
    CodePage page;
    SysFontPtr font;
    CMapPtr cmap = QDCMapGetByName(unicodeCMapFor(languageOfCodePage(page)));  ///< Of a CJK code page.

    uint16_t cidOf(char16_t unit) const { return cmap ? cmap->cidOf({unit, 2}) : 0; }

    /// The CMaps lack some characters of their code pages.
    bool hasCode(char16_t unit) const { return QUCodePageCanEncode(page, unit) && cidOf(unit) != noCID; }

    /// Viewers may look for the glyph by the CID, which can be that of another character.
    bool hasGlyph(char16_t unit) const {
        const auto has = [&](char32_t unit) { return YTFSysFontHasUnicode(*font, char16_t(unit)); };
        // For a CJK page the character is taken to its CID and back, and the font needs the
        // character that comes out as well as the one that went in.
        return font && has(unit) &&
               (!cmap || has(firstCharacter(QDCMapOrderingCIDToUnicode(cmap->ordering, cidOf(unit)))));
    }
};

/// For a character that the chosen font has not, or not in text of its code page. One that no font shows here may be
/// shown elsewhere.
PageFont chooseFallback(char16_t unit, std::span<const PageFont> usual, const FormFontRequest& request) {
    for (const PageFont& fallback : usual)
        if (fallback.hasCode(unit) && fallback.hasGlyph(unit)) return fallback;
    if (const PageFont main{unicodePage, request.installed}; main.hasGlyph(unit)) return main;
    if (const SysFontPtr other = request.embed ? largestFontWith(unit) : nullptr) return {unicodePage, other};
    // Nothing tried so far will do. Page 0 with its fallback font is the answer if that font has
    // the glyph or no candidate page can write the character. Otherwise the first page that can
    // write it wins, though its font lacks the glyph here.
    const PageFont last{0, fallbackFontFor(0)};
    const auto written = std::ranges::find_if(usual, [&](const PageFont& fallback) { return fallback.hasCode(unit); });
    return written == usual.end() || last.hasGlyph(unit) ? last : *written;
}

std::vector<FontGroup> groupCharacters(std::u16string_view units, const FormFontRequest& request) {
    std::vector<FontGroup> groups;
    // The reference points into `groups` and is good until the next group is added, so each use of
    // it ends within its own statement.
    const auto groupOf = [&](CodePage page, const SysFontPtr& fallback = nullptr) -> FontGroup& {
        const auto known = std::ranges::find_if(groups, [&](const FontGroup& group) {
            // A group accepts a fallback font when it has none yet or has the same one. Two
            // characters that need different fonts under page 1200 thus land in two groups with
            // that page.
            return group.page == page && (!fallback || !group.fallbackFont || group.fallbackFont == fallback);
        });
        FontGroup& group = known != groups.end() ? *known : groups.emplace_back(FontGroup{page, {}, {}, nullptr});
        if (fallback) group.fallbackFont = fallback;
        return group;
    };
    const auto inWinAnsi = [](char16_t unit) { return encodeCharacter(codePage::Western, unit).has_value(); };
    // `installed` must not be null here. Sharing by code page is for text that fits 1252 as a
    // whole, or for a font without private-use characters whose own page is not 1252. Otherwise
    // the main font takes whatever it has a glyph for, under unicodePage.
    const bool byCodePage = std::ranges::all_of(units, inWinAnsi) ||
                            (!YTFSysFontHasPrivateUse(*request.installed) && request.page != codePage::Western);
    const PageFont main{byCodePage ? request.page : unicodePage, request.installed};
    if (!byCodePage) groupOf(main.page);

    std::vector<PageFont> usual;
    for (const char16_t unit : units) {
        if (main.hasGlyph(unit) && (!byCodePage || main.hasCode(unit))) {
            groupOf(main.page).main.units += unit;
            continue;
        }
        if (usual.empty())
            for (const CodePage page : candidatePages(request.page)) usual.push_back({page, fallbackFontFor(page)});
        const PageFont fallback = chooseFallback(unit, usual, request);
        groupOf(fallback.page, fallback.font).fallback.units += unit;
    }
    return groups;
}

/// A standard font shows what it can, and an installed one the rest.
std::vector<FontGroup> QDPelandiFormBuildFontRes(std::u16string units, FormFontRequest request) {
    FontGroup standard{codePage::Western, {}, {}, nullptr};
    if (!request.installed) {
        const bool symbolic = isStandardSymbolFont(request.name);
        const auto rest = std::ranges::stable_partition(
            units, [&](char16_t unit) { return symbolic ? unit <= '~' : docCodeOf(unit) != 0; });
        standard.main.units.assign(units.begin(), rest.begin());
        units.erase(units.begin(), rest.begin());
        // With no text at all the dictionary is still made, so the host gets one record with a
        // font and no characters.
        if (!standard.main.units.empty() || units.empty()) useStandardFont(standard.main, request);
        if (units.empty()) return {standard};
        // From here the request is for an installed font in place of the standard one. If that is
        // missing too, the remaining characters are left out of the result.
        const auto names = QDFontStdToShortName(request.name, /*withSymbolic=*/true);
        request.name = names ? names->installedFont : atom::Arial;
        request.installed = YTFFindSysFontByName(atomName(request.name), request.doc);
        if (!request.installed) return {standard};
    }

    std::vector<FontGroup> groups = groupCharacters(units, request);
    for (auto& [page, main, fallback, fallbackFont] : groups) {
        useInstalledFont(main, page, request);
        if (!fallbackFont) continue;
        // The fallback font is treated as if it had been asked for itself, so its own name and
        // code page decide the kind of dictionary.
        FormFontRequest other = request;
        other.installed = fallbackFont;
        other.name = atomOf(fallbackFont->styledName);
        other.page = YTFGetSysFontCodePage(*fallbackFont);
        useInstalledFont(fallback, page, other);
    }
    if (standard.main.units.empty()) return groups;
    // There is a first group, since characters were left over. If it is empty, the standard font
    // takes its place; otherwise that goes to the end. "a" and U+0436 in Helvetica give two
    // records if the installed font has the second: its own with U+0436, then the standard one
    // with "a".
    if (groups.front().main.units.empty() && groups.front().fallback.units.empty())
        groups.front() = std::move(standard);
    else
        groups.push_back(std::move(standard));
    return groups;
}

// ---- The request of a host ----

/// The characters of a text, each once and in order.
std::u16string charactersOfText(std::string_view text, int32_t form) {
    const bool swapped = form == QDFormTextUTF16Swapped || text.starts_with("\xFE\xFF");
    std::u16string units = form == QDFormTextPDF
                               ? decodePdfText(text).unicode
                               : unitsFromBytes(text, swapped ? std::endian::big : std::endian::little);
    // std::ranges::unique removes neighbours alone, so sorting has to come first: "abba" with a
    // line break ends up as "ab".
    std::ranges::sort(units);
    const auto repeated = std::ranges::unique(units);
    units.erase(repeated.begin(), repeated.end());
    std::erase_if(units, [](char16_t unit) { return unit < ' '; });
    return units;
}

/// Symbol and ZapfDingbats are installed only under their own names. Fonts that look alike have other codes.
SysFontPtr findFormFont(QUAtom name, QabDoc doc) {
    if (!isStandardSymbolFont(name)) return YTFFindSysFontByName(atomName(name), doc);
    const auto found = YTFFindSysFont({.name = std::string(atomName(name)), .owner = doc});
    return found.viaAlias ? nullptr : found.entry;
}

FormFontRequest requestFor(QabDoc doc, QUAtom fontName, bool addToDR, bool embed) {
    FormFontRequest request{.doc = doc, .name = QDFontShortNameToStd(fontName), .addToDR = addToDR, .embed = embed};
    // Leaves `installed` null, which marks the request as one for a standard font. Symbol and
    // ZapfDingbats go on, as an installed copy is preferred for them; without one they are treated
    // as standard too. Other names fall back on Arial.
    if (QDFontStdToShortName(request.name, /*withSymbolic=*/false)) return request;
    request.installed = findFormFont(request.name, doc);
    if (!request.installed && !isStandardSymbolFont(request.name)) {
        request.name = atom::Arial;
        request.installed = findFormFont(request.name, doc);
    }
    if (request.installed) request.page = YTFGetSysFontCodePage(*request.installed);
    return request;
}

QUFixedRect boxOf(const FormFontRequest& request) {
    if (request.installed) return request.installed->boundingBox;
    QDFontMetrics metrics;
    QDFontGetStdMetrics(request.name, metrics);
    return metrics.fontBBox;
}

/// What the record owns goes into it piece by piece, so that nothing is left behind when memory runs out.
void fillRecord(const FontGroup& group, QDPelandiFormFontRes& record) {
    const auto& [page, main, fallback, fallbackFont] = group;
    const auto sizeOf = [](const FontPart& part) { return int32_t(part.units.size()); };
    // Where there is no font, the codes and widths are zeros.
    const auto arrayOf = [](const FontPart& part, const std::vector<uint16_t>& values) {
        // `spare` is 0 when the values are there and the whole length when they are not, so the
        // array matches the count in the record.
        return arrayForHost(values, /*spare=*/part.units.size() - values.size());
    };
    record = {
        .codePage = uint16_t(page),
        .count = sizeOf(main),
        .filled = sizeOf(main),
        .font = main.font.dict,
        .embedded = main.embedded,
        .name = main.font.name,
        .kind = main.kind,
        .fallbackCount = sizeOf(fallback),
        .fallbackFilled = sizeOf(fallback),
        .fallbackFont = fallback.font.dict,
        .fallbackEmbedded = fallback.embedded,
        .fallbackName = fallback.font.name,
        .fallbackKind = fallback.kind,
    };
    record.units = arrayForHost(main.units);
    record.codes = arrayOf(main, main.codes);
    record.widths = arrayOf(main, main.widths);
    record.fallbackUnits = arrayForHost(fallback.units);
    record.fallbackCodes = arrayOf(fallback, fallback.codes);
    record.fallbackWidths = arrayOf(fallback, fallback.widths);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QDPelandiFormFontRes* QDPelandiFormAcquireFontResEx(QabDoc document, const char* text, int32_t length, int32_t textForm,
                                                    QUAtom fontName, int32_t* count, QUBool addToDR, QUBool embed,
                                                    QUFixedRect* box) {
    return guarded([&] {
        require(document && count, error::BadParameter);
        const FormFontRequest request = requestFor(document, fontName, addToDR, embed);
        const std::u16string units = charactersOfText({text, text ? size_t(std::max(length, 0)) : 0}, textForm);
        const std::vector<FontGroup> groups = QDPelandiFormBuildFontRes(units, request);
        // The deleter goes through all records even if fillRecord fails partway, so those not yet
        // filled must hold null arrays.
        auto release = [size = int32_t(groups.size())](QDPelandiFormFontRes* records) {
            QDPelandiFormReleaseFontRes(records, size);
        };
        std::unique_ptr<QDPelandiFormFontRes, decltype(release)> records(
            allocateForHost<QDPelandiFormFontRes>(groups.size()), release);
        for (size_t i = 0; i < groups.size(); ++i) fillRecord(groups[i], records.get()[i]);
        setIfGiven(box, boxOf(request));
        *count = int32_t(groups.size());
        return records;
    });
}

QDPelandiFormFontRes* QDPelandiFormAcquireFontRes(QabDoc document, const char* text, int32_t length, int32_t textForm,
                                                  QUAtom fontName, int32_t* count, QUBool addToDR, QUFixedRect* box) {
    return QDPelandiFormAcquireFontResEx(document, text, length, textForm, fontName, count, addToDR, /*embed=*/true,
                                         box);
}

void QDPelandiFormReleaseFontRes(QDPelandiFormFontRes* records, int32_t count) {
    // Frees the six arrays of each record before the block that holds the records, so `count` has
    // to be the one returned with them. The font dictionaries belong to the document and are left
    // alone.
    for (const auto& record : hostArray(records, count))
        for (void* array : std::initializer_list<void*>{record.units, record.codes, record.widths, record.fallbackUnits,
                                                        record.fallbackCodes, record.fallbackWidths})
            QUfree(array);
    QUfree(records);
}

QabObj QDPelandiFormCreateFont(QabDoc document, QUAtom fontName) {
    return guarded([&] {
        QUAtom name = QDFontShortNameToStd(fontName);
        const bool standard = QDFontStdToShortName(name, /*withSymbolic=*/true).has_value();
        const SysFontPtr installed = standard ? nullptr : findFormFont(name, document);
        // An unknown font becomes Helvetica with `installed` null, so it takes the standard kind
        // below. Neither of the other two kinds embeds a program, and no characters are passed on.
        if (!standard && !installed) name = atom::Helvetica;
        const FormFontKind kind = !installed ? FormFontKind::Standard
                                  : codePage::isDoubleByte(YTFGetSysFontCodePage(*installed))
                                      ? FormFontKind::UnicodeCMap
                                      : FormFontKind::Latin;
        return QDPelandiFormNewFontDict(document, name, installed.get(), kind, /*addToDR=*/true).dict;
    });
}

void QDGetCodePageFromUnicodeString(const char16_t* units, int32_t count, uint16_t preferredCodePage,
                                    uint16_t* codePages) {
    guarded([&] {
        const std::vector<CodePage> pages = candidatePages(preferredCodePage);
        for (const char16_t unit : hostArray(units, count)) {
            // The first page in the list that has the character wins: with 1252 preferred, U+0436
            // gets 1251, after 1250, 1253 and 1254 have failed. A character that none of them has
            // gets 0, so the output stays in step with the input.
            const auto page =
                std::ranges::find_if(pages, [&](CodePage page) { return QUCodePageCanEncode(page, unit); });
            *codePages++ = page == pages.end() ? 0 : uint16_t(*page);
        }
    });
}
