/*
 * Shares property lists between their users until a change needs a separate one, which is then
 * made as a direct copy.
 */
#include "edit/property_list.h"

#include <algorithm>

#include "objects/access.h"
#include "objects/copy.h"

namespace nimbrel {

PropertyList::PropertyList(QabObj list, bool isInline) {
    // A null list leaves the defaults, so it does not count as inline whatever the caller passes.
    if (isNull(list)) return;
    isInline_ = isInline;
    shared_ = QDEWrapperCacheLookup<QDEXObjectRec>(list);
}

PropertyList PropertyList::copy() const { return isDict(object()) && !QabObjIsIndirect(object()) ? ownCopy() : *this; }

PropertyList PropertyList::without(std::initializer_list<QUAtom> keys) const {
    if (std::ranges::none_of(keys, [&](QUAtom key) { return has(object(), key); })) return *this;
    PropertyList rest = ownCopy();
    for (const QUAtom key : keys)
        if (has(rest.object(), key)) QabDictRemove(rest.object(), key);
    return rest;
}

// The copy stays the same kind as its source: one with an owner gets a new bundle and remains
// inline, the others get a wrapper and keep their flag.
PropertyList PropertyList::ownCopy() const {
    const QabObj copied = directCopyOf(object());
    return owner_ ? PropertyList(copied, ownBundle(copied)) : ofNew(copied, isInline_);
}

PropertyList PropertyList::ofNew(QabObj list, bool isInline) {
    PropertyList made;
    made.isInline_ = isInline;
    made.shared_ = ownWrapper<QDEXObjectRec>(list);
    return made;
}

}  // namespace nimbrel
