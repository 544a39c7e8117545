#include "features/structure/page_references.h"

#include <nimbrel/structure.h>

#include <algorithm>
#include <unordered_set>

#include "document/entries.h"
#include "document/trees/sorted_tree.h"
#include "features/structure/content_items.h"
#include "features/structure/one_or_many.h"
#include "features/structure/parent_tree.h"
#include "support/call_bounds.h"

namespace nimbrel {

/// What leads from lost content to its elements. It would keep those that have lost all.
class ParentRemoval {
public:
    explicit ParentRemoval(QabObj root) : tree_(get(root, atom::ParentTree)), reader_(tree_) {}

    /// For a page or an annotation that leaves with everything on it. `isParent` tells its elements from those of
    /// others: some programs bring pages from other documents with the keys that they had there.
    void removeAllOf(QabObj object, const std::function<bool(QabObj element)>& isParent) {
        for (const QUAtom entry : {atom::StructParent, atom::StructParents}) {
            const auto key = getInt(object, entry);
            if (!key) continue;
            const std::vector<QabObj> parents = listOf(reader_.find(*key));
            const auto first = std::ranges::find_if(parents, isDict);
            if (first == parents.end() || isParent(*first)) keys_.insert(*key);
        }
    }

    void remove(QabObj element, QabObj item) {
        const bool isMarked = isMarkedContent(item);
        const QabObj holder = isMarked ? MarkedContentPlace(element, item).holder() : get(item, atom::Obj);
        lost_[ObjKey(holder)].push_back({element, isMarked ? MarkedContentPlace(element, item).mcid : std::nullopt});
    }

    void finish() {
        for (const auto& [holder, items] : lost_) {
            const QUAtom entry = items.front().mcid ? atom::StructParents : atom::StructParent;
            const auto key = getInt(holder.object(), entry);
            if (!key || keys_.contains(*key) || !forgetParents(reader_.find(*key), items)) continue;
            keys_.insert(*key);
            QabDictRemove(holder.object(), entry);
        }
        if (!keys_.empty()) NumberTree(tree_).removeAll(keys_);
    }

private:
    struct Item {
        QabObj element;
        std::optional<int32_t> mcid;
    };

    /// Answers whether the entry says nothing any more.
    static bool forgetParents(QabObj entry, const std::vector<Item>& items) {
        const auto isParentOf = [&](const Item& item, QabObj parent) { return ObjKey(parent) == ObjKey(item.element); };
        if (!isArray(entry)) return isDict(entry) && isParentOf(items.front(), entry);
        for (const Item& item : items)
            if (item.mcid && *item.mcid >= 0 && isParentOf(item, at(entry, *item.mcid)))
                QabArrayPut(entry, *item.mcid, nullObj);
        return std::ranges::all_of(elementsOf(entry), isNull);
    }

    QabObj tree_;
    ParentTreeReader reader_;
    std::unordered_set<int32_t> keys_;
    std::unordered_map<ObjKey, std::vector<Item>> lost_;
};

namespace {

/// Whether elements have content of one kind below them. What it has found out about one spares the search of others.
class ContentSearch {
public:
    explicit ContentSearch(PageReferences::ItemTest counts) : counts_(std::move(counts)) {}

