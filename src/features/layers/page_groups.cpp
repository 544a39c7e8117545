/*
 * Finds out which groups the pages use, replaces one group by another, and takes leaving groups
 * out of the Order array. GroupSearch walks from the resources and annotations of pages and keeps
 * what it has reached, so pages can be added one after another. LayerSearch answers whether an
 * object leads to a layer and remembers both answers. GroupReplacement and OrderCleaning gather
 * first and change in `run`, so that the reading is over before the document is touched.
 */
#include "features/layers/page_groups.h"

#include <array>
#include <span>

#include "document/document.h"
#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "features/layers/lists.h"
#include "features/layers/records.h"
#include "support/files/waiting.h"
#include "support/limits.h"
#include "support/plugins/notifications.h"

namespace nimbrel {
namespace {

/// Calls `follow` with what may be a layer or lead to one, and `followValues` with dictionaries of such objects.
template <class Follow, class FollowValues>
void forEachLink(QabObj object, Follow follow, FollowValues followValues) {
    // The object may be an array, a dictionary or a stream, so elements and entries are both
    // tried.
    for (const QabObj element : elementsOf(object)) follow(element);
    for (const QUAtom key : {atom::OC, atom::OCGs, "VE"_atom, atom::Resources}) follow(get(object, key));
    for (const QUAtom key : {"Properties"_atom, atom::XObject, atom::Pattern, atom::AP}) followValues(get(object, key));
    // An appearance may be a stream or a dictionary of streams by state, so AP is followed one
    // level deeper than the others.
    for (const DictPair& appearance : pairsOf(get(object, atom::AP))) followValues(appearance.value);
}

/// Puts one group in the place of another wherever pages refer to it.
class GroupReplacement {
public:
    GroupReplacement(QabObj oldGroup, QabObj newGroup) : oldGroup_(oldGroup), newGroup_(newGroup) {}

    /// Returns whether the contents of the page refer to the old group.
    bool findInResources(QabObj page) {
        // Pages often share their resources.
        const auto [affected, isNew] = affected_.try_emplace(ObjKey(QDDictGetInherited(page, atom::Resources)));
        // Only the first page with given resources is searched. Later ones take the stored answer,
        // and their references have been gathered already.
        if (isNew) affected->second = findBelow(affected->first.object());
        return affected->second;
    }

    // The result is dropped on purpose of `affected`: references in annotations are replaced, but
    // they do not make the contents of the page count as changed.
    void findInAnnotations(QabObj page) { findBelow(get(page, atom::Annots)); }

    /// Replaces what has been found.
    void run() const {
        for (const auto& [dict, key] : entries_) QabDictPut(dict, key, newGroup_);
        // The indexes were noted while gathering, so nothing may insert into or remove from these
        // arrays before this runs.
        for (const auto& [array, index] : elements_) QabArrayPut(array, index, newGroup_);
    }

private:
    bool findBelow(QabObj start) {
        GroupSearch search;
        search.searchFrom(start);
        bool affected = false;
        for (const QabObj object : search.objects()) {
            // An object reached from several pages is recorded once, yet marks each of these
            // searches as affected.
            if (!holders_.contains(object) && findIn(object)) holders_.insert(object);
            affected |= holders_.contains(object);
        }
        return affected;
    }

    bool findIn(QabObj object) {
        const size_t before = entries_.size() + elements_.size();
        for (int32_t index = 0; const QabObj element : elementsOf(object)) {
            if (isOld(element)) elements_.emplace_back(object, index);
            ++index;
        }
        for (const QUAtom key : {atom::OC, atom::OCGs})
            if (isOld(get(object, key))) entries_.emplace_back(object, key);
        // GroupSearch follows the values of a Properties dictionary without listing the dictionary
        // itself. Its entries are therefore looked for from the object that holds it, and recorded
        // against the inner dictionary.
        const QabObj properties = get(object, "Properties"_atom);
        for (const DictPair& pair : pairsOf(properties))
            if (isOld(pair.value)) entries_.emplace_back(properties, pair.key);
        return entries_.size() + elements_.size() > before;
    }

    bool isOld(QabObj object) const { return ObjKey(object) == ObjKey(oldGroup_); }

    QabObj oldGroup_, newGroup_;
    VisitedSet holders_;
    std::vector<std::pair<QabObj, QUAtom>> entries_;
    std::vector<std::pair<QabObj, int32_t>> elements_;
    /// By the pages' resources.
    std::unordered_map<ObjKey, bool> affected_;
};

/// Takes groups out of an Order array at every depth, and with them the lists and labels that this leaves empty.
class OrderCleaning {
public:
    OrderCleaning(QabObj order, std::span<const QDOCG> groups) {
        for (const QDOCG group : groups) leaving_.insert(group->dict);
        collect(order);
    }

