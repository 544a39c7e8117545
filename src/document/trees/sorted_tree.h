// What name trees and number trees share (ISO 32000-1, 7.9.6 and 7.9.7).
#pragma once

#include <functional>
#include <unordered_set>

#include "objects/access.h"
#include "support/atoms.h"
#include "support/error.h"

namespace nimbrel {

struct NameKeys {
    using Key = std::string_view;
    static constexpr QUAtom pairsEntry = atom::Names;
    static constexpr bool indirectRootPairs = false;
    static constexpr QUErrorCode wrongKind = error::ExpectedString;

    /// Some programs write names where the strings belong.
    static std::optional<Key> read(QabObj key) {
        const auto name = asName(key);
        return name ? atomName(*name) : asString(key);
    }
    static QabObj make(QabDoc doc, Key key) { return makeString(doc, key); }
};

struct NumberKeys {
    using Key = int32_t;
    static constexpr QUAtom pairsEntry = atom::Nums;
    static constexpr bool indirectRootPairs = true;
    static constexpr QUErrorCode wrongKind = error::ExpectedNumber;

    static std::optional<Key> read(QabObj key) { return asInt(key); }
    static QabObj make(QabDoc, Key key) { return makeInt(key); }
};

/// Files may have trees of any depth, so nothing here recurses.
template <class Keys>
class SortedTree {
public:
    using Key = typename Keys::Key;

    explicit SortedTree(QabObj root) : root_(root) {}

    /// Trusts the limits and the order of the keys, so in a damaged tree it may miss a key.
    std::optional<QabObj> search(Key key) const;
    /// Looks into every leaf, whatever the limits say.
    std::optional<QabObj> searchEveryLeaf(Key key) const;

    /// Visits the pairs in order until `visit` answers false, and then answers false too.
    bool enumerate(const std::function<bool(QabObj key, QabObj value)>& visit) const;
    /// Whether both belong to one document and hold equal keys with the very same values.
    bool equals(const SortedTree& other) const;

    void put(QabObj key, QabObj value);
    /// Returns the key that was taken out, or null.
    QabObj remove(Key key);
    /// For many keys, it passes over the whole tree once.
    void removeAll(const std::unordered_set<Key>& keys);

private:
    QabObj root_;
};

using NameTree = SortedTree<NameKeys>;
using NumberTree = SortedTree<NumberKeys>;

}  // namespace nimbrel
