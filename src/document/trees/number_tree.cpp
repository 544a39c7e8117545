// The exported functions on number trees (ISO 32000-1, 7.9.7).
#include <nimbrel/notifications.h>
#include <nimbrel/trees.h>

#include "document/trees/sorted_tree.h"

using namespace nimbrel;

// An empty dictionary serves both kinds of tree; the first put gives it the entry for its own
// kind.
QDNumTree QDNumTreeNew(QDDoc doc) { return QDNameTreeNew(doc); }

QDNumTree QDNumTreeFromQabObj(QabObj object) { return isDict(object) ? object : nullObj; }

QabObj QDNumTreeGetQabObj(QDNumTree tree) { return tree; }

QUBool QDNumTreeIsValid(QDNumTree tree) { return QabObjGetType(tree) == QabDict; }

QUBool QDNumTreeGet(QDNumTree root, int32_t key, QabObj* value) {
    return guarded([&] {
        const NumberTree tree(root);
        std::optional<QabObj> found = tree.search(key);
        // The search above skips nodes whose limits exclude the key; this one also looks into
        // those, so wrong limits do not hide a key.
        if (!found) found = tree.searchEveryLeaf(key);
        if (found && value) *value = *found;
        return found.has_value();
    });
}

void QDNumTreePut(QDNumTree tree, int32_t key, QabObj value) {
    guarded([&] {
        NumberTree(tree).put(makeInt(key), value);
        Notify_PDNumTreeNumAdded(tree, key, value);
    });
}

void QDNumTreeRemove(QDNumTree tree, int32_t key) {
    guarded([&] {
        NumberTree(tree).remove(key);
        // A key that the tree does not hold is no error in itself, so this is sent then too,
        // unless the removal fails.
        Notify_PDNumTreeNumRemoved(tree, key);
    });
}

void QDNumTreeEnum(QDNumTree tree, QDTreeEnumProc proc, void* clientData) {
    if (!proc) return;
    guarded([&] {
        attempt([&] {
            NumberTree(tree).enumerate([&](QabObj key, QabObj value) {
                // Unlike in QDNameTreeEnum, the result of `proc` is ignored, so returning false
                // does not stop the walk.
                proc(key, value, clientData);
                return true;
            });
        });
    });
}

QUBool QDNumTreeEqual(QDNumTree first, QDNumTree second) {
    return valueOr(false, [&] { return NumberTree(first).equals(NumberTree(second)); });
}
