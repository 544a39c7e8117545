// Structure elements: their type and revision, and their place in the tree (ISO 32000-1, 14.7.2).
#include <nimbrel/document.h>
#include <nimbrel/structure.h>

#include "document/entries.h"
#include "features/structure/conventions.h"
#include "features/structure/one_or_many.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

OneOrMany kidsOf(QDSElement element) {
    requireElement(element);
    return {element, atom::K};
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDSElementCreate(QDDoc doc, QDSElement* element) {
    guardedStructure(error::StructFieldMissing, [&] {
        setIfGiven(element, makeIndirectDict(QDDocGetQabDoc(doc), {{atom::S, makeInt(0)}}));
        QDDocCreateStructTreeRoot(doc, nullptr);
    });
}

QabObj QDSElementGetQabObj(QDSElement element) { return element; }

QUAtom QDSElementGetType(QDSElement element) {
    return guardedStructure([&] {
        requireElement(element);
        return QabNameValue(get(element, atom::S));
    });
}

void QDSElementSetType(QDSElement element, QUAtom type) {
    guardedStructure([&] {
        requireElement(element);
        QabDictPut(element, atom::S, makeName(type));
    });
}

QUBool QDSElementGetStructTreeRoot(QDSElement element, QDSTreeRoot* root) {
    return guardedStructure([&] {
        requireElement(element);
        setIfGiven(root, treeRootOf(element));
        return !isNull(treeRootOf(element));
    });
}

void QDSElementGetParent(QDSElement element, QDSElement* parent, QUBool* parentIsRoot) {
    guardedStructure([&] {
        requireElement(element);
        const QabObj entry = get(element, atom::P);
        require(!isNull(entry), error::BadStructure);
        const bool isRoot = QabObjEqual(entry, treeRootOf(element));
        setIfGiven(parentIsRoot, isRoot);
        if (!isRoot) setIfGiven(parent, entry);
    });
}

int32_t QDSElementGetRevision(QDSElement element) {
    return guardedStructure([&] {
        requireElement(element);
        const int32_t revision = integerEntry(element, atom::R);
        requireParameter(revision >= 0);
        return revision;
    });
}

void QDSElementIncrementRevision(QDSElement element) {
    guardedStructure([&] {
        requireElement(element);
        const int32_t revision = integerEntry(element, atom::R);
        require(revision < INT32_MAX, error::BadStructure);
        QabDictPut(element, atom::R, makeInt(revision + 1));
    });
}

int32_t QDSElementGetNumKids(QDSElement element) {
    return guardedStructure([&] { return kidsOf(element).size(); });
}

void QDSElementInsertKid(QDSElement element, QDSElement kid, int32_t after) {
    guardedStructure([&] {
        requireElement(kid);
        kidsOf(element).insert(kid, after);
        QabDictPut(kid, atom::P, element);
    });
}

void QDSElementRemoveKid(QDSElement element, QDSElement kid) {
    guardedStructure([&] {
        requireParameter(isDict(element));
        QDSElement parent = nullObj;
        QDSElementGetParent(kid, &parent, nullptr);
        if (!QabObjEqual(parent, element)) return;
        const bool removed = OneOrMany(element, atom::K).removeAndCollapse(kid);
        if (removed && !has(element, atom::K)) QabDictRemove(element, atom::Pg);
    });
}

void QDSElementReplaceKid(QDSElement element, QDSElement oldKid, QDSElement newKid) {
    guardedStructure([&] {
        OneOrMany kids = kidsOf(element);
        requireParameter(isDict(oldKid) && isDict(newKid));
        const std::optional<int32_t> index = kids.find(oldKid);
        if (!index) return;
        kids.replace(*index, newKid);
        QabDictPut(newKid, atom::P, element);
    });
}
