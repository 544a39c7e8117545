// Whole objects as kids of elements, and what can be told of marked content without reading any.
#include <nimbrel/structure_content.h>

#include "features/structure/content_items.h"
#include "features/structure/conventions.h"
#include "features/structure/one_or_many.h"
#include "features/structure/parent_tree.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

std::optional<int32_t> findObjectKid(QDSElement element, QabObj object) {
    const std::vector<QabObj> kids = listOf(get(element, atom::K));
    for (size_t index = 0; index < kids.size(); ++index)
        if (isObjectReference(kids[index]) && ObjKey(get(kids[index], atom::Obj)) == ObjKey(object))
            return int32_t(index);
    return std::nullopt;
}

void forgetParent(QabObj object) {
    const QabObj key = get(object, atom::StructParent);
    if (!isInteger(key)) return;
    if (const QDNumTree tree = QDSGetParentTree(object); !isNull(tree)) QDNumTreeRemove(tree, *asInt(key));
    QabDictRemove(object, atom::StructParent);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDSElementInsertOBJAsKid(QDSElement element, QabObj page, QabObj object, int32_t after) {
    guardedStructure([&] {
        requireElement(element);
        require(isDictOrStream(object), error::BadStructure);
        const int32_t key = takeParentTreeKey(element);
        const QabObj kid = makeDict(QabObjGetDoc(element),
                                    {{atom::Type, makeName(atom::OBJR)}, {atom::Pg, page}, {atom::Obj, object}});
        QabDictPut(object, atom::StructParent, makeInt(key));
        QDNumTreePut(QDSGetParentTree(element), key, element);
        OneOrMany(element, atom::K).insert(kid, after);
    });
}

void QDSElementRemoveKidOBJ(QDSElement element, QabObj object) {
    guardedStructure([&] {
        requireParameter(isDict(element));
        if (const auto index = findObjectKid(element, object)) {
            OneOrMany kids(element, atom::K);
            kids.removeAndCollapse(kids.at(*index));
        }
        forgetParent(object);
    });
}

void QDSElementReplaceKidOBJ(QDSElement element, QabObj oldObject, QabObj newObject, QabObj newPage) {
    guardedStructure([&] {
        requireElement(element);
        for (const QabObj given : {oldObject, newObject, newPage}) requireParameter(isDict(given));
        const auto index = findObjectKid(element, oldObject);
        if (!index) return;
        const QabObj key = get(oldObject, atom::StructParent);
        require(isInteger(key), error::BadStructure);
        const QabObj kid = OneOrMany(element, atom::K).at(*index);
        QabDictPut(kid, atom::Obj, newObject);
        QabDictPut(kid, atom::Pg, newPage);
        QabDictPut(newObject, atom::StructParent, makeInt(*asInt(key)));
    });
}

void QDSOBJGetParent(QabObj object, QDSElement* parent) {
    guardedStructure([&] {
        const std::optional<int32_t> key = getInt(object, atom::StructParent);
        require(key.has_value(), error::BadStructure);
        const QDNumTree tree = QDSGetParentTree(object);
        QabObj element = nullObj;
        requireParameter(!isNull(tree) && QDNumTreeGet(tree, *key, &element));
        setIfGiven(parent, element);
    });
}

QUBool QDSMCIDGetParent(int32_t mcid, QabObj pageOrStream, QDSElement* parent) {
    return guarded([&] {
        require(isDictOrStream(pageOrStream), error::ExpectedDict);
        const QabObj root = treeRootOf(pageOrStream);
        require(QDSTreeRootIsValid(root), error::BadStructure);
        return findContentItem(root, [&](QabObj element, QabObj kid) {
            if (!isMarkedContent(kid) || !MarkedContentPlace(element, kid).isIn(pageOrStream, mcid)) return false;
            setIfGiven(parent, element);
            return true;
        });
    });
}

void QDSTreeRootReplaceStreamRef(QDSTreeRoot root, QabObj oldStream, QabObj newStream) {
    guarded([&] {
        findContentItem(root, [&](QabObj element, QabObj kid) {
            const QabObj stream = isMarkedContent(kid) ? MarkedContentPlace(element, kid).stream : nullObj;
            if (!isNull(stream) && ObjKey(stream) == ObjKey(oldStream)) QabDictPut(kid, atom::Stm, newStream);
            return false;
        });
    });
}
