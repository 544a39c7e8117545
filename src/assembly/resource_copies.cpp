/*
 * Spares a document second copies of fonts, images and other resources when pages come from the
 * same source again. Offering a page walks its resources and enters each known, still equal copy
 * in the copy table, where later deep copies find it. Keeping afterwards records the copies of all
 * resources met, for the next time.
 */
#include "assembly/resource_copies.h"

#include "document/pages/inherited.h"
#include "support/work_budget.h"

namespace nimbrel {

void ResourceReuse::offerTo(QabObj page) {
    visit(QDDictGetInherited(page, atom::Resources));
    for (const QabObj annot : elementsOf(get(page, atom::Annots)))
        for (const auto& [name, appearance] : pairsOf(get(annot, atom::AP))) visit(get(appearance, atom::Resources));
}

void ResourceReuse::keep() {
    // Resources that were offered but never copied have no entry in the table and are skipped.
    for (const QabObj source : met_)
        if (const QabObj copy = copies_.find(source); !isNull(copy)) known_[ObjKey(source)] = copy;
}

// Uses a list instead of recursion; visited_ ends cycles and spans all pages offered.
void ResourceReuse::visit(QabObj resources) {
    for (pending_ = {resources}; !pending_.empty();) {
        const QabObj next = pending_.back();
        pending_.pop_back();
        if (!isDict(next) || !visited_.insert(next)) continue;
        for (const QUAtom category :
             {atom::Font, atom::XObject, atom::ColorSpace, atom::Pattern, atom::Shading, atom::ExtGState})
            for (const auto& [name, resource] : pairsOf(get(next, category))) {
                offer(resource);
                // A colour space is an array, with its profile or its table in it.
                for (const QabObj element : elementsOf(resource)) offer(element);
            }
    }
}

void ResourceReuse::offer(QabObj resource) {
    spendWork(cost::objectMember);
    if (!QabObjIsIndirect(resource) || !visited_.insert(resource)) return;
    met_.push_back(resource);
    // A match needs no descent, as its copy is reused whole.
    const auto known = known_.find(ObjKey(resource));
    // Either may have changed since, and another document may have taken the source's place.
    if (known != known_.end() && comparison_.areEqual(resource, known->second))
        copies_.set(resource, known->second);
    else
        pending_.push_back(get(resource, atom::Resources));
}

}  // namespace nimbrel
