#include "document/pages/inherited.h"

#include <bit>

#include "objects/access.h"
#include "support/atoms.h"
#include "support/call_bounds.h"

namespace nimbrel {

QabObj QDDictGetInherited(QabObj dict, QUAtom key) {
    // A loop leads back to a landmark that is dropped after 1, 2, 4, ... steps, so the walk needs no visited set.
    ObjKey landmark;
    for (size_t steps = 1; isDictOrStream(dict) && ObjKey(dict) != landmark; ++steps) {
        if (const QabObj value = get(dict, key); !isNull(value)) return value;
        if (std::has_single_bit(steps)) landmark = ObjKey(dict);
        dict = get(dict, atom::Parent);
        checkTime();
    }
    return nullObj;
}

std::vector<QabObj> ancestorsOf(QabObj dict) {
    std::vector<QabObj> ancestors;
    VisitedSet visited;
    visited.insert(dict);
    for (QabObj node = get(dict, atom::Parent); isDict(node) && visited.insert(node); node = get(node, atom::Parent))
        ancestors.push_back(node);
    return ancestors;
}

}  // namespace nimbrel
