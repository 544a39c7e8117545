// The role map and the class map of a structure tree (ISO 32000-1, 14.7.3 and 14.7.5.2).
#include <nimbrel/structure.h>

#include "features/structure/conventions.h"
#include "features/structure/one_or_many.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

void createMap(QDSTreeRoot root, QUAtom key, QabObj* map) {
    requireTreeRoot(root);
    const QabObj empty = makeIndirectDict(QabObjGetDoc(root));
    QabDictPut(root, key, empty);
    setIfGiven(map, empty);
}

bool findMap(QDSTreeRoot root, QUAtom key, QabObj* map) {
    requireTreeRoot(root);
    const auto found = getDict(root, key);
    if (found) setIfGiven(map, *found);
    return found.has_value();
}

void removeMap(QDSTreeRoot root, QUAtom key) {
    requireTreeRoot(root);
    QabDictRemove(root, key);
}

/// Lets whatever is mapped to `type` go to `replacement`, or nowhere when that is the null object.
void redirectRoles(QDSRoleMap roleMap, QUAtom type, QabObj replacement) {
    for (const auto [source, target] : pairsOf(roleMap))
        if (isName(target, type)) QabDictPut(roleMap, source, replacement);
}

OneOrMany attributesOfClass(QDSClassMap classMap, QUAtom className) {
    requireParameter(isDict(classMap));
    return {classMap, className, isDictOrStream};
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDSTreeRootCreateRoleMap(QDSTreeRoot root, QDSRoleMap* roleMap) {
    guardedStructure([&] { createMap(root, atom::RoleMap, roleMap); });
}

QUBool QDSTreeRootGetRoleMap(QDSTreeRoot root, QDSRoleMap* roleMap) {
    return guardedStructure([&] { return findMap(root, atom::RoleMap, roleMap); });
}

void QDSTreeRootRemoveRoleMap(QDSTreeRoot root) {
    guardedStructure([&] { removeMap(root, atom::RoleMap); });
}

void QDSRoleMapMap(QDSRoleMap roleMap, QUAtom src, QUAtom dst) {
    guardedStructure([&] {
        requireParameter(isDict(roleMap));
        require(!has(roleMap, src), error::StructDuplicateName);
        QabDictPut(roleMap, src, makeName(dst));
    });
}

QUBool QDSRoleMapDoesMap(QDSRoleMap roleMap, QUAtom src, QUAtom dst) {
    return guardedStructure([&] {
        requireParameter(isDict(roleMap));
        return getName(roleMap, src) == dst;
    });
}

QUAtom QDSRoleMapGetDirectMap(QDSRoleMap roleMap, QUAtom src) {
    return guardedStructure([&] {
        requireParameter(isDict(roleMap));
        return has(roleMap, src) ? QabNameValue(get(roleMap, src)) : QUAtomNull;
    });
}

void QDSRoleMapUnMapSrc(QDSRoleMap roleMap, QUAtom src, QUBool reroute) {
    guardedStructure([&] {
        const QUAtom dst = QDSRoleMapGetDirectMap(roleMap, src);
        if (dst == QUAtomNull) return;
        QabDictRemove(roleMap, src);
        if (reroute) redirectRoles(roleMap, src, makeName(dst));
    });
}

void QDSRoleMapUnMapDst(QDSRoleMap roleMap, QUAtom dst) {
    guardedStructure([&] {
        requireParameter(isDict(roleMap));
        redirectRoles(roleMap, dst, nullObj);
    });
}

void QDSRoleMapCopy(QDSRoleMap source, QDSTreeRoot root, QDSRoleMap* copy) {
    guardedStructure([&] {
        requireParameter(isDict(source) && isDict(root));
        const QDSRoleMap roleMap = QabObjCopy(source, QabObjGetDoc(root), /*deep=*/true);
        QabDictPut(root, atom::RoleMap, roleMap);
        setIfGiven(copy, roleMap);
    });
}

void QDSTreeRootCreateClassMap(QDSTreeRoot root, QDSClassMap* classMap) {
    guardedStructure([&] { createMap(root, atom::ClassMap, classMap); });
}

QUBool QDSTreeRootGetClassMap(QDSTreeRoot root, QDSClassMap* classMap) {
    return guardedStructure([&] { return findMap(root, atom::ClassMap, classMap); });
}

void QDSTreeRootRemoveClassMap(QDSTreeRoot root) {
    guardedStructure([&] { removeMap(root, atom::ClassMap); });
}

void QDSClassMapAddAttrObj(QDSClassMap classMap, QUAtom className, QDSAttrObj attr) {
    guardedStructure(error::BadStructure, [&] { attributesOfClass(classMap, className).appendIfAbsent(attr); });
}

int32_t QDSClassMapGetNumAttrObjs(QDSClassMap classMap, QUAtom className) {
    return guardedStructure(error::StructFieldMissing, [&] { return attributesOfClass(classMap, className).size(); });
}

void QDSClassMapGetAttrObj(QDSClassMap classMap, QUAtom className, int32_t index, QDSAttrObj* attr) {
    guardedStructure(error::StructFieldMissing,
                     [&] { setIfGiven(attr, attributesOfClass(classMap, className).at(index)); });
}

void QDSClassMapRemoveAttrObj(QDSClassMap classMap, QUAtom className, QDSAttrObj attr) {
    guardedStructure(error::StructFieldMissing, [&] { attributesOfClass(classMap, className).remove(attr); });
}

void QDSClassMapRemoveClass(QDSClassMap classMap, QUAtom className) {
    guardedStructure(error::StructFieldMissing, [&] {
        requireParameter(isDict(classMap));
        QabDictRemove(classMap, className);
    });
}
