// Lists of groups and intents in their three forms: vectors, the terminated arrays of hosts, and PDF arrays.
#pragma once

#include <nimbrel/memory.h>
#include <nimbrel/optional_content.h>

#include <algorithm>
#include <span>
#include <unordered_set>
#include <vector>

#include "support/error.h"
#include "support/memory.h"
#include "support/ownership.h"

namespace nimbrel {

/// The entries before the first null; none for a null list.
template <class Handle>
std::span<const Handle> entriesOf(const Handle* list) {
    size_t count = 0;
    while (list && list[count]) ++count;
    return {list, count};
}

/// A copy for the host to free with QUfree.
template <class Entry>
Entry* listForHost(const std::vector<Entry>& entries, Entry terminator = {}) {
    Entry* list = arrayForHost(entries, 1);
    list[entries.size()] = terminator;
    return list;
}

using GroupListPtr = Owned<QDOCG*, QUfree>;

inline GroupListPtr listForHostOrNull(const std::vector<QDOCG>& groups) {
    return GroupListPtr(groups.empty() ? nullptr : listForHost(groups));
}

/// Keeps the first of equal entries.
template <class Range>
auto withoutRepeats(const Range& entries) {
    using Entry = std::ranges::range_value_t<Range>;
    std::vector<Entry> distinct;
    std::unordered_set<Entry> seen;
    for (const Entry entry : entries)
        if (seen.insert(entry).second) distinct.push_back(entry);
    return distinct;
}

/// The groups that an array names, in order. Elements that are no group of their document are skipped.
std::vector<QDOCG> QDOCGListFromQabArray(QabObj array);
/// A new direct array of the groups' dictionaries.
QabObj makeGroupArray(QDDoc doc, std::span<const QDOCG> groups);

/// Appends `item` to the array under `key` unless it is there. Anything but an array is replaced by one.
void addToArray(QabObj dict, QUAtom key, QabObj item);
/// Removes every occurrence; anything but an array is left alone.
void removeFromArray(QabObj array, QabObj item);

/// A host's list of intents, which may end with QUAtomNull or with 0.
std::span<const QUAtom> intentsOf(const QUAtom* list);
/// The Intent entry of a group or configuration, as a list for the host.
QUAtom* readIntents(QabObj dict);
void writeIntents(QabObj dict, const QUAtom* list);

/// A text string entry as a new text; null when there is none.
QUText readText(QabObj dict, QUAtom key);
void writeText(QabObj dict, QUAtom key, QUText text);

/// Runs `body`, and reports any failure as "cannot be performed on this object".
template <class Body>
void failingAsInvalidObject(Body body) {
    require(attempt(body) == 0, error::InvalidObject);
}

}  // namespace nimbrel
