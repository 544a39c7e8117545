/*
 * Chooses a font for a request, first by name and then, if the request names a character
 * collection, by language and likeness. Name searches work on a snapshot of the added and
 * installed fonts and try the exact key, an alias and the bare family in turn. The collection
 * search filters the installed fonts by language and glyph count and ranks the rest by score.
 * Further searches find a font that has a given character or suits a code page. A null entry means
 * that nothing was found.
 */
#include "fonts/system/font_search.h"

#include <nimbrel/fonts.h>

#include "fonts/cmap/collections.h"
#include "fonts/system/installed_fonts.h"
#include "fonts/system/languages.h"
#include "fonts/system/style_names.h"
#include "support/ascii.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

// ---- By name ----

bool isAdmitted(const YTFSysFontEntry& entry, const void* owner, SysFontSearchFlags flags) {
    // A document's font is seen only by searches for its owner. A host's CJK font is seen only if
    // the flags ask for added fonts; its other fonts and the installed ones are always seen.
    switch (entry.kind) {
        case SysFontKind::OfDocument: return entry.owner == owner;
        case SysFontKind::OfHost: return flags.includeAdded || !cjkCodePageOf(entry.language);
        default: return true;
    }
}

/// The fonts that a search may find, the last added first.
std::vector<SysFontPtr> candidatesFor(const void* owner, SysFontSearchFlags flags) {
    // The lock is held just while the pointers are copied. They share ownership, so the entries
    // stay valid after the function returns.
    const LockedSysFonts fonts;
    std::vector<SysFontPtr> candidates(fonts->added.rbegin(), fonts->added.rend());
    std::erase_if(candidates, [&](const SysFontPtr& entry) { return !isAdmitted(*entry, owner, flags); });
    candidates.insert(candidates.end(), fonts->installed.rbegin(), fonts->installed.rend());
    return candidates;
}

enum class LetterCase { Matters, Ignored };

SysFontPtr YTFFindSysFontByKeyName(std::string key, std::string_view name, LetterCase letterCase, const void* owner,
                                   SysFontSearchFlags flags) {
    // aliasOf gives an empty key when it knows no alias, and an entry may have an empty name that
    // would equal it.
    if (key.empty()) return nullptr;
    // Both stand for a character that some conversion lost.
    std::ranges::replace(key, '.', '?');
    const auto same = [&](std::string_view a, std::string_view b) {
        return letterCase == LetterCase::Matters ? a == b : a.size() == b.size() && lowerAscii(a) == lowerAscii(b);
    };

    const std::vector<SysFontPtr> candidates = candidatesFor(owner, flags);
    SysFontPtr byPostScriptName;
    for (const SysFontPtr& entry : candidates) {
        if (same(key, entry->keyName) || same(key, entry->fullName) || same(name, entry->keyName)) return entry;
        // Only remembered, since a later candidate may still match by key or full name. Family
        // matches, tried next when the flags allow them, also come before it.
        if (same(key, entry->postScriptName) || same(name, entry->postScriptName)) byPostScriptName = entry;
    }
    for (const SysFontPtr& entry : candidates)
        if (flags.matchFamily && (same(key, entry->familyKey) || same(name, entry->familyKey))) return entry;
    return byPostScriptName;
}

InstalledFontChoice choiceOf(SysFontPtr entry, SysFontMatch match, bool viaAlias = false) {
    return entry ? InstalledFontChoice{std::move(entry), match, viaAlias} : InstalledFontChoice();
}

// Tries the key and then its look-alike. If "ArialBold" is not found, "LiberationSansBold" is
// tried and the choice is marked as found via an alias.
InstalledFontChoice findByKeyOrAlias(const YTFSysFontRequest& request, const std::string& key) {
    const auto find = [&](const std::string& wanted, std::string_view name) {
        return YTFFindSysFontByKeyName(wanted, name, LetterCase::Matters, request.owner, {});
    };
    if (SysFontPtr entry = find(key, request.name)) return choiceOf(std::move(entry), SysFontMatch::Exact);
    const std::string alias = aliasOf(key);
    return choiceOf(find(alias, alias), SysFontMatch::Exact, /*viaAlias=*/true);
}

InstalledFontChoice findByName(const YTFSysFontRequest& request) {
    const auto parsed = YTFParseStyleName(request.name);
    InstalledFontChoice choice = findByKeyOrAlias(request, parsed.key);
    if (choice.entry) return choice;
    // The style is given up here, so an English font found this way is only an approximate match.
    choice = findByKeyOrAlias(request, parsed.family);
    // A CJK family has no other styles to miss.
    if (choice.entry && choice.entry->language == language::English) choice.match = SysFontMatch::Approximate;
    return choice;
}

InstalledFontChoice findByWideName(std::u16string_view name) {
    const auto parsed = YTFParseStyleNameW(name);
    SysFontPtr entry = YTFFindSysFontByUnicodeName(parsed.key, nullptr, {});
    if (!entry) entry = YTFFindSysFontByUnicodeName(parsed.family, nullptr, {});
    return choiceOf(std::move(entry), SysFontMatch::Exact);
}

