// Reading what elements hold, and finding the element of marked content.
#include <nimbrel/structure_content.h>

#include "assembly/marked_containers.h"
#include "features/structure/content_items.h"
#include "features/structure/conventions.h"
#include "features/structure/one_or_many.h"
#include "features/structure/parent_tree.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

// A caller that passes null does not want the container, and then a missing number is no error
// either.
void giveContainer(QDEContainer* container, const MarkedContentPlace& place) {
    if (!container) return;
    require(place.mcid.has_value(), error::BadStructure);
    *container = QDSPageFindMCContainer(place.page, place.stream, *place.mcid);
}

// Content without a number is reported as 0, which is also a valid MCID. The owner is passed on
// only if it is an indirect object; otherwise the caller gets null.
void giveInfo(QDSMCInfo* info, QabObj kid, const MarkedContentPlace& place) {
    const QabObj owner = get(kid, atom::StmOwn);
    setIfGiven(info, {.size = sizeof *info,
                      .mcid = place.mcid.value_or(0),
                      .onPage = isNull(place.stream),
                      .stream = place.stream,
                      .streamOwner = QabObjIsIndirect(owner) ? owner : nullObj,
                      .page = place.page});
}

/// Whether the element holds that very container, which is in the page or stream.
bool holds(QDSElement element, QabObj pageOrStream, QDEContainer container, int32_t mcid) {
    for (const QabObj kid : listOf(get(element, atom::K))) {
        if (!isMarkedContent(kid)) continue;
        const MarkedContentPlace place(element, kid);
        // The same number may occur on more than one container, so a match of place and number is
        // not enough: the container found there must be the very one asked about. Comparing the
        // place first spares the search of the page for all other kids.
        if (place.isIn(pageOrStream, mcid) && QDSPageFindMCContainer(place.page, place.stream, mcid) == container)
            return true;
    }
    return false;
}

// Goes from the holder's key to its entry in the parent tree, and then asks the elements there
// whether they really hold the container. The entry alone is not believed, so a wrong slot leads
// to a search through the others and, if none fits, to an error.
QDSElement findParent(QabObj pageOrStream, QDEContainer container) {
    const std::optional<int32_t> key = getInt(pageOrStream, atom::StructParents);
    require(key.has_value(), error::BadStructure);
    QabObj entry = nullObj;
    const QDNumTree tree = QDSGetParentTree(pageOrStream);
    requireParameter(!isNull(tree) && QDNumTreeGet(tree, *key, &entry));

    const std::optional<int32_t> mcid = mcidOf(checked<QDEContainerRec>(container));
    require(mcid.has_value(), error::BadStructure);
    std::vector<QabObj> elements = listOf(entry);
    // In a sound file, the entry with that index is the answer.
    if (*mcid >= 0 && size_t(*mcid) < elements.size()) elements.insert(elements.begin(), elements[*mcid]);
    // The likely element now stands in the list twice, and others may too. With [A, B, A, C] and
    // number 3, the list is [C, A, B, A, C], and the set limits the work to C, A and B.
    VisitedSet visited;
    for (const QabObj element : elements)
        if (visited.insert(element) && holds(element, pageOrStream, container, *mcid)) return element;
    fail(error::BadStructure);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUAtom QDSElementGetKidWithMCInfo(QDSElement element, int32_t index, QabObj* kidObject, QDSMCInfo* info,
                                  QDEContainer* container, QabObj* page) {
    return guardedStructure([&]() -> QUAtom {
        requireElement(element);
        const QabObj kid = OneOrMany(element, atom::K).at(index);
        require(isInteger(kid) || isDict(kid), error::BadStructure);
        // Marked content has to be handled first, as it may be a plain integer with no dictionary
        // to read from. It has no object of its own, so kidObject is left untouched.
        if (isMarkedContent(kid)) {
            const MarkedContentPlace place(element, kid);
            giveContainer(container, place);
            giveInfo(info, kid, place);
            setIfGiven(page, place.page);
            return atom::MC;
        }
        const bool isReference = isObjectReference(kid);
        // For a reference, the caller gets the object behind it and its page. For an element, it
        // gets the element itself, and the page is left untouched.
        setIfGiven(kidObject, isReference ? get(kid, atom::Obj) : kid);
        if (isReference) setIfGiven(page, QDSKidGetPage(element, kid));
        // Type is optional in a structure element, so a kid without it is taken for one.
        return getName(kid, atom::Type).value_or(atom::StructElem);
    });
}

QUAtom QDSElementGetKidEx(QDSElement element, int32_t index, QabObj* kid, int32_t* mcid, QDEContainer* container,
                          QabObj* page) {
    return guardedStructure([&] {
        // Starts out zeroed, because kids other than marked content do not fill it in. Their mcid
        // is therefore given as 0.
        QDSMCInfo info{};
        const QUAtom kind = QDSElementGetKidWithMCInfo(element, index, kid, &info, container, page);
        setIfGiven(mcid, info.mcid);
        return kind;
    });
}

QUAtom QDSElementGetKid(QDSElement element, int32_t index, QabObj* kid, QDEContainer* container, QabObj* page) {
    return QDSElementGetKidWithMCInfo(element, index, kid, nullptr, container, page);
}

QabObj QDSElementGetFirstPage(QDSElement element, QUAtom* kind, QabObj* object, QDEContainer* container) {
    return guardedStructure(error::StructFieldMissing, [&] {
        requireElement(element);
        QabObj page = nullObj;
        // Returning true ends the search at the first content item. The holder may be an element
        // further down, and it is the one whose page applies to the kid. If nothing is found, the
        // page is null and the other results stay untouched.
        findContentItem(element, [&](QabObj holder, QabObj kid) {
            page = QDSKidGetPage(holder, kid);
            if (isMarkedContent(kid))
                giveContainer(container, MarkedContentPlace(holder, kid));
            else
                setIfGiven(object, get(kid, atom::Obj));
            setIfGiven(kind, isMarkedContent(kid) ? atom::MC : atom::OBJR);
            return true;
        });
        return page;
    });
}

// The container itself stands for its marked content, so the handle goes back unchanged and
// unchecked.
QDEContainer QDSMCGetQDEContainer(QDEContainer container) { return container; }

int32_t QDSMCGetInfo() { return 0; }

void QDSMCGetParent(QabObj pageOrStream, QDEContainer container, QDSElement* parent) {
    guardedStructure([&] {
        requireParameter(isDictOrStream(pageOrStream));
        // The parent is looked up even if the caller passes null for it, so errors are still
        // reported then.
        setIfGiven(parent, findParent(pageOrStream, container));
    });
}
