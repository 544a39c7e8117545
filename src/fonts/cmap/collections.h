// The Chinese, Japanese and Korean character collections: their Unicode values, default CMaps and code pages.
#pragma once

#include <optional>
#include <string>

#include "fonts/cmap/cmap.h"

namespace nimbrel {

/// The text of every CID of one collection.
struct QDCIDToUnicodeRec {
    struct Entry {
        uint32_t offset = 0;  ///< Into the pool.
        uint8_t run = 0;
    };
    std::vector<Entry> entries;
    std::u16string pool;

    std::u16string_view textOf(uint32_t cid) const {
        if (cid >= entries.size()) return {};
        return std::u16string_view(pool).substr(entries[cid].offset, entries[cid].run);
    }
};

/// The CID-to-Unicode file of that name in the codemap folder, read on first use; null when there is none.
std::shared_ptr<const QDCIDToUnicodeRec> cidToUnicodeFile(QUAtom fileName);

/// Converts the CIDs of one ordering. In an ordering that is not one of the standard ones a CID stands for itself.
class CIDToUnicode {
public:
    /// With `findVerticalForms`, a CID of a vertical form gives the character that it is the form of.
    explicit CIDToUnicode(QUAtom ordering, bool findVerticalForms = false);

    /// Empty when the CID has no text. `isVerticalForm` is set when it is one, and otherwise left alone.
    std::u16string textOf(uint32_t cid, bool* isVerticalForm = nullptr) const;

private:
    bool standard_ = false;
    std::shared_ptr<const QDCIDToUnicodeRec> table_;
    CMapPtr verticalForms_;
};

/// 0 when there is none.
char32_t firstCharacter(std::u16string_view text);
/// How much of a text in UTF-16 a character takes.
constexpr size_t unitCountOf(char32_t character) { return character > 0xFFFF ? 2 : 1; }

inline std::u16string QDCMapOrderingCIDToUnicode(QUAtom ordering, uint32_t cid, bool* isVerticalForm = nullptr) {
    return CIDToUnicode(ordering, isVerticalForm != nullptr).textOf(cid, isVerticalForm);
}

/// The code page of CNS1, GB1, Korea1, Japan1 and Japan2; nullopt for any other ordering.
std::optional<uint32_t> standardCodePageOf(QUAtom ordering);
/// The same, with the host's code page for any other ordering.
uint32_t QDCMapOrderingToCodePage(QUAtom ordering);

/// The ordering whose code page it is; Identity for none.
QUAtom QDCMapCodePageToOrdering(uint32_t codePage);

/// The CMap whose codes are those of the ordering's code page: `encoding` itself when it is such a one.
QUAtom QDCMapGetDefaultForOrdering(QUAtom encoding, QUAtom ordering);

/// The CID that a CMap of an ordering gives a character; noCID for none.
uint16_t cidOfCharacter(const QDCMapRec& cmap, QUAtom ordering, char16_t unit);

/// Whether a code of a Unicode-keyed CMap can be trusted to be the character that is shown.
constexpr bool QDCMapInUnicodeRange(uint32_t value) { return value < 0x2800 || (value >= 0x3000 && value < 0xA000); }
bool QDCMapInUnicodeRange(ByteView bigEndianCodes);

struct WordCode {
    uint32_t code = noCode;  ///< In the collection's code page.
    int32_t wMode = 0;
    std::optional<char16_t> unicode;  ///< Under a Unicode-keyed CMap.
};
WordCode QDCMapCodeToUnicodeForWords(QUAtom ordering, QUAtom name, uint32_t code);

/// A string of the CMap `name`, in the code page of the ordering.
std::string QDCMapRecodeString(QUAtom ordering, QUAtom name, ByteView bytes);

}  // namespace nimbrel