    bool findsBelow(QabObj element) {
        if (fertile_.contains(ObjKey(element))) return true;
        struct Step {
            QabObj element;
            int32_t kid = 0;
        };
        std::vector<Step> path;
        std::unordered_set<ObjKey> visited;
        const auto enter = [&](QabObj next) {
            // In a damaged file, elements may share kids or even a whole array of them.
            const QabObj kids = get(next, atom::K);
            if (barren_.contains(ObjKey(next)) || !visited.emplace(next).second) return;
            if (!isArray(kids) || visited.emplace(kids).second) path.push_back({next});
        };
        for (enter(element); !path.empty();) {
            Step& step = path.back();
            const OneOrMany kids(step.element, atom::K);
            if (step.kid >= kids.size()) {
                path.pop_back();
                continue;
            }
            const QabObj kid = kids.at(step.kid++);
            // What has no structure type may be an item that does not say so.
            const bool isItem = isContentItem(kid) || (isDict(kid) && !has(kid, atom::S));
            if (isItem ? counts_(step.element, kid) : fertile_.contains(ObjKey(kid))) {
                for (const Step& above : path) fertile_.emplace(above.element);
                return true;
            }
            if (isDict(kid) && !isItem) enter(kid);
        }
        barren_.merge(visited);
        return false;
    }

private:
    PageReferences::ItemTest counts_;
    std::unordered_set<ObjKey> barren_, fertile_;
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
            if (isContentItem(kid)) {
                add(QDSKidGetPage(node, kid), node);
                add(get(kid, atom::Obj), node);
            } else {
                pending.push_back(kid);
            }
        }
        // What cannot be read for the moment only seems to be null.
        if (std::ranges::count(keep, false) > 0 && !hasLost()) OneOrMany(node, atom::K).keepOnly(keep);
    }
}

bool PageReferences::isBelowRoot(QabObj element) const { return isDict(element) && ObjKey(element) != ObjKey(root_); }

void PageReferences::add(QabObj place, QabObj element) {
    if (place.bits == nullObj.bits) return;
    std::vector<QabObj>& elements = elements_[ObjKey(place)];
    if (elements.empty() || elements.back().bits != element.bits) elements.push_back(element);
}

void PageReferences::QDSElementRemovePageRefs(std::span<const QabObj> deletedPages,
                                              std::span<const QabObj> deletedAnnots) {
    std::vector<QabObj> places(deletedPages.begin(), deletedPages.end());
    places.insert(places.end(), deletedAnnots.begin(), deletedAnnots.end());
    const LeavingObjects leaving(places);
    ParentRemoval parents(root_);
    for (const QabObj place : places) {
        const auto references = elements_.find(ObjKey(place));
        parents.removeAllOf(place, [&](QabObj element) {
            const bool isListed =
                references != elements_.end() &&
                std::ranges::any_of(references->second, [&](QabObj each) { return ObjKey(each) == ObjKey(element); });
            return isListed || leaving.contains(get(element, atom::Pg));
        });
    }
    const auto lossOf = [&](QabObj element, QabObj item) {
        const bool isGone = leaving.contains(QDSKidGetPage(element, item)) || leaving.contains(get(item, atom::Obj));
        return isGone ? Loss::Whole : Loss::None;
    };
    remove(places, leaving, lossOf, parents);
    for (const QabObj place : places) elements_.erase(ObjKey(place));
}

void PageReferences::removeContents(QabObj page, const std::function<Loss(QabObj item)>& lossOf) {
    ParentRemoval parents(root_);
    const auto lossOnPage = [&](QabObj element, QabObj item) {
        return ObjKey(QDSKidGetPage(element, item)) == ObjKey(page) ? lossOf(item) : Loss::None;
    };
    remove({&page, 1}, LeavingObjects({}), lossOnPage, parents);
}

void PageReferences::exchangeContents(std::span<const QabObj> pages) {
    const LeavingObjects exchanging(pages);
    ParentRemoval parents(root_);
    const auto lossOf = [&](QabObj element, QabObj item) {
        const bool isDrawn = isStream(get(item, isObjectReference(item) ? atom::Obj : atom::Stm));
        return isDrawn && exchanging.contains(QDSKidGetPage(element, item)) ? Loss::Whole : Loss::None;
    };
    remove(pages, LeavingObjects({}), lossOf, parents, Texts::Stay);
}

void PageReferences::moveContents(QabObj page, QabObj form) {
    if (const auto key = getInt(page, atom::StructParents)) {
        QabDictPut(form, atom::StructParents, makeInt(*key));
        QabDictRemove(page, atom::StructParents);
    }
    const auto references = elements_.find(ObjKey(page));
    if (references == elements_.end()) return;
    for (const QabObj element : references->second) {
        OneOrMany kids(element, atom::K);
        for (int32_t index = 0; index < kids.size(); ++index) {
            const QabObj kid = kids.at(index);
            if (!isMarkedContent(kid) || has(kid, atom::Stm) || ObjKey(QDSKidGetPage(element, kid)) != ObjKey(page))
                continue;
            const QabObj mcid = isInteger(kid) ? kid : get(kid, atom::MCID);
            kids.replace(
                index,
                makeDict(QabObjGetDoc(element),
                         {{atom::Type, makeName(atom::MCR)}, {atom::Pg, page}, {atom::Stm, form}, {atom::MCID, mcid}}));
        }
    }
}

