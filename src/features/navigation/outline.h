// The links and counts of a document's outline (ISO 32000-1, 12.3.3).
//
// An item's Count is the number of lines that its descendants take while it is open, negated while it is closed.
#pragma once

#include <nimbrel/bookmarks.h>

#include <algorithm>
#include <cstdint>

#include "objects/access.h"

namespace nimbrel {

/// Nothing when the item's Count is missing or no integer.
inline std::optional<int64_t> storedCountOf(QDBookmark item) {
    const QabObj count = get(item, atom::Count);
    return isInteger(count) ? asInt(count) : std::nullopt;
}

inline int64_t countOf(QDBookmark item) { return storedCountOf(item).value_or(0); }

/// The lines that the item and its descendants take.
inline int64_t linesOf(QDBookmark item) { return 1 + std::max<int64_t>(countOf(item), 0); }

/// The counts of a damaged file may be anything, so sums of them are held in range.
inline void setCount(QDBookmark item, int64_t count) {
    QabDictPut(item, atom::Count, makeInt(int32_t(std::clamp<int64_t>(count, -INT32_MAX, INT32_MAX))));
}

/// The item that a link leads to; the null object when that is no dictionary, or is the item itself.
QDBookmark linkedItem(QDBookmark item, QUAtom link);

/// Points a link at `target`, or removes it for the null object. An item whose link is right already stays unchanged,
/// and so does one whose target is direct, since nothing can refer to that.
void mendLink(QDBookmark item, QUAtom link, QDBookmark target);

/// Makes the outline of the item's document a proper tree with the right counts, the first time that it is called for
/// that document. The document stays clean.
void QDBookmarkTreeCheckOnce(QDBookmark item) noexcept;

/// Opens every item of a subtree by giving it the number of all its descendants, and returns that of `item`; 0 on
/// failure. The ancestors' counts are the caller's business.
int32_t QDBookmarkRecount(QDBookmark item) noexcept;

/// The bytes of a title before its terminator, which is two zeros behind a UTF-16 mark.
int32_t QDBookmarkTitleLength(const char* title);

}  // namespace nimbrel
