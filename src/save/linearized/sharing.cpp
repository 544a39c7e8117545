/*
 * Finds which objects the later pages have in common, and lists for each of these pages the shared
 * objects it leads to. QDLinClassifyShared() must run first, once the pages are gathered, because
 * QDLinCollectSharedRefs() reads the list it fills. Both keep a table by old number of the page
 * that used an object last, so nothing has to be cleared between pages. SharedGraph serves the
 * second function and searches an object for references only once.
 */
#include "save/linearized/sharing.h"

#include <ranges>
#include <unordered_map>

#include "objects/copy.h"
#include "objects/handle.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

auto laterPages(ObjectOrder& order) { return order.pages | std::views::drop(1); }

std::vector<QabObj> referencesIn(QabObj object) {
    std::vector<QabObj> references;
    for (const QabObj element : elementsOf(object)) QabDocCollectRefs(element, references);
    for (const DictPair& entry : pairsOf(object)) QabDocCollectRefs(entry.value, references);
    return references;
}

/// The references between the objects of the shared object hint table.
class SharedGraph {
public:
    SharedGraph(QabDoc objects, std::vector<bool> members) : objects_(objects), members_(std::move(members)) {}

    bool describes(uint32_t number) const { return members_[number]; }

    const QDSaveIdList& referencesOf(uint32_t number) {
        // An entry is made even for an object without references, so that it is not searched
        // again. Numbers past the end of the table, which a damaged file may contain, are dropped.
        const auto [known, isNew] = references_.try_emplace(number);
        if (!isNew) return known->second;
        for (const QabObj reference : referencesIn(QabDocGetObjByNum(objects_, number)))
            if (const uint32_t target = handle::number(reference); target < members_.size() && describes(target))
                known->second.push_back(target);
        return known->second;
    }

private:
    QabDoc objects_;
    std::vector<bool> members_;
    std::unordered_map<uint32_t, QDSaveIdList> references_;
};

}  // namespace

void QDLinClassifyShared(ObjectOrder& order, QabDoc objects) {
    const uint32_t objectCount = QabDocGetObjCount(objects);
    std::vector<bool> listed = sharedOrOnFirstPage(order, objectCount);
    const auto share = [&](uint32_t number) {
        if (!listed[number]) order.shared.push_back(number);
        listed[number] = true;
    };

    std::vector<const PageObjects*> users(objectCount);
    for (PageObjects& page : laterPages(order)) {
        const auto use = [&](uint32_t number) {
            // A second page makes the object shared, but the same page naming it twice does not.
            // If page 2 and then page 4 use object 40, it becomes shared at page 4.
            if (const PageObjects* former = std::exchange(users[number], &page); former && former != &page)
                share(number);
        };
        sortFrom(page.own, 1);
        // The page object is left out, so it never counts as used by its own page.
        std::ranges::for_each(page.own | std::views::drop(1), use);
        std::ranges::for_each(page.shareable, use);
    }
    // What these refer to is shared as well, though only the first of the pages lists it.
    for (size_t i = 0; i < order.shared.size(); ++i)
        for (const QabObj reference : referencesIn(QabDocGetObjByNum(objects, order.shared[i])))
            if (const uint32_t number = handle::number(reference); number < objectCount && users[number]) share(number);
    // These are added even if a single page uses them, because the number plan places only a later
    // page's own objects with that page.
    for (const PageObjects& page : laterPages(order)) std::ranges::for_each(page.shareable, share);
    sortFrom(order.shared);
}

void QDLinCollectSharedRefs(ObjectOrder& order, QabDoc objects) {
    const uint32_t objectCount = QabDocGetObjCount(objects);
    std::vector<bool> members = sharedOrOnFirstPage(order, objectCount);
    // A link to the first page needs nothing of it.
    members[order.pages.front().own.front()] = false;
    SharedGraph graph(objects, std::move(members));
    std::vector<const PageObjects*> lastUser(objectCount);
    // Every page may reach every shared object. Hints are only hints, so beyond the limit they name the nearest ones.
    size_t followed = 0;
    // The count of followed references runs on across the pages. Once it reaches the limit, the
    // remaining pages list only their shareable objects and what their own objects are or name
    // directly.
    for (PageObjects& page : laterPages(order)) {
        QDSaveIdList& found = page.sharedReferences;
        const auto add = [&](uint32_t number) {
            if (std::exchange(lastUser[number], &page) != &page) found.push_back(number);
        };
        std::ranges::for_each(page.shareable, add);
        for (const uint32_t number : page.own) {
            if (graph.describes(number)) add(number);
            std::ranges::for_each(graph.referencesOf(number), add);
        }
        // The list grows while it is walked, nearest objects first, so the loop goes by index. The
        // limit is tested before each object, and the references of the last one may exceed it.
        for (size_t i = 0; i < found.size() && followed < limit::sharedObjectHints; ++i) {
            const QDSaveIdList& references = graph.referencesOf(found[i]);
            followed += references.size();
            std::ranges::for_each(references, add);
        }
        sortFrom(found);
    }
}

// Before the classification has run, the shared list is empty and the result covers the first page
// alone. The order must have at least one page.
std::vector<bool> sharedOrOnFirstPage(const ObjectOrder& order, uint32_t objectCount) {
    std::vector<bool> members(objectCount);
    for (const QDSaveIdList* list : {&order.pages.front().own, &order.pages.front().shareable, &order.shared})
        for (const uint32_t number : *list) members[number] = true;
    return members;
}

}  // namespace nimbrel
