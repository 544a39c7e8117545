/*
 * Turns widths keyed by CID into the width array of a CID font. One path sorts a given list and
 * drops repeats, the other gathers the widths of an installed font's characters in a table indexed
 * by CID. Both end in the same encoder, which needs ascending CIDs without repeats because it
 * compares neighbours only.
 */
#include "fonts/embed/cid_widths.h"

#include "fonts/cmap/collections.h"

namespace nimbrel {

QabObj QDFontEncodeWArray(QabDoc doc, std::span<const CIDWidth> widths) {
    if (widths.empty()) return nullObj;
    const auto followsOn = [&](size_t i) {
        return i > 0 && i < widths.size() && widths[i].cid == widths[i - 1].cid + 1;
    };
    const QabObj array = makeArray(doc);
    QabObj list = nullObj;  // Of single widths, which the next consecutive CID may join.
    for (size_t i = 0, end; i < widths.size(); i = end) {
        // CIDs 1, 2, 3, 4 with widths 500, 500, 600, 700 come out as 1 2 500 3 [600 700]: a run of
        // equal widths takes three numbers, and consecutive single ones share a list.
        for (end = i + 1; followsOn(end) && widths[end].width == widths[i].width;) ++end;
        if (end - i > 1 || widths.size() == 1) {
            for (const int32_t number : {+widths[i].cid, +widths[end - 1].cid, +widths[i].width})
                append(array, makeInt(number));
            list = nullObj;
            continue;
        }
        if (isNull(list) || !followsOn(i)) {
            append(array, makeInt(widths[i].cid));
            append(array, list = makeArray(doc));
        }
        append(list, makeInt(widths[i].width));
    }
    return array;
}

QabObj QDEFontBuildCIDWidthsArray(QabDoc doc, std::vector<CIDWidth> widths) {
    // The sort is stable, so the first of several entries for a CID stays in front and is the one
    // that unique keeps.
    std::ranges::stable_sort(widths, {}, &CIDWidth::cid);
    const auto repeated = std::ranges::unique(widths, {}, &CIDWidth::cid);
    widths.erase(repeated.begin(), repeated.end());
    return QDFontEncodeWArray(doc, widths);
}

QabObj QDFontBuildWArrayFromPairs(QabDoc doc, std::span<const SysFontCharacter> characters, const QDCMapRec* cmap) {
    constexpr int32_t absent = -1;
    std::vector<int32_t> widths(codeCount16, absent);
    for (const auto& [unit, glyph, width] : characters) {
        const uint16_t cid = !cmap                ? glyph
                             : unit < codeCount16 ? cidOfCharacter(*cmap, cmap->ordering, char16_t(unit))
                                                  : noCID;
        // As absent is -1, the first width of zero or more replaces it.
        if (cid != 0 && cid != noCID) widths[cid] = std::max<int32_t>(widths[cid], width);
    }
    std::vector<CIDWidth> list;
    for (size_t cid = 0; cid < widths.size(); ++cid)
        if (widths[cid] != absent && widths[cid] != SysFontCharacters::defaultWidth)
            list.push_back({uint16_t(cid), int16_t(widths[cid])});
    return QDFontEncodeWArray(doc, list);
}

}  // namespace nimbrel
