// CMaps: how the strings of a composite font split into codes, and which CID each code selects (ISO 32000-1, 9.7.5).
#pragma once

#include <nimbrel/types.h>

#include <memory>
#include <vector>

#include "fonts/range_index.h"
#include "objects/sources.h"
#include "support/bytes.h"
#include "support/made_once.h"

namespace nimbrel {

inline constexpr uint16_t noCID = 0xFFFF;
inline constexpr uint16_t noCode = 0xFFFF;

struct CodespaceRange {
    uint32_t low, high;
    uint8_t length;  ///< Of a code, in bytes: 1 to 4.

    bool contains(uint32_t code) const { return low <= code && code <= high; }
};

struct CIDRange {
    uint32_t low, high, cid;
};

/// One code of a string and the number of bytes that it takes there, at least 1.
struct CharCode {
    uint32_t value;
    uint8_t length;
};

/// For a code that comes without its string: it is taken to have no leading zero byte, unless it is below 256.
constexpr CharCode codeOfValue(uint32_t value) {
    return {value, uint8_t(value > 0xFFFFFF ? 4 : value > 0xFFFF ? 3 : 2)};
}

/// A loaded CMap. It never changes once it is registered, so any thread may read it.
struct QDCMapRec {
    QUAtom name = 0;
    QUAtom base = 0;  ///< The CMap named by usecmap.
    std::shared_ptr<const QDCMapRec> baseMap;
    QUAtom registry = 0;
    QUAtom ordering = 0;
    int32_t supplement = 0;
    int32_t wMode = 0;
    std::vector<CodespaceRange> spaces;  ///< Its own, or else those of its base.
    uint8_t lengthMask = 0;              ///< Bit n - 1 is set when some codes have n bytes.
    RangeTable<CIDRange> singleRanges;   ///< Every code of a range selects the one CID.
    RangeTable<CIDRange> cidRanges;
    /// Those of the CID ranges that an embedded CMap spells with one byte: <20> is another code than <0020>.
    RangeTable<CIDRange> oneByteRanges;
    bool twoByte = false;
    bool unicodeKeyed = false;
    /// What an embedded one was read from.
    QabObj stream{};
    Sources sources;

    /// Fills in what follows from the codespace and the base.
    void settleCodeLengths();

    /// The first code of a string that is not empty. Bytes that fit no codespace range give code 0, one at a time.
    CharCode nextCode(ByteView bytes) const;
    /// The same for callers that know only codes of one and two bytes.
    CharCode nextShortCode(ByteView bytes) const;

    struct Mapping {
        uint16_t cid = noCID;
        bool fromSingleRange = false;
    };
    bool inCodespace(uint32_t code) const;
    Mapping map(uint32_t code) const;
    /// Through the CID ranges alone, whatever the codespace says.
    uint16_t mapThroughRanges(uint32_t code) const;
    /// The CID that a code of a string shows.
    uint16_t cidOf(CharCode code) const;
    /// The same through the CID ranges alone, which is how widths are found.
    uint16_t rangeCIDOf(CharCode code) const;

    /// The first code of a CID among this CMap's own ranges, other than `skip`; else noCode.
    uint32_t ownCodeOf(uint32_t cid, uint32_t skip = noCode) const;
    /// The same with the bases asked in turn. `foundWMode` gets the writing mode of the one that answered.
    uint32_t codeOf(uint32_t cid, int32_t* foundWMode = nullptr, uint32_t skip = noCode) const;

    /// Whether a vertical CMap has the CID for a form of its own. Arrows and frames have none: vertical text only
    /// exchanges their CIDs, so that "up" takes that of "right".
    bool isVerticalForm(uint32_t cid) const;
    /// The code of the character that a CID looks like, which for an exchanged one is that of horizontal text.
    uint32_t characterCodeOf(uint32_t cid, int32_t* foundWMode = nullptr) const;

private:
    const RangeIndex& indexByCID() const;

    mutable MadeOnce<RangeIndex> byCID_;
};

using CMapPtr = std::shared_ptr<const QDCMapRec>;

/// The value of up to four bytes, high byte first.
inline uint32_t bigEndianValue(ByteView bytes) {
    uint32_t value = 0;
    for (const uint8_t byte : bytes) value = value << 8 | byte;
    return value;
}

}  // namespace nimbrel
