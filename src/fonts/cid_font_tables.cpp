// The per-CID tables of a CID font: widths, vertical metrics and glyph numbers (ISO 32000-1, 9.7.4).
#include "fonts/font_builder.h"
#include "objects/access.h"
#include "support/atoms.h"
#include "support/call_bounds.h"
#include "support/checked.h"

namespace nimbrel {
namespace {

constexpr int64_t lastCID = 0xFFFF;
constexpr int32_t defaultWidth = 1000;
// In thousandths of an em, like the numbers of DW2 itself, whereas readVerticalMetrics divides
// those of W2 by 1000.
constexpr QUFixed defaultVerticalOrigin = 880 * QUFixedOne;
constexpr QUFixed defaultVerticalAdvance = -1000 * QUFixedOne;

/// Walks W or W2, whose entries are "first [values of consecutive CIDs]" and "first last values". `add` receives each
/// range of CIDs, its values, and the first CID of the array that they are part of, if any.
template <class Add>
void forEachRange(QabObj table, size_t valuesPerCID, Add add) {
    const std::vector<QabObj> items = elementsOf(table);
    // A single item left at the end cannot start an entry and is ignored.
    for (size_t i = 0; i + 1 < items.size();) {
        const int64_t first = asInt(items[i]).value_or(0);
        const auto low = uint32_t(std::max<int64_t>(first, 0));
        const QabObj second = items[i + 1];
        i += 2;
        if (isArray(second)) {
            const std::vector<QabObj> values = elementsOf(second);
            // The division drops an incomplete last group. With a first CID of -2 and five widths,
            // last is 2, and CIDs 0 to 2 get the third to fifth width.
            const int64_t last = std::min(first + int64_t(values.size() / valuesPerCID) - 1, lastCID);
            // Charged before the loop, since each CID of the array becomes a range of its own.
            takeMemory(std::max<int64_t>(last - low + 1, 0) * bytesOfRange);
            for (int64_t cid = low; cid <= last; ++cid)
                add(uint32_t(cid), uint32_t(cid), &values[size_t(cid - first) * valuesPerCID], uint16_t(low));
        } else if (isNumber(second) && i + valuesPerCID <= items.size()) {
            // The entry 10 20 500 gives one range, CIDs 10 to 20, while 10 [500 600] gives two
            // ranges of one CID each, both with 10 as the start of their array.
            add(low, uint32_t(std::clamp<int64_t>(*asInt(second), 0, lastCID)), &items[i], std::nullopt);
            takeMemory(bytesOfRange);
            i += valuesPerCID;
        }
    }
}

RangeTable<CIDWidthRange> readWidths(QabObj w) {
    std::vector<CIDWidthRange> ranges;
    forEachRange(w, 1, [&](uint32_t low, uint32_t high, const QabObj* width, std::optional<uint16_t> arrayStart) {
        ranges.push_back({low, high, uint16_t(asInt(*width).value_or(0)), arrayStart});
    });
    return RangeTable(std::move(ranges));
}

RangeTable<CIDVerticalRange> readVerticalMetrics(QabObj w2) {
    std::vector<CIDVerticalRange> ranges;
    forEachRange(w2, 3, [&](uint32_t low, uint32_t high, const QabObj* values, std::optional<uint16_t>) {
        const auto inEm = [&](size_t index) { return asNumber(values[index]).value_or(0) / 1000.0; };
        // W2 lists the vertical advance first, then the x and y of the origin. Only the advance
        // becomes fixed-point, saturated in case it is out of range.
        ranges.push_back({low, high, {saturate(inEm(0) * QUFixedOne), float(inEm(1)), float(inEm(2))}});
    });
    return RangeTable(std::move(ranges));
}

}  // namespace

void readCIDFontTables(FontDetails& font, QabObj cidFont) {
    font.defaultWidth = uint16_t(getInt(cidFont, atom::DW).value_or(defaultWidth));
    font.hasDefaultWidth = true;

    const auto origin = asFixed(at(get(cidFont, atom::DW2), 0));
    const auto advance = asFixed(at(get(cidFont, atom::DW2), 1));
    // Both numbers of DW2 count or neither does: a lone origin is not combined with the default
    // advance.
    font.dw2Position = origin && advance ? *origin : defaultVerticalOrigin;
    font.dw2Advance = origin && advance ? *advance : defaultVerticalAdvance;

    // The size passed for the glyph map is 131072, two bytes for each of 65536 CIDs. If no stream
    // can be read the map is empty, and QDFontMapCIDToGID then has no answer for any CID.
    font.cid = std::make_shared<CIDFontTables>(CIDFontTables{
        .widths = readWidths(get(cidFont, atom::W)),
        .verticalMetrics = readVerticalMetrics(get(cidFont, atom::W2)),
        .cidToGid = readStream(get(cidFont, atom::CIDToGIDMap), 2 * (lastCID + 1)).value_or(Bytes()),
    });
}

std::optional<uint16_t> QDFontMapCIDToGID(const QDFontRec* font, uint32_t cid) {
    // Halving the size ignores an odd last byte. CID 5 is read from bytes 10 and 11.
    if (!font->cid || cid >= noCID || cid >= font->cid->cidToGid.size() / 2) return std::nullopt;
    return uint16_t(bigEndianValue(ByteView(font->cid->cidToGid).subspan(2 * cid, 2)));
}

}  // namespace nimbrel
