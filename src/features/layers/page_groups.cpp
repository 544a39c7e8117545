#include "features/layers/page_groups.h"

#include "document/document.h"
#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "features/layers/records.h"
#include "support/limits.h"

namespace nimbrel {
namespace {

/// Visits everything through which a page can refer to a group, the groups included.
class GroupSearch {
public:
    bool reached(QDOCG group) const { return visited_.contains(group->dict); }

    void searchPage(QabObj page) {
        follow(QDDictGetInherited(page, atom::Resources));
        follow(get(page, atom::Annots));
        while (!pending_.empty()) {
            const QabObj object = pending_.back();
            pending_.pop_back();
            search(object);
        }
    }

private:
    void follow(QabObj object) {
        if ((isDictOrStream(object) || isArray(object)) && visited_.insert(object)) pending_.push_back(object);
    }

    void followValues(QabObj dict) {
        if (!isDict(dict) || !listed_.insert(dict)) return;
        for (const DictPair& pair : pairsOf(dict)) follow(pair.value);
    }

    void search(QabObj object) {
        for (const QabObj element : elementsOf(object)) follow(element);
        for (const QUAtom key : {atom::OC, atom::OCGs, "VE"_atom, atom::Resources}) follow(get(object, key));
        for (const QUAtom key : {"Properties"_atom, atom::XObject, atom::Pattern, atom::AP})
            followValues(get(object, key));
        for (const DictPair& appearance : pairsOf(get(object, atom::AP))) followValues(appearance.value);
    }

    std::vector<QabObj> pending_;
    VisitedSet visited_, listed_;
};

class OrderCleaner {
public:
    explicit OrderCleaner(std::span<const QDOCG> groups) {
        for (const QDOCG group : groups) leaving_.insert(group->dict);
    }

    void clean(QabObj array, size_t depth = 0) {
        if (depth > limit::nesting || !cleaned_.insert(array)) return;
        for (size_t index = lengthOf(array); index-- > 0;) {
            const QabObj element = at(array, index);
            if (isArray(element)) clean(element, depth + 1);
            const bool emptied = isArray(element) && lengthOf(element) == 0;
            if (emptied || leaving_.contains(element)) QabArrayRemoveNth(array, int32_t(index));
        }
        if (lengthOf(array) == 1 && isString(at(array, 0))) QabArrayRemoveNth(array, 0);
    }

private:
    VisitedSet leaving_, cleaned_;
};

}  // namespace

std::vector<QDOCG> QDDocGetOCGsOnlyInPageRange(QDDoc doc, int32_t first, int32_t last) {
    std::vector<QDOCG> groups = optionalContentOf(doc).groups();
    const int32_t pageCount = QDDocGetNumPages(doc);
    GroupSearch search;
    // The search ends early once every group has been reached.
    for (int32_t number = 0; number < pageCount && !groups.empty(); ++number) {
        if (number >= first && number <= last) continue;
        search.searchPage(QDDocGetPageObjByNum(doc, number));
        while (!groups.empty() && search.reached(groups.back())) groups.pop_back();
    }
    std::erase_if(groups, [&](QDOCG group) { return search.reached(group); });
    return groups;
}

void QDOCOrderRemoveOCGs(QabObj order, std::span<const QDOCG> groups) {
    if (isArray(order)) OrderCleaner(groups).clean(order);
}

}  // namespace nimbrel
