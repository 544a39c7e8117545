#include "assembly/named_destinations.h"

#include <algorithm>
#include <optional>
#include <ranges>
#include <unordered_map>
#include <unordered_set>

#include "assembly/page_copies.h"
#include "document/document.h"
#include "document/entries.h"
#include "document/trees/sorted_tree.h"
#include "objects/copy.h"
#include "objects/marks.h"
#include "support/format.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

constexpr size_t namesPerLeaf = 64;      // given
constexpr size_t namesPerBranch = 8192;  // given

/// In the time that it takes to put one name into a tree, so many can be taken out of the old tree and go into a new
/// one.
constexpr size_t entriesRebuiltPerPut = 16;

struct QDNameEntry {
    /// The bytes belong to a string of one of the documents, to an atom, or to a list of new names.
    std::string_view name;
    QabObj key, value;
};

/// Most trees are in order already.
void QDNameEntriesSort(std::vector<QDNameEntry>& entries) {
    if (!std::ranges::is_sorted(entries, {}, &QDNameEntry::name))
        std::ranges::stable_sort(entries, {}, &QDNameEntry::name);
}

/// Calls `visit` with each node of a tree. In a damaged file, nodes may share an array of kids.
template <class Visit>
void forEachNode(QabObj tree, Visit visit) {
    VisitedSet visited;
    for (std::vector<QabObj> pending = {tree}; !pending.empty();) {
        const QabObj node = pending.back();
        pending.pop_back();
        if (!isDict(node) || !visited.insert(node)) continue;
        if (const QabObj kids = get(node, atom::Kids); isArray(kids) && visited.insert(kids))
            std::ranges::copy(elementsOf(kids) | std::views::reverse, std::back_inserter(pending));
        visit(node);
    }
}

/// The entries of a tree in order of their bytes. Of those that share a name there is only the first, which is the one
/// that look-ups find.
std::vector<QDNameEntry> QDNameTreeFlatten(QabObj tree) {
    std::vector<QDNameEntry> entries;
    VisitedSet visited;
    forEachNode(tree, [&](QabObj node) {
        const QabObj names = get(node, atom::Names);
        if (!visited.insert(names)) return;
        const std::vector<QabObj> pairs = elementsOf(names);
        for (size_t i = 0; i + 1 < pairs.size(); i += 2) {
            // Nothing can lead to an entry without a name.
            if (const auto name = NameKeys::read(pairs[i])) entries.push_back({*name, pairs[i], pairs[i + 1]});
        }
    });
    QDNameEntriesSort(entries);
    const auto repeated = std::ranges::unique(entries, {}, &QDNameEntry::name);
    entries.erase(repeated.begin(), repeated.end());
    return entries;
}

/// Frees the leaves of a tree that is given up, but for the keys and values, which can then go into another. Merging
/// many documents would otherwise pile up their old trees. A node that says more than a leaf does may have another use.
void dismantle(QabObj tree) {
    forEachNode(tree, [](QabObj node) {
        const std::vector<DictPair> members = pairsOf(node);
        const bool isLeaf = std::ranges::all_of(
            members, [](const DictPair& member) { return member.key == atom::Names || member.key == atom::Limits; });
        const QabObj pairs = get(node, atom::Names);
        if (!isLeaf || QabObjIsIndirect(pairs)) return;
        QabObjDestroy(pairs);
        QabObjDestroyDeep(node);
    });
}

/// The name with a number behind it, in the encoding of the name.
std::string QDNameEntryFormat(std::string_view name, int number) {
    const std::string suffix = formatted(".%03d", number);
    return std::string(name) +
           (QUIsUnicodeBOM(name) ? unitsToBytes(std::u16string(suffix.begin(), suffix.end())) : suffix);
}

bool holds(std::span<const QDNameEntry> entries, std::string_view name) {
    return std::ranges::binary_search(entries, name, {}, &QDNameEntry::name);
}

/// What a document remembers of merges for the next one.
struct MergedTree {
    /// The tree that the last merge has left, which is in order, and how many names it had at least.
    ObjKey tree;
    size_t size = 0;
    /// The last number that was put behind each name that is taken.
    std::unordered_map<std::string, int> numbers;
};

