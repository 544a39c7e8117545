/*
 * Finds earlier copies of resources that are about to be copied again, and enters them in the copy
 * table so that the copying uses them. Offering must come before the copying and keep after it, as
 * keep reads from the table what became of each resource met on the way. Only parts that partsOf
 * calls constant are offered by offerTo and offerFor.
 */
#include "document/resources/resource_copies.h"

#include "document/pages/inherited.h"
#include "document/resources/resource_parts.h"
#include "objects/copy.h"

namespace nimbrel {

void ResourceReuse::offerTo(QabObj page) {
    std::vector<QabObj> resources = {QDDictGetInherited(page, atom::Resources)};
    for (const QabObj annot : elementsOf(get(page, atom::Annots))) resources.push_back(get(annot, atom::AP));
    offerFor(std::move(resources));
}

void ResourceReuse::offerFor(std::vector<QabObj> resources) {
    std::vector<QabObj> pending = partsOf(std::move(resources), visited_).constant;
    while (!pending.empty()) {
        const QabObj resource = pending.back();
        pending.pop_back();
        // Once a copy is found for an object, what lies below it needs no look. Otherwise its
        // references are offered in turn.
        if (!offered_.insert(resource) || offer(resource)) continue;
        // Fonts that differ may still have one program, and colour spaces one profile.
        for (const QabObj element : elementsOf(resource)) QabDocCollectRefs(element, pending);
        for (const auto& [key, value] : pairsOf(resource)) QabDocCollectRefs(value, pending);
    }
}

bool ResourceReuse::offer(QabObj resource) {
    if (!QabObjIsIndirect(resource)) return false;
    // Noted even when no copy is known yet, so that keep can pick up the one made later.
    met_.push_back(resource);
    if (!isNull(copies_.find(resource))) return true;
    const auto known = known_.find(ObjKey(resource));
    // Either may have changed since, and another document may have taken the source's place.
    if (known == known_.end() || !comparison_.areEqual(resource, known->second)) return false;
    copies_.set(resource, known->second);
    return true;
}

void ResourceReuse::keep() {
    // A resource that was not copied after all is passed over. A new copy replaces an older one
    // that no longer matched.
    for (const QabObj source : met_)
        if (const QabObj copy = copies_.find(source); !isNull(copy)) known_[ObjKey(source)] = copy;
}

}  // namespace nimbrel
