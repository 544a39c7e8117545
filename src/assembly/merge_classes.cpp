/*
 * Copies class and role entries from a source structure root to a destination root, both through
 * one shared walk over the source's map. A class whose name already stands for something else goes
 * in under a numbered name, which the returned ClassNames records. Elements get those names
 * through rename, so the class maps have to be merged first.
 */
#include "assembly/merge_classes.h"

#include "document/entries.h"
#include "objects/same_content.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

/// The name under which a map has the class, or the first that is free for it: "Quote", "Quote+1", "Quote+2"...
QUAtom nameFor(QabObj map, const DictPair& entry, ContentComparison& comparison) {
    QUAtom name = entry.key;
    // An equal entry ends the search too. If "Quote" holds something else and "Quote+1" holds the
    // same content as the entry, the result is "Quote+1", and the caller then stores nothing new.
    for (int number = 1; has(map, name) && !comparison.areEqual(entry.value, get(map, name)); ++number) {
        checkTime();
        name = atomOf(std::string(atomName(entry.key)) + "+" + std::to_string(number));
    }
    return name;
}

/// One entry that cannot be copied does not keep the others from it.
template <class Merge>
void QDStructMapMerge(QabObj sourceRoot, QabObj root, QUAtom key, Merge merge) {
    const auto source = getDict(sourceRoot, key);
    if (!source) return;
    const QabObj map = obtainDict(root, key, Storage::Indirect);
    for (const DictPair& entry : pairsOf(*source)) attempt([&] { merge(map, entry); });
}

}  // namespace

QabObj ClassNames::rename(QabDoc doc, QabObj classes) const {
    const auto renamed = [&](QabObj name) {
        const auto found = newNames_.find(asName(name).value_or(QUAtomNull));
        return found == newNames_.end() ? name : makeName(found->second);
    };
    if (isName(classes)) return renamed(makeName(*asName(classes)));
    const QabObj copy = makeArray(doc);
    // The order is kept, so a revision number still follows its class. Elements that are neither
    // names nor integers are dropped.
    for (const QabObj element : elementsOf(classes)) {
        if (const auto name = asName(element)) append(copy, renamed(makeName(*name)));
        if (const auto revision = asInt(element)) append(copy, makeInt(*revision));
    }
    return copy;
}

ClassNames mergeClassMap(Insertion& insertion, QabObj sourceRoot, QabObj root) {
    ClassNames names;
    ContentComparison comparison;
    QDStructMapMerge(sourceRoot, root, atom::ClassMap, [&](QabObj map, const DictPair& entry) {
        const QUAtom name = nameFor(map, entry, comparison);
        if (!has(map, name)) QabDictPut(map, name, QDObjDeepCopy(insertion.copies, entry.value));
        if (name != entry.key) names.add(entry.key, name);
    });
    return names;
}

void mergeRoleMap(Insertion& insertion, QabObj sourceRoot, QabObj root) {
    QDStructMapMerge(sourceRoot, root, atom::RoleMap, [&](QabObj map, const DictPair& entry) {
        if (!has(map, entry.key)) QabDictPut(map, entry.key, QDObjDeepCopy(insertion.copies, entry.value));
    });
}

}  // namespace nimbrel