/// Gives the source's entries whose names the destination has other names, and lists those of all.
template <class IsTaken>
MergedNames QDNameListMerge(std::span<QDNameEntry> source, MergedTree& merged, IsTaken isTaken) {
    MergedNames names;
    for (const QDNameEntry& entry : source) names.push_back({entry.name, ""});
    std::unordered_set<std::string_view> given;
    for (auto& [name, newName] : names) {
        if (!isTaken(name)) continue;
        int& number = merged.numbers[std::string(name)];
        do newName = QDNameEntryFormat(name, ++number);
        while (isTaken(newName) || holds(source, newName) || given.contains(newName));
        given.insert(newName);
    }
    for (size_t i = 0; i < names.size(); ++i)
        if (!names[i].newName.empty()) source[i].name = names[i].newName;
    return names;
}

/// Gives the destination copies of the source's entries.
void copyEntries(Insertion& insertion, std::span<QDNameEntry> entries) {
    for (QDNameEntry& entry : entries) {
        entry.key = makeString(insertion.destination->objects, entry.name);
        entry.value = QDObjDeepCopy(insertion.copies, entry.value);
    }
}

using Run = std::span<const QDNameEntry>;

QabObj makePairs(QabDoc doc, Run entries) {
    const QabObj pairs = makeArray(doc);
    for (const QDNameEntry& entry : entries)
        for (const QabObj object : {entry.key, entry.value})
            append(pairs, QabDirectHasParent(object) ? QabObjCopyDirect(doc, object) : object);
    return pairs;
}

/// The kids of a new tree. The entries are in order.
QabObj QDNameTreeBuild(QabDoc doc, Run entries) {
    const bool areLeaves = entries.size() <= namesPerBranch;
    const size_t most = areLeaves ? namesPerLeaf : namesPerBranch;
    const QabObj kids = makeArray(doc);
    while (!entries.empty()) {
        const Run run = entries.first(std::min(most, entries.size()));
        const QabObj limits = makeArray(doc, {makeString(doc, run.front().name), makeString(doc, run.back().name)});
        const DictPair content =
            areLeaves ? DictPair{atom::Names, makePairs(doc, run)} : DictPair{atom::Kids, QDNameTreeBuild(doc, run)};
        append(kids, makeIndirectDict(doc, {{atom::Limits, limits}, content}));
        entries = entries.subspan(run.size());
    }
    return kids;
}

void storeTree(QDDoc doc, QUAtom name, Run entries) {
    const QabObj tree = makeIndirectDict(doc->objects, {{atom::Kids, QDNameTreeBuild(doc->objects, entries)}});
    QabDictPut(obtainDict(catalogOf(doc), atom::Names, Storage::Indirect), name, tree);
}

QabObj treeOf(QDDoc doc, QUAtom name) { return get(get(catalogOf(doc), atom::Names), name); }

}  // namespace

MergedNames mergeNamedDestinations(Insertion& insertion) {
    std::vector<QDNameEntry> source = QDNameTreeFlatten(treeOf(insertion.source, atom::Dests));
    if (source.empty()) return {};
    const QabObj oldTree = treeOf(insertion.destination, atom::Dests);
    auto& merged = insertion.destination->attachments.obtain<MergedTree>();
    const bool isInOrder = isDict(oldTree) && merged.tree == ObjKey(oldTree);
    const bool isExtended = isInOrder && source.size() * entriesRebuiltPerPut < merged.size;
    const std::vector<QDNameEntry> destination = isExtended ? std::vector<QDNameEntry>() : QDNameTreeFlatten(oldTree);
    MergedNames names = QDNameListMerge(source, merged, [&](std::string_view name) {
        return isExtended ? NameTree(oldTree).search(name).has_value() : holds(destination, name);
    });
    QDNameEntriesSort(source);
    copyEntries(insertion, source);
    for (const QDNameEntry& entry : source)
        anchorDestination(insertion, isDict(entry.value) ? get(entry.value, atom::D) : entry.value);

    if (isExtended) {
        for (const QDNameEntry& entry : source) NameTree(oldTree).put(entry.key, entry.value);
        merged.size += source.size();
        return names;
    }
    std::vector<QDNameEntry> all;
    std::ranges::merge(destination, source, std::back_inserter(all), {}, &QDNameEntry::name, &QDNameEntry::name);
    dismantle(oldTree);
    storeTree(insertion.destination, atom::Dests, all);
    merged.tree = ObjKey(treeOf(insertion.destination, atom::Dests));
    merged.size = all.size();
    return names;
}

void bringScripts(Insertion& insertion) {
    if (isDict(treeOf(insertion.destination, atom::JavaScript))) return;
    std::vector<QDNameEntry> scripts = QDNameTreeFlatten(treeOf(insertion.source, atom::JavaScript));
    if (scripts.empty()) return;
    copyEntries(insertion, scripts);
    storeTree(insertion.destination, atom::JavaScript, scripts);
}

}  // namespace nimbrel
