/*
 * Names are settled in memory first: nameOf records a new resource as an entry, and putInto later
 * writes the entries into the dictionary it is given, in the order they were added.
 */
#include "document/resources/resource_namer.h"

#include "document/entries.h"
#include "document/resources/orphans.h"

namespace nimbrel {

QUAtom ResourceNamer::nameOf(QUAtom category, const std::string& prefix, QabObj resource) {
    Names& names = names_[category];
    if (const auto known = names.find(ObjKey(resource)); known != names.end()) return known->second;

    const QabObj adopted = adopt_ ? adopt_(resource) : resource;
    const QUAtom name = freeName(category, prefix);
    add(category, name, adopted);
    // The copy may be referred to as well.
    names[ObjKey(resource)] = names[ObjKey(adopted)] = name;
    return name;
}

QUAtom ResourceNamer::freeName(QUAtom category, const std::string& prefix) {
    const QabObj taken = get(existing_, category);
    // The counter belongs to the prefix, not to the category, and starts at 0: if prefix "X" finds
    // X0 taken, it gives X1, and the next search starts at X2.
    for (int32_t& number = nextNumbers_[prefix];;) {
        const QUAtom name = atomOf(prefix + std::to_string(number++));
        if (!has(taken, name)) return name;
    }
}

void ResourceNamer::putInto(QabObj resources) const {
    for (const auto& [category, name, object] : entries_) {
        const QabObj list = obtainDict(resources, category);
        QabDictPut(list, name, object);
        if (category == atom::XObject) noteAddedXObject(list, object);
    }
}

}  // namespace nimbrel
