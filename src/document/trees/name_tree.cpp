// The exported functions on name trees (ISO 32000-1, 7.9.6).
#include <nimbrel/notifications.h>
#include <nimbrel/trees.h>

#include "document/document.h"
#include "document/entries.h"
#include "document/trees/sorted_tree.h"
#include "support/text/pdf_text.h"

namespace nimbrel {
namespace {

std::string_view keyOf(const char* bytes, int32_t length) {
    // A null pointer is accepted for an empty key alone.
    require(length >= 0 && (bytes || length == 0));
    return {bytes, size_t(length)};
}

/// Finds a key that is out of place, or else the first that spells the same text in another encoding.
std::optional<QabObj> searchExhaustively(const NameTree& tree, std::string_view sought) {
    const std::u16string soughtText = decodePdfText(sought).unicode;
    std::optional<QabObj> found;
    tree.enumerate([&](QabObj key, QabObj value) {
        const std::optional<std::string_view> bytes = NameKeys::read(key);
        // An exact match replaces an earlier match by text and ends the walk; among matches by
        // text the first is kept. If the byte 41 (hex) is sought, a key FE FF 00 41 matches by
        // text, as both decode to "A".
        if (bytes == sought || (bytes && !found && decodePdfText(*bytes).unicode == soughtText)) found = value;
        return bytes != sought;
    });
    return found;
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QDNameTree QDDocGetNameTree(QDDoc doc, QUAtom name) {
    return guarded([&] { return valueOr(nullObj, [&] { return get(get(catalogOf(doc), atom::Names), name); }); });
}

QDNameTree QDDocCreateNameTree(QDDoc doc, QUAtom name) {
    return valueOr(nullObj, [&] {
        return obtainDict(obtainDict(catalogOf(doc), atom::Names, Storage::Indirect), name, Storage::Indirect);
    });
}

void QDDocRemoveNameTree(QDDoc doc, QUAtom name) {
    attempt([&] { QabDictRemove(get(catalogOf(doc), atom::Names), name); });
}

QDNameTree QDNameTreeNew(QDDoc doc) {
    // The new tree is not entered in the catalog; that is left to the caller.
    return guarded([&] { return makeIndirectDict(QDDocGetQabDoc(doc)); });
}

QDNameTree QDNameTreeFromQabObj(QabObj object) { return object; }

QabObj QDNameTreeGetQabObj(QDNameTree tree) { return tree; }

QUBool QDNameTreeIsValid(QDNameTree tree) { return QabObjGetType(tree) == QabDict; }

QUBool QDNameTreeGet(QDNameTree root, const char* key, int32_t length, QabObj* value) {
    return guarded([&] {
        const NameTree tree(root);
        std::optional<QabObj> found = tree.search(keyOf(key, length));
        // The first search goes by the limits of the nodes. This one ends early at an exact match
        // alone, so a key that is absent costs a walk through the whole tree.
        if (!found) found = searchExhaustively(tree, keyOf(key, length));
        if (found && value) *value = *found;
        return found.has_value();
    });
}

QabObj QDNameTreeLookup(QDNameTree tree, const char* key, int32_t length) {
    // Stays null if nothing is found, since QDNameTreeGet writes the value on success alone.
    QabObj value = nullObj;
    QDNameTreeGet(tree, key, length, &value);
    return value;
}

void QDNameTreePut(QDNameTree tree, QabObj key, QabObj value) {
    guarded([&] {
        require(isString(key), error::ExpectedString);
        NameTree(tree).put(key, value);
        // Sent after the tree has changed, so a failed put announces nothing. It is also sent when
        // put has just replaced the value of an existing key.
        Notify_PDNameTreeNameAdded(tree, key, value);
    });
}

void QDNameTreeRemove(QDNameTree tree, const char* key, int32_t length) {
    // The notification carries the key object that the tree held, or null if there was no such
    // key.
    guarded([&] { Notify_PDNameTreeNameRemoved(tree, NameTree(tree).remove(keyOf(key, length))); });
}

QUBool QDNameTreeEnum(QDNameTree tree, QDTreeEnumProc proc, void* clientData) {
    return guarded([&] {
        // True means that the walk was completed. A null `proc` counts as that; a `proc` that
        // returns false ends the walk and makes the result false.
        return !proc ||
               NameTree(tree).enumerate([&](QabObj key, QabObj value) { return proc(key, value, clientData); });
    });
}

QUBool QDNameTreeEqual(QDNameTree first, QDNameTree second) {
    // Equal trees belong to the same document and list the same keys and values in the same order;
    // how they are divided into nodes does not matter. A failure counts as unequal.
    return valueOr(false, [&] { return NameTree(first).equals(NameTree(second)); });
}

void QDNameTreeNotifyNameAdded(QDNameTree tree, QabObj key, QabObj value) {
    Notify_PDNameTreeNameAdded(tree, key, value);
}

void QDNameTreeNotifyNameRemoved(QDNameTree tree, QabObj key) { Notify_PDNameTreeNameRemoved(tree, key); }
