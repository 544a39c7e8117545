#include "assembly/named_destinations.h"

#include <nimbrel/actions.h>

#include <algorithm>
#include <optional>
#include <unordered_set>

#include "document/entries.h"
#include "document/trees/sorted_tree.h"
#include "objects/copy.h"
#include "support/format.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

constexpr size_t namesPerLeaf = 64;
constexpr size_t namesPerBranch = 8192;

struct QDNameEntry {
    std::string name;
    QabObj value;
    bool isFromSource;
};

/// The entries of a tree; of those that share a name, only the first, which is the one that look-ups find.
std::vector<QDNameEntry> QDNameTreeFlatten(QabObj tree, bool isFromSource) {
    std::vector<QDNameEntry> entries;
    std::unordered_set<std::string> names;
    NameTree(tree).enumerate([&](QabObj key, QabObj value) {
        const std::optional<std::string_view> name = asString(key);
        require(name.has_value(), error::ExpectedString);
        if (names.emplace(*name).second) entries.push_back({std::string(*name), value, isFromSource});
        return true;
    });
    return entries;
}

/// The name with a number behind it, in the encoding of the name.
std::string numbered(const std::string& name, int number) {
    const std::string suffix = formatted(".%03d", number);
    return name + (QUIsUnicodeBOM(name) ? unitsToBytes(std::u16string(suffix.begin(), suffix.end())) : suffix);
}

/// Renames the source's entries whose names the destination has.
DestinationNames makeUnique(std::vector<QDNameEntry>& source, const std::vector<QDNameEntry>& destination) {
    std::unordered_set<std::string> reserved, taken;
    for (const QDNameEntry& entry : destination) reserved.insert(entry.name);
    taken = reserved;
    for (const QDNameEntry& entry : source) taken.insert(entry.name);

    DestinationNames names;
    for (QDNameEntry& entry : source) {
        std::string name = entry.name;
        if (reserved.contains(name))
            for (int number = 1; !taken.insert(name = numbered(entry.name, number)).second;) ++number;
        names.emplace(std::exchange(entry.name, name), name);
    }
    return names;
}

class TreeBuilder {
public:
    explicit TreeBuilder(Insertion& insertion) : insertion_(insertion), doc_(insertion.destination->objects) {}

    QabObj QDNameTreeBuild(std::vector<QDNameEntry> entries) {
        std::ranges::sort(entries, {}, &QDNameEntry::name);
        return makeIndirectDict(doc_, {{atom::Kids, makeKids(entries)}});
    }

private:
    using Run = std::span<const QDNameEntry>;

    QabObj makeKids(Run entries) {
        const bool areLeaves = entries.size() <= namesPerBranch;
        const size_t most = areLeaves ? namesPerLeaf : namesPerBranch;
        const QabObj kids = makeArray(doc_);
        while (!entries.empty()) {
            const Run run = entries.first(std::min(most, entries.size()));
            const QabObj limits =
                makeArray(doc_, {makeString(doc_, run.front().name), makeString(doc_, run.back().name)});
            const DictPair content =
                areLeaves ? DictPair{atom::Names, makePairs(run)} : DictPair{atom::Kids, makeKids(run)};
            append(kids, makeIndirectDict(doc_, {{atom::Limits, limits}, content}));
            entries = entries.subspan(run.size());
        }
        return kids;
    }

    QabObj makePairs(Run entries) {
        const QabObj pairs = makeArray(doc_);
        for (const QDNameEntry& entry : entries) {
            append(pairs, makeString(doc_, entry.name));
            append(pairs, entry.isFromSource ? QDObjDeepCopy(insertion_.copies, entry.value)
                                             : QabObjCopyDirect(doc_, entry.value));
        }
        return pairs;
    }

    Insertion& insertion_;
    QabDoc doc_;
};

void storeTree(Insertion& insertion, QUAtom name, std::vector<QDNameEntry> entries) {
    const QabObj tree = TreeBuilder(insertion).QDNameTreeBuild(std::move(entries));
    QabDictPut(obtainDict(catalogOf(insertion.destination), atom::Names, Storage::Indirect), name, tree);
}