    /// It takes no memory.
    void run() const {
        // Inner arrays come first, so a list that is emptied is already empty when its parent is
        // reached. If B leaves the order A, [label, B], the inner list shrinks to its label, loses
        // that too, and is then removed, which leaves A.
        for (const QabObj array : arrays_) {
            // Backwards, so that a removal does not shift elements still to be looked at.
            for (size_t index = lengthOf(array); index-- > 0;) {
                const QabObj element = at(array, index);
                const bool isEmptied = isArray(element) && lengthOf(element) == 0;
                if (isEmptied || leaving_.contains(element)) QabArrayRemoveNth(array, int32_t(index));
            }
            // A string left alone is a label with nothing under it.
            if (lengthOf(array) == 1 && isString(at(array, 0))) QabArrayRemoveNth(array, 0);
        }
    }

private:
    void collect(QabObj array, size_t depth = 0) {
        // `seen_` ends cycles and keeps a shared array from being gathered twice. Arrays nested
        // deeper than the limit are not gathered and so stay as they are.
        if (!isArray(array) || depth > limit::nesting || !seen_.insert(array)) return;
        for (const QabObj element : elementsOf(array)) collect(element, depth + 1);
        // Added after its elements have been collected, which gives the order that `run` depends
        // on.
        arrays_.push_back(array);
    }

    VisitedSet leaving_, seen_;
    std::vector<QabObj> arrays_;  ///< Each behind those that are in it.
};

std::vector<QDOCG> groupsUsedBy(QabObj page) {
    GroupSearch search;
    search.searchPage(page);
    std::vector<QDOCG> groups;
    for (const QabObj object : search.objects())
        if (const QDOCG group = QDOCGGetFromQabObj(object)) groups.push_back(group);
    return groups;
}

}  // namespace

void GroupSearch::searchPage(QabObj page) {
    // Resources can come from a parent in the page tree, while annotations are read from the page
    // itself.
    searchFrom(QDDictGetInherited(page, atom::Resources));
    searchFrom(get(page, atom::Annots));
}

void GroupSearch::searchFrom(QabObj start) {
    const auto follow = [this](QabObj object) {
        // `objects_` is both the result and the queue. Since `next_` and `visited_` outlast the
        // call, another start adds just what has not been reached before.
        if ((isDictOrStream(object) || isArray(object)) && visited_.insert(object)) objects_.push_back(object);
    };
    const auto followValues = [&](QabObj dict) {
        // Kept apart from `visited_`, because the same dictionary may also turn up as an object,
        // and the links followed then are different ones.
        if (!isDict(dict) || !listed_.insert(dict)) return;
        for (const DictPair& pair : pairsOf(dict)) follow(pair.value);
    };
    follow(start);
    while (next_ < objects_.size()) forEachLink(objects_[next_++], follow, followValues);
}

bool LayerSearch::refersToLayers(QabObj start) {
    struct Step {
        QabObj object;
        Known* known;
        size_t from;
    };
    std::vector<Step> steps;
    size_t next = 0;
    const auto add = [&](QabObj object, Known& known) {
        if (!isDictOrStream(object) && !isArray(object)) return;
        // An object known to lead to layers is queued again so that the loop can stop at it.
        // Others are entered as plain in advance, which ends cycles; a hit takes this back below.
        // `next` records the step that led here.
        if (known.layered.contains(object) || known.plain.insert(object)) steps.push_back({object, &known, next});
    };
    const auto follow = [&](QabObj object) { add(object, objects_); };
    const auto followValues = [&](QabObj dict) { add(dict, lists_); };
    follow(start);
    for (; next < steps.size(); ++next) {
        // A copy, since following links appends to `steps` and may move its elements.
        const auto [object, known, from] = steps[next];
        if (known->layered.contains(object) || isGroupDict(object) || isMembershipDict(object)) break;
        if (known == &objects_)
            forEachLink(object, follow, followValues);
        else
            for (const DictPair& pair : pairsOf(object)) follow(pair.value);
    }
    // Everything was followed without a hit, so the plain entries stand and later searches skip
    // them. A start that is no container, or is known to be plain, adds no step and also ends
    // here.
    if (next == steps.size()) return false;

    // The others have not been followed to their ends.
    for (const Step& step : steps) step.known->plain.erase(step.object);
    // Goes back from the hit to the start. If step 0 led to 1 and 2, and 2 led to the group in 3,
    // then 3, 2 and 0 are remembered as layered, while 1 is left undecided.
    for (size_t step = next;; step = steps[step].from) {
        steps[step].known->layered.insert(steps[step].object);
        if (step == 0) return true;
    }
}

std::vector<QabObj> LayerSearch::newPatternsBelow(QabObj resources) {
    const size_t before = reached_.objects().size();
    reached_.searchFrom(resources);
    // `reached_` is kept between calls, so this copies what the present call has added. A pattern
    // found below earlier resources is not returned again.
    std::vector<QabObj> patterns(reached_.objects().begin() + before, reached_.objects().end());
    std::erase_if(patterns, [&](QabObj object) {
        return !isStream(object) || !has(object, atom::PatternType) || !refersToLayers(object);
    });
    return patterns;
}

void removeUsedGroups(std::vector<QDOCG>& groups, QDDoc doc, int32_t first, int32_t last) {
    GroupSearch search;
    // The search ends early once every group has been reached.
    for (int32_t number = first; number <= last && !groups.empty(); ++number) {
        search.searchPage(QDDocGetPageObjByNum(doc, number));
        while (!groups.empty() && search.reached(groups.back()->dict)) groups.pop_back();
    }
    // The loop tests the last group alone, so groups further forward may have been reached without
    // being dropped.
    std::erase_if(groups, [&](QDOCG group) { return search.reached(group->dict); });
}

std::vector<QDOCG> QDDocGetOCGsOnlyInPageRange(QDDoc doc, int32_t first, int32_t last) {
    std::vector<QDOCG> groups = optionalContentOf(doc).groups();
    if (groups.empty()) return groups;
    GroupSearch search;
    // Both ends belong to the range. First the groups are narrowed to those that these pages
    // reach; the pages outside can then only take more away.
    for (int32_t number = first; number <= last; ++number) search.searchPage(QDDocGetPageObjByNum(doc, number));
    std::erase_if(groups, [&](QDOCG group) { return !search.reached(group->dict); });
    // For the pages 2 to 4 of 10, these calls search 0 to 1 and 5 to 9. A range that starts at
    // page 0 gives 0 to -1 here, which is no page.
    removeUsedGroups(groups, doc, 0, first - 1);
    removeUsedGroups(groups, doc, last + 1, QDDocGetNumPages(doc) - 1);
    return groups;
}

void changeWithGroups(QDDoc doc, const std::vector<QDOCG>& groups, const std::function<void()>& change) {
    // Without leaving groups the change runs with no notification from here.
    if (groups.empty()) return change();
    const QDOCConfig config = QDDocGetOCConfig(doc);
    runAnnounced([&] { Notify_PDDocOCWillChange(doc, QDOCPagesChanged, config); },
                 [&] {
                     // If this fails, the cleaning is skipped and the failure goes to the closing
                     // notification.
                     change();
                     // The change must not fail any more. A group too many in a viewer's list does no harm.
                     const Uninterrupted cleaning;
                     const LossWatch toldToNobody;
                     // The dictionaries of the groups are read here, after `change`, so `change`
                     // must leave the group records in place.
                     attempt([&] { OrderCleaning(get(QDOCConfigGetQabObj(config), "Order"_atom), groups).run(); });
                 },
                 [&](QUErrorCode failure) { Notify_PDDocOCDidChange(doc, QDOCPagesChanged, config, failure); });
}

}  // namespace nimbrel

