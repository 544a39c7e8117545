/*
 * Splits strings into character codes, maps the codes to CIDs and finds codes for CIDs again.
 * settleCodeLengths has to run once the codespace and the base are in place, because nextCode and
 * nextShortCode rely on the lengths it derives. The forward lookups and codeOf walk from a CMap
 * through its chain of bases, and the first one with an answer wins. The way back uses an index by
 * CID that is built at first use, so the CID ranges must be final by then.
 */
#include "fonts/cmap/cmap.h"

#include <bit>

namespace nimbrel {
namespace {

constexpr uint8_t onlyTwoBytes = 0b10;

// Symbols and radicals of this block share their CIDs with ordinary characters, which are the better answer.
constexpr uint32_t firstAvoidedCode = 0x27BF;  // given
constexpr uint32_t lastAvoidedCode = 0x2FFF;   // given

/// Every byte must lie between the same bytes of the bounds (ISO 32000-1, 9.7.6.2).
bool startsWithCodeOf(const CodespaceRange& range, ByteView bytes) {
    // For the range 8140 to 9FFC, 8250 fits but 8230 does not: as a number it lies inside, yet its
    // second byte is below 40.
    if (bytes.size() < range.length) return false;
    for (size_t i = 0; i < range.length; ++i) {
        const size_t shift = 8 * (range.length - 1 - i);
        if (bytes[i] < uint8_t(range.low >> shift) || bytes[i] > uint8_t(range.high >> shift)) return false;
    }
    return true;
}

/// A code that the end of the string cuts off is filled up with zeros.
CharCode codeOfLength(ByteView bytes, size_t length) {
    // The byte 81 alone, read as a two-byte code, gives value 8100 and length 1, so a caller that
    // advances by the length stays inside the string.
    const size_t present = std::min(length, bytes.size());
    return {bigEndianValue(bytes.first(present)) << 8 * (length - present), uint8_t(present)};
}

uint16_t cidIn(const CIDRange& range, uint32_t code) { return uint16_t(range.cid + (code - range.low)); }

}  // namespace

void QDCMapRec::settleCodeLengths() {
    if (spaces.empty() && baseMap) spaces = baseMap->spaces;
    lengthMask = spaces.empty() ? onlyTwoBytes : 0;
    // Lengths 1 and 2 together give the mask 0b11. A twoByte that was set beforehand stays set
    // whatever the mask says.
    for (const CodespaceRange& range : spaces) lengthMask |= 1 << (range.length - 1);
    twoByte = twoByte || lengthMask == onlyTwoBytes;
}

CharCode QDCMapRec::nextCode(ByteView bytes) const {
    if (twoByte) return codeOfLength(bytes, 2);
    if (lengthMask == 0) return codeOfLength(bytes, 1);
    // With one possible length the ranges are not consulted, so a code outside the codespace still
    // takes its full length. The mask 0b1000 has bit width 4.
    if (std::has_single_bit(lengthMask)) return codeOfLength(bytes, std::bit_width(lengthMask));
    // Where lengths are mixed, the first range in the list that fits decides, so their order
    // matters.
    for (const CodespaceRange& range : spaces)
        if (startsWithCodeOf(range, bytes)) return codeOfLength(bytes, range.length);
    return {0, 1};
}

CharCode QDCMapRec::nextShortCode(ByteView bytes) const {
    const auto holdsFirstByte = [&](const auto& range) { return range.length == 1 && range.contains(bytes.front()); };
    // A first byte outside the one-byte ranges starts a two-byte code, even if the codespace has
    // longer ones.
    const bool oneByte = !twoByte && (lengthMask <= 1 || std::ranges::any_of(spaces, holdsFirstByte));
    return codeOfLength(bytes, oneByte ? 1 : 2);
}

bool QDCMapRec::inCodespace(uint32_t code) const {
    return spaces.empty() || std::ranges::any_of(spaces, [&](const auto& range) { return range.contains(code); });
}

QDCMapRec::Mapping QDCMapRec::map(uint32_t code) const {
    for (const QDCMapRec* cmap = this; cmap; cmap = cmap->baseMap.get()) {
        if (!cmap->inCodespace(code)) continue;
        // A hit here ends the search, even if the base has a CID range for the code. The CID is
        // not advanced by the position in the range, as cidIn would do.
        if (const CIDRange* range = cmap->singleRanges.find(code)) return {uint16_t(range->cid), true};
        if (const CIDRange* range = cmap->cidRanges.find(code)) return {cidIn(*range, code), false};
    }
    return {};
}

uint16_t QDCMapRec::mapThroughRanges(uint32_t code) const {
    for (const QDCMapRec* cmap = this; cmap; cmap = cmap->baseMap.get())
        if (const CIDRange* range = cmap->cidRanges.find(code)) return cidIn(*range, code);
    return noCID;
}

uint16_t QDCMapRec::cidOf(CharCode code) const {
    // Such codes bypass the codespace and the single ranges, since map sees only the value and
    // could not tell <20> from <0020>.
    const bool inRangesOnly = code.length > 2 || (code.length == 1 && oneByteRanges.find(code.value));
    return inRangesOnly ? rangeCIDOf(code) : map(code.value).cid;
}

uint16_t QDCMapRec::rangeCIDOf(CharCode code) const {
    const CIDRange* range = code.length == 1 ? oneByteRanges.find(code.value) : nullptr;
    return range ? cidIn(*range, code.value) : mapThroughRanges(code.value);
}

const RangeIndex& QDCMapRec::indexByCID() const {
    return byCID_.get([this] {
        std::vector<RangeIndex::Range> ranges;
        // Codes 20 to 7E (hex) starting at CID 1 are entered as CIDs 1 to 95, with the position of
        // their range in cidRanges.
        for (const CIDRange& range : cidRanges.entries())
            ranges.push_back({range.cid, range.cid + (range.high - range.low), uint32_t(ranges.size())});
        return RangeIndex(std::move(ranges));
    });
}

uint32_t QDCMapRec::ownCodeOf(uint32_t cid, uint32_t skip) const {
    const auto first = indexByCID().find(cid);
    if (!first) return noCode;
    // The first range nearly always answers; only a refused code sends the search further.
    for (const CIDRange& range : cidRanges.entries().subspan(*first)) {
        // The first comparison keeps the unsigned subtraction from wrapping around.
        if (cid < range.cid || cid - range.cid > range.high - range.low) continue;
        const uint32_t code = range.low + (cid - range.cid);
        const bool avoided = unicodeKeyed && code >= firstAvoidedCode && code <= lastAvoidedCode;
        // With the default skip, code FFFF is refused too, as it could not be told from noCode.
        if (code != skip && !avoided) return code;
    }
    return noCode;
}

uint32_t QDCMapRec::codeOf(uint32_t cid, int32_t* foundWMode, uint32_t skip) const {
    if (foundWMode) *foundWMode = 0;
    for (const QDCMapRec* cmap = this; cmap; cmap = cmap->baseMap.get()) {
        const uint32_t code = cmap->ownCodeOf(cid, skip);
        if (code == noCode) continue;
        if (foundWMode) *foundWMode = cmap->wMode;
        return code;
    }
    return noCode;
}

bool QDCMapRec::isVerticalForm(uint32_t cid) const {
    // Suppose the base has "up" as CID 10 and "right" as 11, and this CMap swaps them. For CID 11
    // the base answers "right", a code that is remapped here, so 11 is no form of its own. A CID
    // that the base lacks normally is one.
    return ownCodeOf(cid) != noCode && !(baseMap && cidRanges.find(baseMap->codeOf(cid)));
}

uint32_t QDCMapRec::characterCodeOf(uint32_t cid, int32_t* foundWMode) const {
    // In that example CID 11 yields the code of "right" from the base, not that of "up".
    return (baseMap && !isVerticalForm(cid) ? *baseMap : *this).codeOf(cid, foundWMode);
}

}  // namespace nimbrel
