/*
 * Walks from the structure tree root through dictionaries and arrays, and notes the number of each
 * indirect object that it accepts as structure. Only five entries of the root are followed. An
 * explicit list of pending objects takes the place of recursion, so deep trees do not use up the
 * call stack.
 */
#include "features/structure/structure_objects.h"

#include "document/document.h"
#include "features/structure/conventions.h"

namespace nimbrel {
namespace {

/// These entries lead out of the structure, to the content that it describes.
bool namesContent(QUAtom key) { return key == atom::Obj || key == atom::Pg || key == atom::StmOwn; }

bool canBeStructure(QabObj object) {
    return !isNull(object) && !isStream(object) && getName(object, atom::Type) != atom::Page;
}

void QDSObjSetMarkReachable(StructureObjects& set, QabObj start) {
    std::vector<QabObj> pending = {start};
    while (!pending.empty()) {
        const QabObj object = pending.back();
        pending.pop_back();
        if (!canBeStructure(object)) continue;
        // Direct objects have no number to note, but are searched all the same. A known number
        // ends the path, which also breaks cycles.
        if (QabObjIsIndirect(object) && !set.insert(QabObjGetID(object))) continue;
        for (const auto [key, value] : pairsOf(object))
            if (!namesContent(key)) pending.push_back(value);
        for (const QabObj element : elementsOf(object)) pending.push_back(element);
    }
}

StructureObjects collectObjects(QDDoc doc) {
    const QabObj root = get(catalogOf(doc), atom::StructTreeRoot);
    StructureObjects set(QabDocGetObjCount(doc->objects));
    if (!QDSTreeRootIsValid(root)) return set;

    // Elements lead back to the root through P. Being a member already, it stops the walk there,
    // before its other entries are followed.
    if (QabObjIsIndirect(root)) set.insert(QabObjGetID(root));
    for (const QUAtom key : {atom::RoleMap, atom::ClassMap, atom::K, atom::ParentTree, atom::IDTree}) {
        const QabObj entry = get(root, key);
        if (isDict(entry) || (key == atom::K && isArray(entry))) QDSObjSetMarkReachable(set, entry);
    }
    return set;
}

}  // namespace

std::optional<StructureObjects> QDSTreeCollectObjects(QDDoc doc) noexcept {
    return valueOr(std::optional<StructureObjects>(), [&] { return collectObjects(doc); });
}

}  // namespace nimbrel
