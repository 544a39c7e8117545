#include "features/structure/page_references.h"

#include <algorithm>
#include <unordered_set>

#include "document/entries.h"
#include "document/trees/sorted_tree.h"
#include "features/structure/content_items.h"
#include "features/structure/one_or_many.h"

namespace nimbrel {
namespace {

/// Forms and whole objects have entries of their own in the parent tree, which would keep the elements that lose them.
class ParentRemoval {
public:
    explicit ParentRemoval(QabObj root) : tree_(get(root, atom::ParentTree)) {}

    void remove(QabObj item, QabObj element) {
        const auto key = isMarkedContent(item) ? getInt(get(item, atom::Stm), atom::StructParents)
                                               : getInt(get(item, atom::Obj), atom::StructParent);
        const QabObj entry = key ? tree_.search(*key).value_or(nullObj) : nullObj;
        const int32_t mcid = getInt(item, atom::MCID).value_or(-1);
        if (isArray(entry) && mcid >= 0 && ObjKey(at(entry, mcid)) == ObjKey(element)) {
            QabArrayPut(entry, mcid, nullObj);
            arrays_.insert(*key);
        } else if (isDict(entry) && ObjKey(entry) == ObjKey(element)) {
            tree_.remove(*key);
        }
    }

    void finish() {
        for (const int32_t key : arrays_)
            if (std::ranges::all_of(elementsOf(tree_.search(key).value_or(nullObj)), isNull)) tree_.remove(key);
    }

private:
    NumberTree tree_;
    std::unordered_set<int32_t> arrays_;
};

}  // namespace

PageReferences::PageReferences(QabObj root) : root_(root) {
    // In a damaged file, elements may share kids or even a whole array of them.
    VisitedSet visited;
    for (std::vector<QabObj> pending = {root}; !pending.empty();) {
        const QabObj node = pending.back();
        pending.pop_back();
        if (!isDict(node) || !visited.insert(node)) continue;
        add(get(node, atom::Pg), node);
        const QabObj kids = get(node, atom::K);
        if (isArray(kids) && !visited.insert(kids)) continue;
        std::vector<bool> keep;
        for (const QabObj kid : listOf(kids)) {
            keep.push_back(!isNull(kid));
            if (isContentItem(kid))
                add(QDSKidGetPage(node, kid), node);
            else
                pending.push_back(kid);
        }
        if (std::ranges::count(keep, false) > 0) OneOrMany(node, atom::K).keepOnly(keep);
    }
}

void PageReferences::add(QabObj page, QabObj element) {
    if (page.bits == nullObj.bits) return;
    std::vector<QabObj>& elements = elements_[ObjKey(page)];
    if (elements.empty() || elements.back().bits != element.bits) elements.push_back(element);
}

void PageReferences::QDSElementRemovePageRefs(std::span<const QabObj> deletedPages) {
    remove(deletedPages, [](QabObj) { return true; });
    const LeavingObjects deleted(deletedPages);
    for (const QabObj page : deletedPages) {
        const auto references = elements_.extract(ObjKey(page));
        if (!references) continue;
        for (const QabObj element : references.mapped())
            if (deleted.contains(get(element, atom::Pg))) QabDictRemove(element, atom::Pg);
    }
}

void PageReferences::removeXObjectsOf(std::span<const QabObj> replacedPages) {
    remove(replacedPages,
           [](QabObj item) { return isStream(get(item, isObjectReference(item) ? atom::Obj : atom::Stm)); });
}

void PageReferences::remove(std::span<const QabObj> pages, const std::function<bool(QabObj item)>& isGone) {
    const LeavingObjects leaving(pages);
    ParentRemoval parents(root_);
    VisitedSet examined;
    std::vector<QabObj> emptied;
    for (const QabObj page : pages) {
        const auto references = elements_.find(ObjKey(page));
        if (references == elements_.end()) continue;
        for (const QabObj element : references->second) {
            if (!examined.insert(element) || !has(element, atom::K)) continue;
            std::vector<bool> keep;
            for (const QabObj kid : listOf(get(element, atom::K))) {
                keep.push_back(!isContentItem(kid) || !leaving.contains(QDSKidGetPage(element, kid)) || !isGone(kid));
                if (keep.back() || !isDict(kid)) continue;
                parents.remove(kid, element);
                QabDictRemove(kid, atom::Pg);
            }
            if (std::ranges::count(keep, false) == 0) continue;
            OneOrMany(element, atom::K).keepOnly(keep);
            if (!has(element, atom::K)) emptied.push_back(element);
        }
    }
    parents.finish();
    removeEmpty(std::move(emptied));
}

void PageReferences::removeEmpty(std::vector<QabObj> elements) const {
    VisitedSet removed;
    while (!elements.empty()) {
        const LeavingObjects leaving(elements);
        VisitedSet passed;
        std::vector<QabObj> emptied;
        for (const QabObj element : elements) {
            const QabObj parent = get(element, atom::P);
            if (!isDict(parent) || ObjKey(parent) == ObjKey(root_) || !passed.insert(parent)) continue;
            OneOrMany(parent, atom::K).removeAll(leaving);
            if (!has(parent, atom::K) && removed.insert(parent)) emptied.push_back(parent);
        }
        elements = std::move(emptied);
    }
}

}  // namespace nimbrel
