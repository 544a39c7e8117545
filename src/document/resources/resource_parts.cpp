/*
 * Walks the objects that resources lead to and sorts them into what a copy must duplicate and what
 * it may share. partsOf does the sorting; ownCopyOf enters the shared parts in the copy table as
 * their own copies and then copies the rest through that table. The table and the visited set
 * outlive a call, so later calls with the same OwnCopies build on earlier ones.
 */
#include "document/resources/resource_parts.h"

#include <algorithm>

#include "document/resources/color_components.h"
#include "objects/copy.h"
#include "objects/cross_copy.h"
#include "support/atoms.h"
#include "support/call_bounds.h"

namespace nimbrel {
namespace {

bool isColorSpace(QabObj array) {
    const QUAtom family = colorSpaceFamily(array);
    return family == atom::ICCBased || family == atom::Pattern || QDColorSpaceFamilyNumComps(family, array) > 0;
}

/// A Type 3 font draws with resources. Without any of its own it takes the page's.
bool drawsEditable(QabObj font) {
    const QabObj resources = get(font, atom::Resources);
    // A font with CharProcs counts as editable if Resources is missing or one of these four
    // categories has an entry. One whose resources are nothing but colour spaces is therefore
    // constant.
    return has(font, atom::CharProcs) &&
           (!isDict(resources) ||
            std::ranges::any_of(
                std::initializer_list<QUAtom>{atom::XObject, atom::Pattern, atom::ExtGState, atom::Font},
                [&](QUAtom category) { return !pairsOf(get(resources, category)).empty(); }));
}

bool isConstant(QabObj object) {
    if (isArray(object)) return isColorSpace(object);
    if (isName(get(object, atom::Type), atom::Font)) return !drawsEditable(object);
    return std::ranges::any_of(
        std::initializer_list<QUAtom>{"FunctionType"_atom, atom::ShadingType, atom::HalftoneType, "CMapName"_atom},
        [&](QUAtom key) { return has(object, key); });
}

/// Whether an entry leads away from what is drawn.
bool leadsElsewhere(QUAtom key) {
    return key == atom::OC || key == "Properties"_atom || key == "PieceInfo"_atom || key == atom::Parent;
}

}  // namespace

ResourceParts partsOf(std::vector<QabObj> pending, VisitedSet& visited) {
    ResourceParts parts;
    while (!pending.empty()) {
        const QabObj object = pending.back();
        pending.pop_back();
        if (!isArray(object) && !isDictOrStream(object)) continue;
        checkTime();
        if (isConstant(object)) {
            std::vector<QabObj> found;
            QabDocCollectRefs(object, found);
            // A part already reached as editable is in `visited` and stays on that list.
            for (const QabObj part : found)
                if (visited.insert(part)) parts.constant.push_back(part);
            continue;
        }
        const bool isIndirect = QabObjIsIndirect(object);
        // Marked before its contents are pushed, so the walk ends even if a form's resources lead
        // back to the form. Direct objects are gone through but not listed.
        if (isIndirect && !visited.insert(object)) continue;
        if (isIndirect) parts.editable.push_back(object);
        for (const QabObj element : elementsOf(object)) pending.push_back(element);
        for (const auto& [key, value] : pairsOf(object))
            if (leadsElsewhere(key))
                QabDocCollectRefs(value, parts.foreign);
            else
                pending.push_back(value);
    }
    return parts;
}

QabObj ownCopyOf(QabObj resource, OwnCopies& copies) {
    if (isNull(resource)) return nullObj;
    const ResourceParts parts = partsOf({resource}, copies.visited);
    // This has to precede the lookup below: a part mapped to itself is already settled when the
    // copy is made, so the copy refers to the original.
    for (const auto* shared : {&parts.constant, &parts.foreign})
        for (const QabObj part : *shared) copies.table.QabCopyTblAdd(part, part);
    const QabDoc doc = QabObjGetDoc(resource);
    const QabObj copy = QabCopyTblLookup(copies.table, resource, doc);
    // The logical structure describes the original.
    for (const QabObj part : parts.editable)
        for (const QUAtom key : {atom::StructParent, atom::StructParents})
            if (has(part, key)) QabDictRemove(QabCopyTblLookup(copies.table, part, doc), key);
    return copy;
}

}  // namespace nimbrel
