#include "document/entries.h"

#include <algorithm>

#include "objects/access.h"

namespace nimbrel {

int32_t QDArrayFindObj(QabObj array, QabObj object) {
    const std::vector<QabObj> elements = elementsOf(array);
    const auto found = std::ranges::find(elements, ObjKey(object), [](QabObj element) { return ObjKey(element); });
    return found == elements.end() ? -1 : int32_t(found - elements.begin());
}

QabObj obtainDict(QabObj parent, QUAtom key, Storage storage) {
    if (const auto existing = getDict(parent, key)) return *existing;
    const QabObj dict = QabNewDict(QabObjGetDoc(parent), storage == Storage::Indirect, 0);
    QabDictPut(parent, key, dict);
    return dict;
}

}  // namespace nimbrel
