// Attribute objects, and how elements come by them: directly or through classes (ISO 32000-1, 14.7.5).
#include <nimbrel/document.h>
#include <nimbrel/structure.h>

#include "features/structure/conventions.h"
#include "features/structure/one_or_many.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

OneOrMany classesOf(QDSElement element) {
    requireElement(element);
    return {element, atom::C, isName};
}

OneOrMany attributesOf(QDSElement element) {
    requireElement(element);
    return {element, atom::A, isDictOrStream};
}

void removeEntry(QDSElement element, QUAtom key) {
    requireElement(element);
    QabDictRemove(element, key);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDSAttrObjCreate(QDDoc doc, QUAtom owner, QUBool indirect, QDSAttrObj* attr) {
    guardedStructure([&] {
        const QDSAttrObj made = QabNewDict(QDDocGetQabDoc(doc), indirect, 1);
        QabDictPut(made, atom::O, makeName(owner));
        setIfGiven(attr, made);
    });
}

void QDSAttrObjCreateFromStream(QUAtom owner, QabObj stream, QDSAttrObj* attr) {
    guardedStructure([&] {
        requireParameter(isStream(stream));
        QabDictPut(stream, atom::O, makeName(owner));
        setIfGiven(attr, stream);
    });
}

QUAtom QDSAttrObjGetOwner(QDSAttrObj attr) {
    return guardedStructure(error::BadStructure, [&] {
        return QabDictKnown(attr, atom::O) ? QabNameValue(get(attr, atom::O)) : QUAtomNull;
    });
}

QabObj QDSAttrObjGetQabObj(QDSAttrObj attr) { return attr; }

void QDSElementAddClass(QDSElement element, QUAtom className) {
    guardedStructure(error::StructFieldMissing, [&] { classesOf(element).appendIfAbsent(makeName(className)); });
}

int32_t QDSElementGetNumClasses(QDSElement element) {
    return guardedStructure([&] { return classesOf(element).size(); });
}

int32_t QDSElementGetClass(QDSElement element, int32_t index, QUAtom* className) {
    return guardedStructure(error::StructFieldMissing, [&] {
        setIfGiven(className, QabNameValue(classesOf(element).at(index)));
        return QDSElementGetRevision(element);
    });
}

void QDSElementRemoveClass(QDSElement element, QUAtom className) {
    guardedStructure([&] { classesOf(element).removeAndCollapse(makeName(className)); });
}

void QDSElementRemoveAllClasses(QDSElement element) {
    guardedStructure([&] { removeEntry(element, atom::C); });
}

void QDSElementAddAttrObj(QDSElement element, QDSAttrObj attr) {
    guardedStructure(error::StructFieldMissing, [&] { attributesOf(element).appendIfAbsent(attr); });
}

int32_t QDSElementGetNumAttrObjs(QDSElement element) {
    return guardedStructure([&] { return attributesOf(element).size(); });
}

int32_t QDSElementGetAttrObj(QDSElement element, int32_t index, QDSAttrObj* attr) {
    return guardedStructure(error::StructFieldMissing, [&] {
        setIfGiven(attr, attributesOf(element).at(index));
        return QDSElementGetRevision(element);
    });
}

void QDSElementRemoveAttrObj(QDSElement element, QDSAttrObj attr) {
    guardedStructure([&] { attributesOf(element).removeAndCollapse(attr); });
}

void QDSElementRemoveAllAttrObjs(QDSElement element) {
    guardedStructure([&] { removeEntry(element, atom::A); });
}
