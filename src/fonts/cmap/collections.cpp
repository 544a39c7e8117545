/*
 * Translates between CIDs, Unicode and the code pages of the East Asian collections, driven by one
 * table with a row for each ordering. CIDs become text through a CID-to-Unicode file, or through a
 * vertical Unicode CMap for vertical forms. Codes of a CMap are put into the code page directly
 * when they are Unicode, and otherwise by way of their CID and the ordering's default CMap. An
 * ordering without a row falls back to the Identity CMaps and the host's code page.
 */
#include "fonts/cmap/collections.h"

#include "fonts/cmap/cmap_registry.h"
#include "platform/code_page_conversion.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

struct Collection {
    QUAtom ordering;
    CodePage codePage;
    QUAtom unicodeFile;
    QUAtom verticalUnicodeCMap;
    QUAtom defaultCMap;
    /// The CMaps, without -H or -V, whose codes are already those of the code page.
    std::array<std::string_view, 4> nativeFamilies;
};

// clang-format off
constexpr Collection collections[] = {
    {atom::CNS1, codePage::TraditionalChinese, atom::CNS1_UCS2, atom::UniCNS_UCS2_V,
     atom::ETenms_B5_V, {"ETen-B5", "ETenms-B5"}},
    {atom::GB1, codePage::SimplifiedChinese, atom::GB1_UCS2, atom::UniGB_UCS2_V,
     atom::GBK_EUC_V, {"GB-EUC", "GBpc-EUC", "GBK-EUC", "GBKp-EUC"}},
    {atom::Korea1, codePage::Korean, atom::Korea1_UCS2, atom::UniKS_UCS2_V,
     atom::KSCms_UHC_V, {"KSC-EUC", "KSCms-UHC", "KSCms-UHC-HW", "KSCpc-EUC"}},
    {atom::Japan1, codePage::Japanese, atom::Japan1_UCS2, atom::UniJIS_UCS2_V,
     atom::CMap90msp_RKSJ_V, {"83pv-RKSJ", "90ms-RKSJ", "90msp-RKSJ", "90pv-RKSJ"}},
};
// clang-format on

const Collection* collectionOf(QUAtom ordering) {
    // Japan2 has no row of its own and borrows that of Japan1.
    const auto found =
        std::ranges::find(collections, ordering == atom::Japan2 ? atom::Japan1 : ordering, &Collection::ordering);
    return found == std::end(collections) ? nullptr : found;
}

bool isNativeTo(const Collection& collection, std::string_view cmap) {
    // A bare "-H" would be cut to an empty name, which equals the unused places of nativeFamilies,
    // as in the row of CNS1.
    if (cmap.size() <= 2 || (!cmap.ends_with("-H") && !cmap.ends_with("-V"))) return false;
    return std::ranges::count(collection.nativeFamilies, cmap.substr(0, cmap.size() - 2)) != 0;
}

uint32_t codeInCodePage(QUAtom ordering, uint32_t unit) {
    return encodeCharacter(QDCMapOrderingToCodePage(ordering), char16_t(unit)).value_or('?');
}

}  // namespace

CIDToUnicode::CIDToUnicode(QUAtom ordering, bool findVerticalForms) {
    const Collection* collection = collectionOf(ordering);
    if (!collection) return;
    standard_ = true;
    // Null when the folder lacks the file; textOf then gives an empty text, not the CID itself.
    table_ = cidToUnicodeFile(collection->unicodeFile);
    if (findVerticalForms) verticalForms_ = QDCMapGetByName(collection->verticalUnicodeCMap);
}

std::u16string CIDToUnicode::textOf(uint32_t cid, bool* isVerticalForm) const {
    if (!standard_) return {char16_t(cid)};
    // Asked before the table, so a vertical form gives the character it is keyed by and sets the
    // flag.
    if (verticalForms_ && verticalForms_->isVerticalForm(cid)) {
        if (isVerticalForm) *isVerticalForm = true;
        return {char16_t(verticalForms_->ownCodeOf(cid))};
    }
    return table_ ? std::u16string(table_->textOf(cid)) : u"";
}

char32_t firstCharacter(std::u16string_view text) {
    // D840 DC0B gives U+2000B; a surrogate without its partner is returned as it is.
    const bool isPair = text.size() > 1 && isHighSurrogate(text[0]) && isLowSurrogate(text[1]);
    return isPair ? joinSurrogates(text[0], text[1]) : text.empty() ? 0 : text[0];
}

std::optional<uint32_t> standardCodePageOf(QUAtom ordering) {
    const Collection* collection = collectionOf(ordering);
    return collection ? std::optional(collection->codePage) : std::nullopt;
}

