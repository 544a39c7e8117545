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

}  // namespace

QDNumTree QDSGetParentTree(QabObj object) { return getDict(validRootOf(object), atom::ParentTree).value_or(nullObj); }

int32_t keyAbove(QDNumTree tree) {
    int64_t above = 0;
    NumberTree(tree).enumerate([&](QabObj key, QabObj) {
        above = std::max(above, int64_t(asInt(key).value_or(-1)) + 1);
        return true;
    });
    require(above < INT32_MAX, error::BadStructure);
    return int32_t(above);
}

int32_t takeParentTreeKey(QabObj object) {
    const QabObj root = validRootOf(object);
    if (!getDict(root, atom::ParentTree)) QabDictPut(root, atom::ParentTree, makeIndirectDict(QabObjGetDoc(root)));
    const QDNumTree tree = get(root, atom::ParentTree);

    int32_t key = getInt(root, atom::ParentTreeNextKey).value_or(-1);
    const bool isFree = key >= 0 && key < INT32_MAX && !NumberTree(tree).search(key);
    if (!isFree) key = keyAbove(tree);
    QabDictPut(root, atom::ParentTreeNextKey, makeInt(key + 1));
    return key;
}

}  // namespace nimbrel
