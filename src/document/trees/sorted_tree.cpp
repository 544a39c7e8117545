#include "document/trees/sorted_tree.h"

#include <algorithm>
#include <ranges>

#include "document/entries.h"
#include "support/call_bounds.h"
#include "support/files/waiting.h"

namespace nimbrel {
namespace {

/// A node is split before it gets more pairs or kids than this.
constexpr size_t fullNode = 64;  // given
constexpr size_t scannedLeafPairs = 8;

/// A node, and which of its kids the way down takes.
struct Step {
    QabObj node;
    size_t kid = 0;
};
/// From the root to a leaf.
using Path = std::vector<Step>;

enum Limit { Lower, Upper };

template <class Keys>
class Node {
public:
    using Key = typename Keys::Key;

    Node(QabObj dict) : dict_(dict) {}

    bool isLeaf() const { return isArray(pairs()); }
    QabObj pairs() const { return get(dict_, Keys::pairsEntry); }
    size_t pairCount() const { return lengthOf(pairs()) / 2; }
    std::optional<Key> key(size_t pair) const { return Keys::read(at(pairs(), 2 * pair)); }
    QabObj value(size_t pair) const { return at(pairs(), 2 * pair + 1); }

    QabObj kids() const { return get(dict_, atom::Kids); }
    size_t kidCount() const { return lengthOf(kids()); }
    QabObj kid(size_t index) const { return at(kids(), index); }

    /// A limit that is missing or unreadable excludes nothing.
    std::optional<Key> limit(Limit which) const { return Keys::read(at(get(dict_, atom::Limits), which)); }
    bool endsBefore(Key sought) const { return limit(Upper).value_or(sought) < sought; }
    bool mayHold(Key sought) const { return !endsBefore(sought) && limit(Lower).value_or(sought) <= sought; }

    /// The first pair whose key is not below the sought one.
    size_t lowerBound(Key sought) const {
        const auto positions = std::views::iota(size_t(0), pairCount());
        return std::ranges::partition_point(positions, [&](size_t pair) { return key(pair) < sought; }) -
               positions.begin();
    }

    /// A short leaf is scanned, which also finds keys that are out of order.
    std::optional<size_t> find(Key sought) const {
        if (pairCount() <= scannedLeafPairs) return findByScanning(sought);
        const size_t pair = lowerBound(sought);
        return pair < pairCount() && key(pair) == sought ? std::optional(pair) : std::nullopt;
    }

    std::optional<size_t> findByScanning(Key sought) const {
        const std::vector<QabObj> elements = elementsOf(pairs());
        for (size_t pair = 0; pair < elements.size() / 2; ++pair)
            if (Keys::read(elements[2 * pair]) == sought) return pair;
        return std::nullopt;
    }

    /// Makes the limits, if the node has any, those of what it now holds.
    void updateLimits() {
        const QabObj limits = get(dict_, atom::Limits);
        if (!isArray(limits)) return;
        for (const Limit which : {Lower, Upper}) {
            const size_t end = which == Lower ? 0 : (isLeaf() ? pairCount() : kidCount()) - 1;
            const std::optional<Key> actual = isLeaf() ? key(end) : Node(kid(end)).limit(which);
            if (actual && actual != limit(which)) QabArrayPut(limits, which, Keys::make(QabObjGetDoc(dict_), *actual));
        }
    }

    /// Widens the limits, if the node has any, to a key that it is going to hold.
    void admit(Key added) {
        const QabObj limits = get(dict_, atom::Limits);
        for (const Limit which : {Lower, Upper}) {
            const std::optional<Key> end = limit(which);
            if (end && (which == Lower ? added < *end : *end < added))
                QabArrayPut(limits, which, Keys::make(QabObjGetDoc(dict_), added));
        }
    }

    bool isFull() const { return (isLeaf() ? pairCount() : kidCount()) >= fullNode; }

    /// Moves the upper half of what the node holds into a new one, which becomes the kid `index` of its parent.
    QabObj splitOff(QabObj parentsKids, size_t index) {
        const QabDoc doc = QabObjGetDoc(dict_);
        const QabObj lower = get(dict_, contentEntry()), upper = makeArray(doc);
        const std::vector<QabObj> elements = elementsOf(lower);
        const size_t middle = elements.size() / 4 * 2;
        const QabObj lowerLimits = limitsOf(std::span(elements).first(middle));
        for (size_t i = middle; i < elements.size(); ++i) append(upper, makeInt(0));
        const QabObj node = makeIndirectDict(
            doc, {{contentEntry(), upper}, {atom::Limits, limitsOf(std::span(elements).subspan(middle))}});
        if (!has(dict_, atom::Limits)) QabDictPut(dict_, atom::Limits, makeArray(doc));
        QabArrayInsert(parentsKids, int32_t(index), node);
        // From here on nothing takes memory, so no pair gets lost.
        QabDictPut(dict_, atom::Limits, lowerLimits);
        for (size_t i = elements.size(); i-- > middle;) {
            QabArrayRemoveNth(lower, int32_t(i));
            QabArrayPut(upper, int32_t(i - middle), elements[i]);
        }
        return node;
    }

