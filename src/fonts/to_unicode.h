// The text that a font's codes stand for, as its ToUnicode entry gives it (ISO 32000-1, 9.10.3).
#pragma once

#include <string>

#include "fonts/cmap/cmap.h"

namespace nimbrel {

/// `text` belongs to the code `low`; the following codes count up its last unit.
struct ToUnicodeEntry {
    uint32_t low, high;
    std::u16string text;

    char16_t firstUnit() const { return text.empty() ? 0 : text.front(); }
};

struct ToUnicodeMap {
    RangeTable<ToUnicodeEntry> entries;
    /// Where the stream spells some codes with one byte and some with more, the former: <20> is not <0020>.
    RangeTable<ToUnicodeEntry> oneByteEntries;
    std::vector<CodespaceRange> spaces;
    /// The operand of usecmap; QUAtomNull for a stream with mappings of its own alone; else 0.
    QUAtom cmap = 0;
    /// The entry is the name Identity, Identity-H or Identity-V.
    bool identity = false;
    /// Some source code has more than two bytes.
    bool hasLongCodes = false;

    void setEntries(std::vector<ToUnicodeEntry> list);
    /// Of the entries that hold the code, the one that starts nearest to it.
    const ToUnicodeEntry* findNearest(uint32_t code) const;
    /// The ordering, when `cmap` is the CID-to-Unicode CMap of a standard collection; else 0.
    QUAtom collection() const;

private:
    RangeIndex nearest_;
};

/// Reads a ToUnicode entry of any kind, and keeps what it understood up to the first error.
ToUnicodeMap parseToUnicode(QabObj toUnicode);

}  // namespace nimbrel