using namespace nimbrel;

QDOCG* QDPageGetOCGs(QDPage page) {
    return guarded([&] {
        require(page != nullptr);
        // A page that cannot be searched gives null, just like a page without groups. A null page
        // is an error.
        return valueOr(GroupListPtr(), [&] { return listForHostOrNull(groupsUsedBy(page->object)); });
    });
}

void QDPageEnumOCGs(QDPage page, QDOCGEnumProc proc, void* clientData) {
    if (!proc) return;
    guarded([&] {
        require(page != nullptr);
        attempt([&] {
            // The groups are gathered before the first call, so `holds` has to confirm that each
            // still exists when its turn comes.
            for (const QDOCG group : groupsUsedBy(page->object))
                if (optionalContentOf(page->doc).holds(group) && !proc(group, clientData)) return;
        });
    });
}

void QDDocReplaceOCG(QDOCG oldGroup, QDOCG newGroup) {
    guarded([&] {
        const QDDoc doc = QDOCGGetQDDoc(oldGroup);
        require(doc == QDOCGGetQDDoc(newGroup), QUErrGroupsOfTwoDocuments);
        // Without this, the cleaning below would take the group out of the order although it stays
        // in use.
        if (oldGroup == newGroup) return;

        const LossWatch losses;
        GroupReplacement replacement(oldGroup->dict, newGroup->dict);
        std::vector<PagePtr> affected;
        for (int32_t number = 0; number < QDDocGetNumPages(doc); ++number) {
            // Each page is attempted by itself, so one failure does not end the loop; `losses` is
            // asked about it before anything is changed.
            attempt([&] {
                PagePtr page = acquirePage(doc, number);
                replacement.findInAnnotations(page->object);
                // Affected pages are held on to, so that they need not be acquired again for the
                // notifications after the change.
                if (replacement.findInResources(page->object)) affected.push_back(std::move(page));
            });
        }
        QabObj order = nullObj;
        QDOCConfigGetOCGOrder(QDDocGetOCConfig(doc), &order);
        // The old group is taken out of the order and the new one is not put in its place. The
        // arrays are gathered now and changed later.
        const OrderCleaning withoutOld(order, std::array{oldGroup});
        requireArrived();
        losses.check();  // A page that could not be read would go on naming the old group.

        // Gathering is finished and the checks have passed, so the steps from here on just apply
        // what was noted.
        const Uninterrupted change;
        replacement.run();
        withoutOld.run();
        for (const PagePtr& page : affected) QDPageNotifyContentsDidChange(page.get());
    });
}
