/*
 * Carries groups, intents and texts between PDF dictionaries and the forms that C++ code and hosts
 * use. Reading is lenient: elements of the wrong kind are skipped, and a missing entry gives a
 * default or null. New arrays and strings are made in the document of the object that they go into
 * or hold.
 */
#include "features/layers/lists.h"

#include "document/document.h"
#include "support/text/text.h"

namespace nimbrel {

std::vector<QDOCG> QDOCGListFromQabArray(QabObj array) {
    std::vector<QDOCG> groups;
    for (const QabObj element : elementsOf(array))
        if (const QDOCG group = QDOCGGetFromQabObj(element)) groups.push_back(group);
    return groups;
}

QabObj makeGroupArray(QDDoc doc, std::span<const QDOCG> groups) {
    const QabObj array = makeArray(doc->objects);
    for (const QDOCG group : groups) append(array, QDOCGGetQabObj(group));
    return array;
}

void addToArray(QabObj dict, QUAtom key, QabObj item) {
    const auto array = getArray(dict, key);
    if (!array)
        QabDictPut(dict, key, makeArray(QabObjGetDoc(item), {item}));
    else if (!QabArrayContains(*array, item))
        append(*array, item);
}

void removeFromArray(QabObj array, QabObj item) {
    // Runs backwards, since a removal moves up the elements behind it. In A, B, B both B go, at
    // index 2 and then 1.
    for (size_t index = lengthOf(array); index-- > 0;)
        if (ObjKey(at(array, index)) == ObjKey(item)) QabArrayRemoveNth(array, int32_t(index));
}

// The result points into the host's array and is valid no longer than that.
std::span<const QUAtom> intentsOf(const QUAtom* list) {
    size_t count = 0;
    while (list && list[count] != 0 && list[count] != QUAtomNull) ++count;
    return {list, count};
}

QUAtom* readIntents(QabObj dict) {
    const QabObj entry = get(dict, atom::Intent);
    // A missing entry, or one of another type, means View. An array without any names gives an
    // empty list instead.
    if (!isName(entry) && !isArray(entry)) return listForHost({atom::View}, QUAtomNull);

    std::vector<QUAtom> intents;
    for (const QabObj element : listOf(entry))
        if (const auto name = asName(element)) intents.push_back(*name);
    return listForHost(withoutRepeats(intents), QUAtomNull);
}

void writeIntents(QabObj dict, const QUAtom* list) {
    const std::vector<QUAtom> intents = withoutRepeats(intentsOf(list));
    // The form depends on the number of distinct intents: none removes the entry, one is written
    // as a plain name, more as an array. View given twice is thus a single name.
    if (intents.empty()) return QabDictRemove(dict, atom::Intent);
    if (intents.size() == 1) return QabDictPut(dict, atom::Intent, makeName(intents.front()));

    const QabObj array = makeArray(QabObjGetDoc(dict));
    for (const QUAtom intent : intents) append(array, makeName(intent));
    QabDictPut(dict, atom::Intent, array);
}

QUText readText(QabObj dict, QUAtom key) {
    const auto string = getString(dict, key);
    return string ? QUTextFromSizedQDText(string->data(), int32_t(string->size())) : nullptr;
}

void writeText(QabObj dict, QUAtom key, QUText text) {
    require(isDict(dict), error::ExpectedDict);
    QabDictPut(dict, key, makeString(QabObjGetDoc(dict), pdfStringOf(text)));
}

}  // namespace nimbrel