// ---- By character collection ----

int32_t YTFSysFontMatchScore(const YTFSysFontRequest& request, const YTFSysFontEntry& entry) {
    constexpr int32_t samePitch = 200, otherPitch = 60, sameFamily = 400, neutralFamily = 250;  // given
    const auto familyOf = [](uint32_t pitchAndFamily) {
        const uint32_t family = pitchAndFamily & fontFamily::Mask;
        // Modern and Swiss count as the same family, for the request as well as for the entry.
        return family == fontFamily::Modern ? fontFamily::Swiss : family;
    };
    const uint32_t wantedPitch = request.pitchAndFamily & fontPitch::Fixed ? fontPitch::Fixed : fontPitch::Variable;
    const int32_t pitchScore = (entry.pitchAndFamily & fontPitch::Mask) == wantedPitch ? samePitch : otherPitch;
    const uint32_t family = familyOf(entry.pitchAndFamily);
    // An unknown or Script family says little about likeness, so it scores between a match and a
    // mismatch.
    if (family == fontFamily::Unknown || family == fontFamily::Script) return pitchScore + neutralFamily;
    return pitchScore + (family == familyOf(request.pitchAndFamily) ? sameFamily : 0);
}

SysFontLists::List::value_type bestFor(const YTFSysFontRequest& request, const SysFontLists::List& candidates) {
    constexpr int32_t unacceptable = -1000;  // given
    // 64 bits wide because faceIndex is unsigned: in 32 bits the product and difference would wrap
    // around instead of going below zero.
    constexpr int64_t penaltyPerFace = 10;   // given; the first face of a collection is its main one
    const auto rank = [&](const auto& entry) {
        // Compared from left to right: a Regular weight matters only between equal scores, and the
        // glyph count only between equal weights. The first of full equals wins.
        return std::tuple(YTFSysFontMatchScore(request, *entry) - penaltyPerFace * entry->faceIndex,
                          entry->weight == fontWeight::Regular, entry->glyphCount);
    };
    const auto best = std::ranges::max_element(candidates, {}, rank);
    // An empty list yields nullptr, and so does a best score of -1000 or less, such as 60 for a
    // face with index 106.
    return best != candidates.end() && std::get<0>(rank(*best)) > unacceptable ? *best : nullptr;
}

SysFontPtr YTFFindSysFontForOrdering(const YTFSysFontRequest& request) {
    constexpr uint32_t largestPartialFont = 4000;  // given
    const auto page = standardCodePageOf(request.ordering);
    if (!page) return nullptr;
    const LockedSysFonts fonts;
    SysFontLists::List complete = fonts->installed;
    // Fonts of 4000 glyphs or fewer are taken as partial. The lowered glyph count that
    // usableGlyphCount gives a subset makes it fail here.
    std::erase_if(complete, [&](const auto& entry) {
        return entry->language != languageOfCodePage(*page) || entry->glyphCount <= largestPartialFont;
    });

    // Japanese text is mostly set in fixed pitch. The standard fonts of that pitch come before all others.
    SysFontLists::List preferred = complete;
    const bool wantsFixedPitch = *page == codePage::Japanese;
    std::erase_if(preferred,
                  [&](const auto& entry) { return bool(entry->flags & QDFontFixedPitch) != wantsFixedPitch; });
    // The test comes first because without it a list that has no standard font would be emptied.
    if (std::ranges::any_of(preferred, [](const auto& entry) { return entry->standardCJK != 0; }))
        std::erase_if(preferred, [](const auto& entry) { return !entry->standardCJK; });

    const SysFontPtr best = bestFor(request, preferred);
    // If the pitch filter left no acceptable font, one of the other pitch is better than none.
    return best ? best : bestFor(request, complete);
}

// Spelled without spaces, as keyName is. Traditional Chinese falls under the default.
std::string_view usualFontOf(CodePage page) {
    switch (page) {
        case codePage::Japanese: return "MSPMincho";
        case codePage::SimplifiedChinese: return "SimSun";
        case codePage::Korean: return "Batang";
        default: return "PMingLiU";
    }
}

}  // namespace

InstalledFontChoice YTFFindSysFont(const YTFSysFontRequest& request) {
    // A wide name, when present, replaces the narrow one altogether; the collection search follows
    // only if the name finds nothing.
    const InstalledFontChoice named = request.wideName ? findByWideName(*request.wideName) : findByName(request);
    return named.entry ? named : choiceOf(YTFFindSysFontForOrdering(request), SysFontMatch::Approximate);
}