void PageReferences::remove(std::span<const QabObj> places, const LeavingObjects& leaving, const LossOfItem& lossOf,
                            ParentRemoval& parents, Texts texts) const {
    VisitedSet examined, reworded;
    std::vector<QabObj> losers;
    std::vector<std::vector<QabObj>> lostKids;
    for (const QabObj place : places) {
        const auto references = elements_.find(ObjKey(place));
        if (references == elements_.end()) continue;
        for (const QabObj element : references->second) {
            if (!examined.insert(element)) continue;
            std::vector<QabObj> lost;
            for (const QabObj kid : listOf(get(element, atom::K))) {
                const Loss loss = isContentItem(kid) ? lossOf(element, kid) : Loss::None;
                if (texts == Texts::Go && loss != Loss::None && !isDict(get(kid, atom::Obj)))
                    forgetWording(element, reworded);
                if (loss != Loss::Whole) continue;
                parents.remove(element, kid);
                lost.push_back(kid);
            }
            if (lost.empty() && !leaving.contains(get(element, atom::Pg))) continue;
            losers.push_back(element);
            lostKids.push_back(std::move(lost));
        }
    }
    // The texts go first. If memory runs out meanwhile, the next attempt still finds the elements by what they lose.
    if (texts == Texts::Go)
        forgetTexts(losers, [&](QabObj element, QabObj item) {
            return !isContentItem(item) || lossOf(element, item) != Loss::Whole;
        });
    parents.finish();
    for (size_t i = 0; i < losers.size(); ++i) {
        OneOrMany(losers[i], atom::K).removeAll(LeavingObjects(lostKids[i]));
        if (leaving.contains(get(losers[i], atom::Pg))) QabDictRemove(losers[i], atom::Pg);
    }
    removeEmpty(std::move(losers));
}

void PageReferences::forgetWording(QabObj element, VisitedSet& examined) const {
    for (; isBelowRoot(element) && examined.insert(element); element = get(element, atom::P))
        for (const QUAtom text : {atom::ActualText, "E"_atom})
            if (has(element, text)) QabDictRemove(element, text);
}

void PageReferences::forgetTexts(std::span<const QabObj> elements, const ItemTest& isLeft) const {
    ContentSearch search(isLeft);
    VisitedSet examined;
    for (QabObj element : elements) {
        for (; isBelowRoot(element) && examined.insert(element); element = get(element, atom::P)) {
            if (search.findsBelow(element)) break;
            for (const QUAtom text : {atom::T, atom::Alt, atom::ActualText, "E"_atom, atom::A})
                if (has(element, text)) QabDictRemove(element, text);
        }
    }
}

void PageReferences::removeEmpty(std::vector<QabObj> elements) const {
    std::erase_if(elements, [](QabObj element) { return has(element, atom::K); });
    VisitedSet removed;
    while (!elements.empty()) {
        const LeavingObjects leaving(elements);
        VisitedSet passed;
        std::vector<QabObj> emptied;
        for (const QabObj element : elements) {
            if (has(element, atom::ID)) attempt([&] { QDSElementClearID(element); });
            const QabObj parent = get(element, atom::P);
            if (!isBelowRoot(parent)) continue;
            if (passed.insert(parent)) OneOrMany(parent, atom::K).removeAll(leaving);
            if (!has(parent, atom::K) && removed.insert(parent)) emptied.push_back(parent);
            // Bookmarks and other elements may still lead to it.
            QabObjDestroy(element);
        }
        elements = std::move(emptied);
    }
}

}  // namespace nimbrel
