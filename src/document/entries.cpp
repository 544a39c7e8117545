#include "document/entries.h"

#include <algorithm>

#include "support/error.h"

namespace nimbrel {

int32_t QDArrayFindObj(QabObj array, QabObj object) {
    const std::vector<QabObj> elements = elementsOf(array);
    const auto found = std::ranges::find(elements, ObjKey(object), [](QabObj element) { return ObjKey(element); });
    return found == elements.end() ? -1 : int32_t(found - elements.begin());
}

void keepElements(QabObj array, const std::vector<bool>& keep) {
    // In one direction, each removal moves only what lies between it and the last one.
    for (size_t index = keep.size(); index-- > 0;)
        if (!keep[index]) QabArrayRemoveNth(array, int32_t(index));
}

LeavingObjects::LeavingObjects(std::span<const QabObj> objects) : objects_(objects) {
    for (const QabObj object : objects) set_.insert(object);
}

void LeavingObjects::takeOutOf(QabObj array) const {
    constexpr size_t few = 8;
    if (objects_.size() <= few) {
        for (const QabObj object : objects_)
            if (QabArrayContains(array, object)) QabArrayRemove(array, object);
        return;
    }
    for (size_t index = lengthOf(array); index-- > 0;)
        if (contains(at(array, index))) QabArrayRemoveNth(array, int32_t(index));
}

QabObj obtainDict(QabObj parent, QUAtom key, Storage storage) {
    if (const auto existing = getDict(parent, key)) return *existing;
    const QabObj dict = QabNewDict(QabObjGetDoc(parent), storage == Storage::Indirect, 0);
    QabDictPut(parent, key, dict);
    return dict;
}

void putString(QabObj dict, QUAtom key, const char* bytes, int32_t length) {
    require(isDictOrStream(dict), error::ExpectedDict);
    QabDictPut(dict, key, QabNewString(QabObjGetDoc(dict), /*indirect=*/false, bytes, length));
}

std::string_view stringEntry(QabObj dict, QUAtom key) {
    const QabObj value = QabDictGet(dict, key);
    require(isNull(value) || isString(value), error::ExpectedString);
    return asString(value).value_or("");
}

int32_t integerEntry(QabObj dict, QUAtom key) {
    const QabObj value = QabDictGet(dict, key);
    return isNull(value) ? 0 : QabIntegerValue(value);
}

}  // namespace nimbrel