SysFontPtr YTFFindSysFontByName(std::string_view name, const void* owner, bool matchFamily) {
    const SysFontSearchFlags flags{.includeAdded = true, .matchFamily = matchFamily};
    const std::string key = YTFParseStyleName(name).key;
    SysFontPtr entry = YTFFindSysFontByKeyName(key, name, LetterCase::Ignored, owner, flags);
    if (const std::string alias = aliasOf(key); !entry)
        entry = YTFFindSysFontByKeyName(alias, alias, LetterCase::Matters, owner, flags);
    // The code page of the name is unknown, so each is tried in turn until one reading matches an
    // entry. Only a name with bytes outside ASCII needs this.
    for (const CodePage page : {codePage::TraditionalChinese, codePage::Japanese, codePage::SimplifiedChinese,
                                codePage::Korean, codePage::Utf8})
        if (!entry && !isAscii(name)) entry = YTFFindSysFontByUnicodeName(fromCodePage(page, name), owner, flags);
    return entry;
}

SysFontPtr YTFFindSysFontByUnicodeName(std::u16string_view name, const void* owner, SysFontSearchFlags flags) {
    // Spaces are dropped on both sides, but letter case counts.
    const std::u16string wanted = withoutSpaces(std::u16string(name));
    for (const SysFontPtr& entry : candidatesFor(owner, flags))
        if (withoutSpaces(unitsFromBytes(entry->unicodeFullName)) == wanted) return entry;
    return nullptr;
}

// Maps the common proprietary families to free look-alikes and keeps the style: "ArialMT" gives
// "LiberationSans" and "ArialBold" gives "LiberationSansBold". An unknown style such as in
// "ArialNarrow" gives an empty string.
std::string aliasOf(std::string_view key) {
    constexpr std::pair<std::string_view, std::string_view> families[] = {
        {"Arial", "LiberationSans"},      {"TimesNewRoman", "LiberationSerif"}, {"TimesNewRomanPS", "LiberationSerif"},
        {"CourierNew", "LiberationMono"}, {"CourierNewPS", "LiberationMono"},
    };
    if (key == "Symbol") return "StandardSymbolsPS";
    if (key == "ZDingbatsMedium") return "D050000L";
    // A prefix match with an unknown style does not end the search. "TimesNewRomanPSMT" leaves
    // "PSMT" after "TimesNewRoman", but "MT" after "TimesNewRomanPS", and so still becomes
    // "LiberationSerif".
    for (const auto& [family, lookAlike] : families) {
        if (!key.starts_with(family)) continue;
        const std::string_view style = key.substr(family.size());
        if (style == "MT") return std::string(lookAlike);
        if (style.empty() || style == "Bold" || style == "Italic" || style == "BoldItalic")
            return std::string(lookAlike) + std::string(style);
    }
    return {};
}

// Takes a result of aliasOf one step further: "LiberationSansBold" becomes "NimbusSans-Bold". An
// empty style must be spelled out, so "LiberationMono" becomes "NimbusMonoPS-Regular".
std::string closerLookAlikeOf(std::string_view key) {
    constexpr std::pair<std::string_view, std::string_view> families[] = {
        {"LiberationMono", "NimbusMonoPS-"}, {"LiberationSans", "NimbusSans-"}, {"LiberationSerif", "NimbusRoman-"}};
    for (const auto& [family, closer] : families) {
        if (!key.starts_with(family)) continue;
        const std::string_view style = key.substr(family.size());
        return std::string(closer) + std::string(style.empty() ? "Regular" : style);
    }
    return {};
}

SysFontPtr largestFontWith(char16_t unit) {
    // Private-use characters mean something different in each font, so a glyph from another font
    // would be arbitrary.
    if (unit >= u'\uE000' && unit <= u'\uF8FF') return nullptr;
    // Held to the end, since the coverage of an entry is filled in on first use and needs the
    // table's lock.
    const LockedSysFonts fonts;
    SysFontPtr largest;
    const auto rank = [](const YTFSysFontEntry& entry) {
        // An upright Regular font beats any other, however large: one with 3000 glyphs wins over
        // an italic one with 50000.
        return std::tuple(entry.italicAngle == 0 && entry.weight == fontWeight::Regular, entry.glyphCount);
    };
    // The rank is compared first, so the coverage is looked up only for fonts that would win.
    for (const auto& entry : fonts->installed)
        if ((!largest || rank(*entry) > rank(*largest)) && YTFSysFontHasUnicode(*entry, unit)) largest = entry;
    return largest;
}

SysFontPtr YTFGetCJKFallbackFont(uint32_t page) {
    if (!codePage::isDoubleByte(page)) return nullptr;
    const LockedSysFonts fonts;
    SysFontPtr largest;
    for (const auto& entry : fonts->installed) {
        if (entry->language != languageOfCodePage(page)) continue;
        // The usual font of the page ends the search at once, whatever its size; otherwise the
        // font with the most glyphs in that language is returned, or nullptr if there is none.
        if (entry->keyName == usualFontOf(page)) return entry;
        if (!largest || entry->glyphCount > largest->glyphCount) largest = entry;
    }
    return largest;
}

}  // namespace nimbrel
