// The tree that leads from content back to the elements that hold it (ISO 32000-1, 14.7.4.4).
#pragma once

#include <nimbrel/trees.h>

#include <optional>
#include <unordered_map>

namespace nimbrel {

/// The parent tree of the object's document, or the null object. Fails when the document has no structure tree.
QDNumTree QDSGetParentTree(QabObj object);

/// Looks many keys up, also in a tree that is out of order.
class ParentTreeReader {
public:
    /// Any object may stand for a tree without entries.
    explicit ParentTreeReader(QabObj tree) : tree_(tree) {}

    /// The null object for a key that is not there.
    QabObj find(int32_t key);

private:
    QabObj tree_;
    int searches_ = 0;
    /// Made after some searches, each of which may visit a whole tree that states no limits, or for the first key that
    /// the order of the tree does not lead to.
    std::optional<std::unordered_map<int32_t, QabObj>> index_;
};

/// The key for the next entry of the root's parent tree, which is made if need be.
int32_t nextParentTreeKey(QabObj root);

/// Takes that key for an object's document.
int32_t takeParentTreeKey(QabObj object);

}  // namespace nimbrel
