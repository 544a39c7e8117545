#include "save/linearized/sharing.h"

#include <ranges>
#include <unordered_map>

#include "objects/copy.h"
#include "objects/handle.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

auto laterPages(ObjectOrder& order) { return order.pages | std::views::drop(1); }

/// The references between the objects of the shared object hint table.
class SharedGraph {
public:
    SharedGraph(QabDoc objects, std::vector<bool> members) : objects_(objects), members_(std::move(members)) {}

    bool describes(uint32_t number) const { return members_[number]; }

    const QDSaveIdList& referencesOf(uint32_t number) {
        const auto [known, isNew] = references_.try_emplace(number);
        if (!isNew) return known->second;
        const QabObj object = QabDocGetObjByNum(objects_, number);
        std::vector<QabObj> references;
        for (const QabObj element : elementsOf(object)) QabDocCollectRefs(element, references);
        for (const DictPair& entry : pairsOf(object)) QabDocCollectRefs(entry.value, references);
        for (const QabObj reference : references)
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

void QDLinClassifyShared(ObjectOrder& order, uint32_t objectCount) {
    std::vector<uint32_t> owners(objectCount);
    for (PageObjects& page : laterPages(order)) {
        sortFrom(page.own, 1);
        for (const uint32_t number : page.own) ++owners[number];
    }

    std::vector<bool> listed = sharedOrOnFirstPage(order, objectCount);
    for (PageObjects& page : laterPages(order)) {
        const auto moved = std::ranges::stable_partition(page.own, [&](uint32_t number) { return owners[number] < 2; });
        page.shareable.insert(page.shareable.end(), moved.begin(), moved.end());
        page.own.erase(moved.begin(), moved.end());
        for (const uint32_t number : page.shareable) {
            if (!listed[number]) order.shared.push_back(number);
            listed[number] = true;
        }
    }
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
        for (size_t i = 0; i < found.size() && followed < limit::sharedObjectHints; ++i) {
            const QDSaveIdList& references = graph.referencesOf(found[i]);
            followed += references.size();
            std::ranges::for_each(references, add);
        }
        sortFrom(found);
    }
}

std::vector<bool> sharedOrOnFirstPage(const ObjectOrder& order, uint32_t objectCount) {
    std::vector<bool> members(objectCount);
    for (const QDSaveIdList* list : {&order.pages.front().own, &order.pages.front().shareable, &order.shared})
        for (const uint32_t number : *list) members[number] = true;
    return members;
}

}  // namespace nimbrel
