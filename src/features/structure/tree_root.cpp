// The root of the structure tree, and its kids (ISO 32000-1, 14.7.2).
#include <nimbrel/pages.h>
#include <nimbrel/structure.h>
#include <nimbrel/trees.h>

#include "document/document.h"
#include "document/trees/sorted_tree.h"
#include "features/structure/conventions.h"
#include "features/structure/one_or_many.h"
#include "support/memory.h"

namespace nimbrel {
namespace {

OneOrMany kidsOfRoot(QDSTreeRoot root) {
    requireTreeRoot(root);
    return {root, atom::K, isDict};
}

/// Bookmarks, actions and named destinations lead to elements, and each would keep the whole tree in the file.
void removeLinksToElements(QDDoc doc) {
    std::vector<QabObj> pending = {get(catalogOf(doc), atom::Outlines), get(catalogOf(doc), atom::OpenAction)};
    NameTree(QDDocGetNameTree(doc, atom::Dests)).enumerate([&](QabObj, QabObj destination) {
        pending.push_back(destination);
        return true;
    });
    // One set serves the annotation lists and the items alike, so each is handled once and chains
    // that run in a circle come to an end.
    VisitedSet visited;
    for (int32_t number = 0, count = QDDocGetNumPages(doc); number < count; ++number) {
        // A page that fails to load counts as one without annotations, so that it does not keep
        // the links elsewhere from being removed.
        const QabObj annots = get(valueOr(nullObj, [&] { return QDDocGetPageObjByNum(doc, number); }), atom::Annots);
        if (!visited.insert(annots)) continue;  // In a damaged file, pages may share a list.
        for (const QabObj annot : elementsOf(annots)) pending.push_back(get(annot, atom::A));
    }
    while (!pending.empty()) {
        const QabObj item = pending.back();
        pending.pop_back();
        // Destinations that are plain arrays drop out here; only dictionaries can hold the two
        // entries.
        if (!isDict(item) || !visited.insert(item)) continue;
        // Bookmarks name their element in SE, and go-to actions name theirs in SD.
        for (const QUAtom link : {"SE"_atom, "SD"_atom})
            if (has(item, link)) QabDictRemove(item, link);
        // Next leads to the following bookmark, but also to the actions that come after an action,
        // which may be one or an array. Hence each entry is read as a list.
        for (const QUAtom next : {atom::Next, atom::First, atom::A})
            for (const QabObj each : listOf(get(item, next))) pending.push_back(each);
    }
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

QUBool QDDocGetStructTreeRoot(QDDoc doc, QDSTreeRoot* root) {
    return guardedStructure([&] {
        const QabObj entry = get(catalogOf(doc), atom::StructTreeRoot);
        if (!QDSTreeRootIsValid(entry)) return false;
        setIfGiven(root, entry);
        return true;
    });
}

void QDDocCreateStructTreeRoot(QDDoc doc, QDSTreeRoot* root) {
    guardedStructure([&] {
        if (QDDocGetStructTreeRoot(doc, root)) return;
        QabObj entry = get(catalogOf(doc), atom::StructTreeRoot);
        // A dictionary that merely lacks its Type is kept, along with the kids it may have.
        // Anything else that was not valid gives way to a new, empty root.
        if (!isDict(entry) || has(entry, atom::Type)) entry = makeIndirectDict(doc->objects);
        QabDictPut(entry, atom::Type, makeName(atom::StructTreeRoot));
        QabDictPut(catalogOf(doc), atom::StructTreeRoot, entry);
        setIfGiven(root, entry);
    });
}

void QDDocRemoveStructTreeRoot(QDDoc doc) {
    guardedStructure([&] {
        if (!has(catalogOf(doc), atom::StructTreeRoot)) return;
        // This comes first, so that the document still has its root if the walk throws.
        removeLinksToElements(doc);
        QabDictRemove(catalogOf(doc), atom::StructTreeRoot);
    });
}

int32_t QDSTreeRootGetNumKids(QDSTreeRoot root) {
    return guardedStructure([&] {
        const OneOrMany kids = kidsOfRoot(root);
        require(kids.isWellFormed(), error::BadStructure);
        return kids.size();
    });
}

void QDSTreeRootGetKid(QDSTreeRoot root, int32_t index, QDSElement* kid) {
    guardedStructure([&] {
        requireTreeRoot(root);
        require(has(root, atom::K), error::BadStructure);
        // The index is checked by the list, which reports a bad one as a wrong parameter, whereas
        // a root without K counts as a bad structure.
        setIfGiven(kid, OneOrMany(root, atom::K).at(index, error::StructWrongParameter));
    });
}

void QDSTreeRootInsertKid(QDSTreeRoot root, QDSElement kid, int32_t after) {
    guardedStructure([&] {
        // The kid gets its new parent only after the insertion, so one that is refused with an
        // exception keeps its old P.
        kidsOfRoot(root).insert(kid, after);
        QabDictPut(kid, atom::P, root);
    });
}

void QDSTreeRootRemoveKid(QDSTreeRoot root, QDSElement kid) {
    guardedStructure([&] { kidsOfRoot(root).removeAndCollapse(kid); });
}

void QDSTreeRootReplaceKid(QDSTreeRoot root, QDSElement oldKid, QDSElement newKid) {
    guardedStructure([&] {
        OneOrMany kids = kidsOfRoot(root);
        requireParameter(isDict(oldKid) && isDict(newKid));
        require(has(root, atom::K) && kids.isWellFormed(), error::BadStructure);
        // The loop goes on after a match, so a kid that is listed twice is replaced in both
        // places. The old kid keeps its P entry.
        for (int32_t index = 0; index < kids.size(); ++index) {
            if (!QabObjEqual(kids.at(index), oldKid)) continue;
            kids.replace(index, newKid);
            QabDictPut(newKid, atom::P, root);
        }
    });
}