QabObj treeOf(QDDoc doc, QUAtom name) { return get(get(catalogOf(doc), atom::Names), name); }

/// What the names of a document's destinations stand for.
class DestinationLookup {
public:
    explicit DestinationLookup(QDDoc doc) : doc_(doc) {}

    QDViewDest find(QabObj name) {
        const auto key = asName(name);
        const QabObj value = key ? get(get(catalogOf(doc_), atom::Dests), *key) : lookUp(*asString(name));
        return isArray(value) || isDict(value) ? QDViewDestResolve(value, doc_) : nullObj;
    }

private:
    /// A few look-ups are fastest in the tree. Many would take too long in a tree that is out of order.
    QabObj lookUp(std::string_view name) {
        constexpr int lookUpsInTree = 32;
        if (!index_ && lookUps_++ < lookUpsInTree)
            if (const auto found = NameTree(treeOf(doc_, atom::Dests)).search(name)) return *found;
        if (!index_) buildIndex();
        const auto found = index_->find(decodePdfText(name).unicode);
        return found == index_->end() ? nullObj : found->second;
    }

    /// By text, since a link may spell a name in another encoding.
    void buildIndex() {
        index_.emplace();
        NameTree(treeOf(doc_, atom::Dests)).enumerate([&](QabObj key, QabObj value) {
            if (const auto name = asString(key)) index_->emplace(decodePdfText(*name).unicode, value);
            return true;
        });
    }

    QDDoc doc_;
    int lookUps_ = 0;
    std::optional<std::unordered_map<std::u16string, QabObj>> index_;
};

/// A destination is an array, in which the page or the structure element comes first.
QabObj copyIfCarried(Insertion& insertion, QabObj destination) {
    const bool isCarried = !isNull(insertion.copies.find(at(destination, 0)));
    return isCarried ? QDObjDeepCopy(insertion.copies, destination) : nullObj;
}

}  // namespace

DestinationNames mergeNamedDestinations(Insertion& insertion) {
    std::vector<QDNameEntry> source = QDNameTreeFlatten(treeOf(insertion.source, atom::Dests), /*isFromSource=*/true);
    if (source.empty()) return {};
    std::vector<QDNameEntry> all =
        QDNameTreeFlatten(treeOf(insertion.destination, atom::Dests), /*isFromSource=*/false);
    DestinationNames names = makeUnique(source, all);
    std::ranges::move(source, std::back_inserter(all));
    storeTree(insertion, atom::Dests, std::move(all));
    return names;
}

void bringScripts(Insertion& insertion) {
    if (isDict(treeOf(insertion.destination, atom::JavaScript))) return;
    std::vector<QDNameEntry> scripts =
        QDNameTreeFlatten(treeOf(insertion.source, atom::JavaScript), /*isFromSource=*/true);
    if (!scripts.empty()) storeTree(insertion, atom::JavaScript, std::move(scripts));
}

void closeLinks(Insertion& insertion, const DestinationNames& names) {
    const QabDoc doc = insertion.destination->objects;
    DestinationLookup destinations(insertion.source);
    const auto placeOf = [&](const OpenLink& link) {
        if (link.key == "SE"_atom) return insertion.copies.find(link.value);
        if (link.key == "SD"_atom) return copyIfCarried(insertion, link.value);
        const auto name = names.find(std::string(asString(link.value).value_or("")));
        if (isString(link.value) && name != names.end()) return makeString(doc, name->second);
        return copyIfCarried(insertion, destinations.find(link.value));
    };
    // Copying a destination may add to the links.
    for (size_t index = 0; index < insertion.copies.openLinks.size(); ++index) {
        const OpenLink link = insertion.copies.openLinks[index];
        QabDictPut(link.holder, link.key, placeOf(link));
    }
    insertion.copies.openLinks.clear();
}

}  // namespace nimbrel
