/*
 * Finds entries of the parent tree by key and chooses keys for new ones. The root's
 * ParentTreeNextKey is only a hint, which is checked against the tree before use, as a file may
 * state one that is taken. Asking for the next key stores nothing unless the tree has to be made,
 * so the same key comes back until an entry is added or takeParentTreeKey moves the hint on.
 */
#include "features/structure/parent_tree.h"

#include <nimbrel/pages.h>

#include <algorithm>

#include "document/document.h"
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
    // The set ends the descent when a damaged tree leads back to a node that was passed.
    while (visited.insert(node) && lengthOf(get(node, atom::Kids)) > 0)
        node = at(get(node, atom::Kids), lengthOf(get(node, atom::Kids)) - 1);
    const QabObj pairs = get(node, atom::Nums);
    // Rounds down to whole pairs: of 5 items, 5 / 2 * 2 - 2 = 2 is the key of the second pair, and
    // the stray fifth item is passed over.
    return lengthOf(pairs) < 2 ? -1 : asInt(at(pairs, lengthOf(pairs) / 2 * 2 - 2)).value_or(-1);
}

/// A key that is above all, whatever their order.
int32_t keyAbove(QDNumTree tree) {
    int64_t above = 0;
    NumberTree(tree).enumerate([&](QabObj key, QabObj) {
        // 64 bits have room for the successor of INT32_MAX, which the check below refuses.
        above = std::max(above, int64_t(asInt(key).value_or(-1)) + 1);
        return true;
    });
    require(above < INT32_MAX, error::BadStructure);
    return int32_t(above);
}

/// A key that is above those which pages and annotations have kept from a structure that the document has lost.
int32_t keyAboveFormerOnes(QDDoc doc) {
    int64_t above = 0;
    const auto pass = [&](QabObj holder, QUAtom entry) {
        above = std::max(above, int64_t(getInt(holder, entry).value_or(-1)) + 1);
    };
    VisitedSet lists;
    for (int32_t number = 0, count = doc ? QDDocGetNumPages(doc) : 0; number < count; ++number) {
        const QabObj page = valueOr(nullObj, [&] { return QDDocGetPageObjByNum(doc, number); });
        pass(page, atom::StructParents);
        const QabObj annots = get(page, atom::Annots);
        if (!lists.insert(annots)) continue;
        for (const QabObj annot : elementsOf(annots)) pass(annot, atom::StructParent);
    }
    return above < INT32_MAX ? int32_t(above) : 0;
}

}  // namespace

QDNumTree QDSGetParentTree(QabObj object) { return getDict(validRootOf(object), atom::ParentTree).value_or(nullObj); }

QabObj ParentTreeReader::find(int32_t key) {
    constexpr int mostSearches = 64;
    if (!index_) {
        // The first miss, or the 65th lookup, reads the whole tree into the index. From then on,
        // changes to the tree go unnoticed.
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
    if (!getDict(root, atom::ParentTree)) {
        const QabDoc doc = QabObjGetDoc(root);
        const int32_t noted = getInt(root, atom::ParentTreeNextKey).value_or(0);
        const int32_t unused = std::max(noted, keyAboveFormerOnes(QabDocGetClientDoc(doc)));
        QabDictPut(root, atom::ParentTreeNextKey, makeInt(unused));
        QabDictPut(root, atom::ParentTree, makeIndirectDict(doc));
    }
    const QDNumTree tree = get(root, atom::ParentTree);
    const int32_t next = getInt(root, atom::ParentTreeNextKey).value_or(-1);
    // A hint of 7 passes when the last key is 6. A hint of 5 does not, so the whole tree is read,
    // which gives 7 if 6 is the highest key.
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