uint32_t QDCMapOrderingToCodePage(QUAtom ordering) { return standardCodePageOf(ordering).value_or(QUGetACP()); }

QUAtom QDCMapCodePageToOrdering(uint32_t codePage) {
    const auto found = std::ranges::find(collections, codePage, &Collection::codePage);
    return found == std::end(collections) ? atom::Identity : found->ordering;
}

QUAtom QDCMapGetDefaultForOrdering(QUAtom encoding, QUAtom ordering) {
    if (const Collection* collection = collectionOf(ordering))
        return isNativeTo(*collection, atomName(encoding)) ? encoding : collection->defaultCMap;
    // Under the Identity ordering only Identity-H stays horizontal, and any other encoding gives
    // Identity-V. An unknown ordering gives Identity-H.
    return ordering == atom::Identity && encoding != atom::Identity_H ? atom::Identity_V : atom::Identity_H;
}

uint16_t cidOfCharacter(const QDCMapRec& cmap, QUAtom ordering, char16_t unit) {
    if (cmap.unicodeKeyed) return cmap.cidOf({unit, 2});
    const auto code = encodeCharacter(QDCMapOrderingToCodePage(ordering), unit);
    // The value sets the length: 0x41 is looked up as a code of one byte, 0x8140 as one of two.
    return code ? cmap.cidOf({*code, uint8_t(*code > 0xFF ? 2 : 1)}) : noCID;
}

bool QDCMapInUnicodeRange(ByteView bigEndianCodes) {
    // The bounds of the accepted ranges are multiples of 0x100, so the high byte of each pair
    // decides alone.
    for (size_t i = 0; i < bigEndianCodes.size(); i += 2)
        if (!QDCMapInUnicodeRange(uint32_t(bigEndianCodes[i]) << 8)) return false;
    return true;
}

WordCode QDCMapCodeToUnicodeForWords(QUAtom ordering, QUAtom name, uint32_t code) {
    const CMapPtr cmap = QDCMapGetByName(name);
    if (!cmap) return {};
    // The code is the character itself, so no CID is needed, and a code that the CMap does not map
    // gets an answer too.
    if (cmap->unicodeKeyed) return {codeInCodePage(ordering, code), cmap->wMode, char16_t(code)};

    const uint16_t cid = cmap->cidOf(codeOfValue(code));
    if (cid == noCID) return {};
    const QUAtom native = QDCMapGetDefaultForOrdering(name, ordering);
    WordCode result{code, cmap->wMode, std::nullopt};
    // The codes are already those of the code page, so code and writing mode stand.
    if (native == name) return result;
    const CMapPtr target = QDCMapGetByName(native);
    result.code = target ? target->characterCodeOf(cid, &result.wMode) : noCode;
    return result;
}

std::string QDCMapRecodeString(QUAtom ordering, QUAtom name, ByteView bytes) {
    const CMapPtr source = QDCMapGetByName(name);
    const CMapPtr target = QDCMapGetByName(QDCMapGetDefaultForOrdering(name, ordering));
    // With nothing to convert, or nothing to convert with, the bytes go back unchanged.
    if (!source || !target || source == target) return std::string(asText(bytes));

    std::string recoded;
    while (!bytes.empty()) {
        const auto [code, length] = source->nextCode(bytes);
        // The loop ends only if nextCode takes at least one byte each time.
        bytes = bytes.subspan(length);
        // A Unicode code outside the accepted ranges, such as 0xE000, goes by its CID instead.
        const bool isUnicode = source->unicodeKeyed && QDCMapInUnicodeRange(code);
        const uint16_t cid = source->cidOf({code, length});
        // codeInCodePage answers '?' for a character that the code page lacks, so the fallbacks
        // below serve only codes that went by their CID.
        uint32_t native = isUnicode ? codeInCodePage(ordering, code) : target->characterCodeOf(cid);
        // Japan1 has half-width letters too, which its default CMap lacks.
        if (native == noCode && target->ordering == atom::Japan1)
            native = QDCMapCIDToCodeDefault(cid, "90ms-RKSJ-H"_atom);
        if (native == noCode) {
            // Such as a variant or a ligature, or a proportional letter of GB1.
            const std::u16string text = QDCMapOrderingCIDToUnicode(ordering, cid);
            recoded += text.empty() ? "?" : toCodePage(QDCMapOrderingToCodePage(ordering), text);
            continue;
        }
        // The high byte goes first: 0x8140 becomes the bytes 81 40, and 0x41 a single byte.
        if (native > 0xFF) recoded += char(native >> 8);
        recoded += char(native);
    }
    return recoded;
}

}  // namespace nimbrel