    /// Puts what the root holds into a node of its own, which can be split.
    void deepen() {
        const QabDoc doc = QabObjGetDoc(dict_);
        const QUAtom entry = contentEntry();
        const QabObj content = get(dict_, entry);
        const QabObj node = makeIndirectDict(doc, {{entry, makeInt(0)}, {atom::Limits, limitsOf(elementsOf(content))}});
        QabDictPut(dict_, atom::Kids, makeArray(doc, {node}));
        if (entry != atom::Kids) QabDictRemove(dict_, entry);
        QabDictPut(node, entry, content);
    }

private:
    QUAtom contentEntry() const { return isLeaf() ? Keys::pairsEntry : atom::Kids; }

    /// The limits of a node that holds some of this one's elements.
    QabObj limitsOf(std::span<const QabObj> elements) const {
        const QabDoc doc = QabObjGetDoc(dict_);
        const QabObj limits = makeArray(doc);
        for (const Limit which : {Lower, Upper}) {
            const size_t last = isLeaf() ? elements.size() / 2 * 2 - 2 : elements.size() - 1;
            const QabObj end = elements[which == Lower ? 0 : last];
            const std::optional<Key> key = isLeaf() ? Keys::read(end) : Node(end).limit(which);
            if (key) QabArrayPut(limits, which, Keys::make(doc, *key));
        }
        return limits;
    }

