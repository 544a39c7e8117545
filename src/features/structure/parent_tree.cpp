#include "features/structure/parent_tree.h"

#include <algorithm>

#include "document/trees/sorted_tree.h"
#include "features/structure/conventions.h"

namespace nimbrel {
namespace {

QabObj validRootOf(QabObj object) {
    const QabObj root = treeRootOf(object);
    require(QDSTreeRootIsValid(root), error::BadStructure);
    return root;
}

/// The highest key of a tree that is in order; -1 when it is empty.
int32_t lastKeyOf(QDNumTree tree) {
    VisitedSet visited;
    QabObj node = tree;
    while (visited.insert(node) && lengthOf(get(node, atom::Kids)) > 0)
        node = at(get(node, atom::Kids), lengthOf(get(node, atom::Kids)) - 1);
    const QabObj pairs = get(node, atom::Nums);
    return lengthOf(pairs) < 2 ? -1 : asInt(at(pairs, lengthOf(pairs) / 2 * 2 - 2)).value_or(-1);
}

/// A key that is above all, whatever their order.
int32_t keyAbove(QDNumTree tree) {
    int64_t above = 0;
    NumberTree(tree).enumerate([&](QabObj key, QabObj) {
        above = std::max(above, int64_t(asInt(key).value_or(-1)) + 1);
        return true;
    });
    require(above < INT32_MAX, error::BadStructure);
    return int32_t(above);
}

}  // namespace

QDNumTree QDSGetParentTree(QabObj object) { return getDict(validRootOf(object), atom::ParentTree).value_or(nullObj); }

QabObj ParentTreeReader::find(int32_t key) {
    constexpr int mostSearches = 64;
    if (!index_) {
        if (++searches_ <= mostSearches)
            if (const auto entry = NumberTree(tree_).search(key)) return *entry;
        index_.emplace();
        NumberTree(tree_).enumerate([&](QabObj number, QabObj value) {
            if (const auto listed = asInt(number)) index_->emplace(*listed, value);
            return true;
        });
    }
    const auto found = index_->find(key);
    return found == index_->end() ? nullObj : found->second;
}

int32_t nextParentTreeKey(QabObj root) {
    if (!getDict(root, atom::ParentTree)) QabDictPut(root, atom::ParentTree, makeIndirectDict(QabObjGetDoc(root)));
    const QDNumTree tree = get(root, atom::ParentTree);
    const int32_t next = getInt(root, atom::ParentTreeNextKey).value_or(-1);
    const bool isFree = next >= 0 && next < INT32_MAX && next > lastKeyOf(tree) && !NumberTree(tree).search(next);
    return isFree ? next : keyAbove(tree);
}

int32_t takeParentTreeKey(QabObj object) {
    const QabObj root = validRootOf(object);
    const int32_t key = nextParentTreeKey(root);
    QabDictPut(root, atom::ParentTreeNextKey, makeInt(key + 1));
    return key;
}

}  // namespace nimbrel