    QabObj dict_;
};

/// Walks depth first through the nodes that `admits`, until `stopAt` accepts a leaf. Empty when it accepts none.
template <class Keys, class Admits, class StopAt>
Path findLeaf(QabObj root, Admits admits, StopAt stopAt) {
    // Kids may be an indirect array that direct nodes share, so it is the arrays that are entered only once.
    VisitedSet visited;
    Path path;
    for (QabObj next = root;;) {
        checkTime();  // Without limits, each search may visit all nodes.
        const Node<Keys> node(next);
        if (admits(node) && visited.insert(node.isLeaf() ? node.pairs() : node.kids())) {
            path.push_back({next});
            if (node.isLeaf() && stopAt(node)) return path;
            if (node.isLeaf()) path.back().kid = node.kidCount();
        } else if (!path.empty()) {
            ++path.back().kid;
        }

        while (!path.empty() && path.back().kid >= Node<Keys>(path.back().node).kidCount()) {
            path.pop_back();
            if (!path.empty()) ++path.back().kid;
        }
        if (path.empty()) return path;
        next = Node<Keys>(path.back().node).kid(path.back().kid);
    }
}

constexpr auto everyNode = [](const auto&) { return true; };

template <class Keys, class Admits>
std::optional<QabObj> searchLeaves(QabObj root, typename Keys::Key key, Admits admits) {
    std::optional<QabObj> value;
    findLeaf<Keys>(root, admits, [&](const Node<Keys>& leaf) {
        if (const auto pair = leaf.find(key)) value = leaf.value(*pair);
        return value.has_value();
    });
    return value;
}

/// Splits the full node at the end of a path, and lets the path go on to the half where the key belongs.
template <class Keys>
void splitEndOf(Path& path, typename Keys::Key key) {
    Node<Keys> node(path.back().node);
    if (path.size() == 1) return node.deepen();
    Step& parent = path[path.size() - 2];
    const QabObj upper = node.splitOff(Node<Keys>(parent.node).kids(), parent.kid + 1);
    if (!node.endsBefore(key)) return;
    ++parent.kid;
    path.back().node = upper;
}

/// The way to the leaf where a key belongs. Full nodes are split on the way, so there is always room for one half more.
template <class Keys>
Path descendForPut(QabObj root, typename Keys::Key key) {
    VisitedSet visited;
    for (Path path = {{root}};;) {
        require(visited.insert(path.back().node), error::InvalidObject);
        if (Node<Keys>(path.back().node).isFull()) splitEndOf<Keys>(path, key);
        const Node<Keys> node(path.back().node);
        if (!node.isLeaf() && node.kidCount() == 0) {
            QabDictRemove(path.back().node, atom::Kids);
            QabDictPut(path.back().node, Keys::pairsEntry, QabNewArray(QabObjGetDoc(root), Keys::indirectRootPairs, 0));
        }
        if (node.isLeaf()) return path;

        size_t& kid = path.back().kid;
        // Most keys are put behind all others.
        if (node.kidCount() > 1 && Node<Keys>(node.kid(node.kidCount() - 2)).endsBefore(key)) kid = node.kidCount() - 1;
        while (kid + 1 < node.kidCount() && Node<Keys>(node.kid(kid)).endsBefore(key)) ++kid;
        path.push_back({node.kid(kid)});
    }
}

template <class Keys>
void updateLimitsAlong(const Path& path) {
    for (const Step& step : path | std::views::reverse) Node<Keys>(step.node).updateLimits();
}

/// Takes a leaf that has lost its last pair out of the tree, with the ancestors that hold nothing else.
template <class Keys>
void pruneEmptyLeaf(Path& path) {
    const QabObj root = path.front().node;
    do path.pop_back();
    while (!path.empty() && Node<Keys>(path.back().node).kidCount() == 1);

    if (!path.empty()) return QabArrayRemoveNth(Node<Keys>(path.back().node).kids(), int32_t(path.back().kid));
    for (const QUAtom entry : {atom::Kids, atom::Limits, Keys::pairsEntry}) QabDictRemove(root, entry);
}

}  // namespace

template <class Keys>
std::optional<QabObj> SortedTree<Keys>::search(Key key) const {
    return searchLeaves<Keys>(root_, key, [&](const Node<Keys>& node) { return node.mayHold(key); });
}

template <class Keys>
std::optional<QabObj> SortedTree<Keys>::searchEveryLeaf(Key key) const {
    return searchLeaves<Keys>(root_, key, everyNode);
}

template <class Keys>
bool SortedTree<Keys>::enumerate(const std::function<bool(QabObj, QabObj)>& visit) const {
    const auto stopsIn = [&](const Node<Keys>& leaf) {
        const std::vector<QabObj> elements = elementsOf(leaf.pairs());
        for (size_t i = 0; i + 1 < elements.size(); i += 2)
            if (!visit(elements[i], elements[i + 1])) return true;
        return false;
    };
    return findLeaf<Keys>(root_, everyNode, stopsIn).empty();
}

template <class Keys>
bool SortedTree<Keys>::equals(const SortedTree& other) const {
    const auto pairsIn = [](const SortedTree& tree) {
        std::vector<std::pair<std::optional<Key>, ObjKey>> pairs;
        tree.enumerate([&](QabObj key, QabObj value) {
            pairs.emplace_back(Keys::read(key), ObjKey(value));
            return true;
        });
        return pairs;
    };
    return QabObjGetDoc(root_) == QabObjGetDoc(other.root_) && pairsIn(*this) == pairsIn(other);
}

template <class Keys>
void SortedTree<Keys>::put(QabObj keyObject, QabObj value) {
    const std::optional<Key> key = Keys::read(keyObject);
    require(key.has_value(), Keys::wrongKind);
    const Path path = descendForPut<Keys>(root_, *key);
    const Node<Keys> leaf(path.back().node);
    if (const auto pair = leaf.findByScanning(*key)) return QabArrayPut(leaf.pairs(), int32_t(2 * *pair + 1), value);

    // First, since a pair beyond the limits would not be found.
    for (const Step& step : path) Node<Keys>(step.node).admit(*key);
    const auto position = int32_t(2 * leaf.lowerBound(*key));
    QabArrayInsert(leaf.pairs(), position, keyObject);
    ScopeExit keepPairsWhole([&] { QabArrayRemoveNth(leaf.pairs(), position); });
    QabArrayInsert(leaf.pairs(), position + 1, value);
    keepPairsWhole.dismiss();
    updateLimitsAlong<Keys>(path);
}

template <class Keys>
QabObj SortedTree<Keys>::remove(Key key) {
    std::optional<size_t> pair;
    Path path = findLeaf<Keys>(
        root_, [&](const Node<Keys>& node) { return node.mayHold(key); },
        [&](const Node<Keys>& leaf) {
            pair = leaf.find(key);
            if (!pair) pair = leaf.findByScanning(key);
            return pair.has_value();
        });
    if (!pair) {
        requireComplete();
        return nullObj;
    }

    const Node<Keys> leaf(path.back().node);
    const QabObj removed = at(leaf.pairs(), 2 * *pair);
    QabArrayRemoveNth(leaf.pairs(), int32_t(2 * *pair + 1));
    QabArrayRemoveNth(leaf.pairs(), int32_t(2 * *pair));
    if (leaf.pairCount() == 0) pruneEmptyLeaf<Keys>(path);
    updateLimitsAlong<Keys>(path);
    return removed;
}

template <class Keys>
void SortedTree<Keys>::removeAll(const std::unordered_set<Key>& keys) {
    constexpr size_t few = 8;
    if (keys.size() <= few) {
        for (const Key key : keys) remove(key);
        return;
    }
    // The first key of each leaf goes the ordinary way, which corrects the limits and takes out leaves that are empty.
    std::vector<Key> firstKeys;
    findLeaf<Keys>(root_, everyNode, [&](const Node<Keys>& leaf) {
        std::vector<bool> keep(2 * leaf.pairCount(), true);
        bool isFirst = true;
        for (size_t pair = 0; pair < leaf.pairCount(); ++pair) {
            const std::optional<Key> key = leaf.key(pair);
            if (!key || !keys.contains(*key)) continue;
            if (std::exchange(isFirst, false))
                firstKeys.push_back(*key);
            else
                keep[2 * pair] = keep[2 * pair + 1] = false;
        }
        keepElements(leaf.pairs(), keep);
        return false;
    });
    for (const Key key : firstKeys) remove(key);
}

template class SortedTree<NameKeys>;
template class SortedTree<NumberKeys>;

}  // namespace nimbrel
