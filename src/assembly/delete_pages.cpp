// Deleting pages, and what the rest of the document says about them.
#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "assembly/remembered.h"
#include "document/document.h"
#include "document/entries.h"
#include "document/page_work.h"
#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "document/pages/page_tree_edit.h"
#include "document/progress.h"
#include "document/trees/sorted_tree.h"
#include "edit/page_contents.h"
#include "edit/page_resources.h"
#include "features/layers/page_groups.h"
#include "features/navigation/beads.h"
#include "features/structure/page_references.h"
#include "support/atoms.h"
#include "support/plugins/notifications.h"
#include "support/unchecked_budget.h"

namespace nimbrel {
namespace {

/// Takes widgets out of a form, together with the fields that have no others.
class WidgetRemoval {
public:
    explicit WidgetRemoval(QabObj form) : topFields_(get(form, atom::Fields)), calculated_(get(form, "CO"_atom)) {}

    void run(const std::vector<QabObj>& widgets) {
        std::vector<QabObj> emptied = leave(widgets, /*areWidgets=*/true);
        while (!emptied.empty()) {
            std::vector<QabObj> fields = leave(emptied, /*areWidgets=*/false);
            // Actions of other pages may still name them.
            for (const QabObj field : emptied) QabObjDestroy(field);
            emptied = std::move(fields);
        }
    }

private:
    /// Passes once over the kids of each field that loses any, and returns the fields that are left empty.
    std::vector<QabObj> leave(const std::vector<QabObj>& leaving, bool areWidgets) {
        const LeavingObjects leavers(leaving);
        if (isArray(calculated_)) leavers.takeOutOf(calculated_);
        VisitedSet passed;
        std::vector<QabObj> emptied;
        for (const QabObj kid : leaving) {
            const QabObj parent = getDict(kid, atom::Parent).value_or(nullObj);
            const QabObj kids = isNull(parent) ? topFields_ : get(parent, atom::Kids);
            // In a damaged file, fields may share an array of kids.
            if (!passed.insert(parent) || (isArray(kids) && !passed.insert(kids))) continue;
            attempt([&] {
                // The options of a button name its widgets one by one; those of a choice field are the user's.
                const QabObj options = get(parent, atom::Opt);
                if (areWidgets && isArray(options) && isName(QDDictGetInherited(kid, atom::FT), atom::Btn)) {
                    std::vector<bool> stays;
                    for (const QabObj sibling : elementsOf(kids)) stays.push_back(!leavers.contains(sibling));
                    keepElements(options, stays);
                }
                leavers.takeOutOf(kids);
            });
            if (!isNull(parent) && lengthOf(kids) == 0 && emptied_.insert(parent)) emptied.push_back(parent);
        }
        return emptied;
    }

    QabObj topFields_, calculated_;
    VisitedSet emptied_;
};

void QDPageRemoveWidgetFields(QDDoc doc, std::vector<QabObj> annots) {
    const auto form = getDict(catalogOf(doc), atom::AcroForm);
    if (!form) return;
    std::erase_if(annots, [](QabObj annot) { return !isName(get(annot, atom::Subtype), atom::Widget); });
    WidgetRemoval(*form).run(annots);
}

void QDDocRemoveStructPageRefs(QDDoc doc, std::span<const QabObj> pages, std::span<const QabObj> annots) {
    const QabObj root = get(catalogOf(doc), atom::StructTreeRoot);
    std::unordered_set<int32_t> keys;
    for (const QabObj annot : annots)
        if (const auto key = getInt(annot, atom::StructParent)) keys.insert(*key);
    for (const QabObj page : pages)
        if (const auto key = getInt(page, atom::StructParents)) keys.insert(*key);
    if (const auto parentTree = getDict(root, atom::ParentTree); parentTree && !keys.empty())
        NumberTree(*parentTree).removeAll(keys);
    if (!isDict(root)) return;
    rememberedBy<PageReferences>(doc).obtain([&] { return PageReferences(root); }).QDSElementRemovePageRefs(pages);
}

void removeThreadsWithoutBeads(QDDoc doc) {
    for (int32_t index = QDDocGetNumThreads(doc); index-- > 0;) {
        const QabObj thread = QDDocGetThread(doc, index);
        if (isDict(get(thread, atom::F))) continue;
        QDDocRemoveThread(doc, index);
        QabObjDestroy(thread);
    }
    if (QDDocGetNumThreads(doc) == 0) QabDictRemove(catalogOf(doc), atom::Threads);
}

/// Looks all of them up before anything changes, and fails for a tree so deep that taking them out would never end.
std::vector<QabObj> pageObjects(QDDoc doc, int32_t first, int32_t last) {
    constexpr int64_t costOfAncestor = 500;
    const UncheckedBudget budget(workAllowedFor(doc->objects));
    std::vector<QabObj> pages;
    for (int32_t number = first; number <= last; ++number) {
        const QabObj page = QDDocGetPageObjByNum(doc, number);
        require(isDict(page), error::BadRoot);
        spendWork(std::ssize(ancestorsOf(page)) * costOfAncestor);
        pages.push_back(page);
    }
    return pages;
}

/// How many pages list an annotation, or a whole list of them, besides the first that does.
class AnnotationUses {
public:
    explicit AnnotationUses(QDDoc doc) {
        VisitedSet seen;
        const auto isFirstUse = [&](QabObj object) {
            const bool isNew = seen.insert(object);
            if (!isNew) ++furtherUses_[ObjKey(object)];
            return isNew;
        };
        for (int32_t number = 0; number < QDDocGetNumPages(doc); ++number) {
            const QabObj page = valueOr(nullObj, [&] { return QDDocGetPageObjByNum(doc, number); });
            const QabObj list = get(page, atom::Annots);
            if (isArray(list) && isFirstUse(list))
                for (const QabObj annot : elementsOf(list)) isFirstUse(annot);
        }
    }

    /// Takes one use away, and answers whether it was the last.
    bool release(QabObj object) {
        const auto uses = furtherUses_.find(ObjKey(object));
        if (uses == furtherUses_.end()) return true;
        if (--uses->second == 0) furtherUses_.erase(uses);
        return false;
    }

private:
    std::unordered_map<ObjKey, int32_t> furtherUses_;
};

/// Whether more than its page may lead to an annotation: the form, the structure tree, or a reply and a pop-up window.
bool isKnownElsewhere(QabObj annot) {
    return !isName(get(annot, atom::Subtype), atom::Link) || has(annot, atom::StructParent);
}

/// The annotations that nothing may lead to any more without `pages`. Those that are on other pages too stay.
std::vector<QabObj> annotationsLeavingWith(std::span<const QabObj> pages, QDDoc doc) {
    std::vector<QabObj> annots;
    VisitedSet plainLists;
    for (const QabObj page : pages) {
        const QabObj list = get(page, atom::Annots);
        if (!isArray(list) || plainLists.contains(list)) continue;
        // Most pages have only links, which spares the search of all the others.
        const std::vector<QabObj> listed = elementsOf(list);
        if (std::ranges::none_of(listed, isKnownElsewhere)) {
            plainLists.insert(list);
            continue;
        }
        AnnotationUses& uses = rememberedBy<AnnotationUses>(doc).obtain([&] { return AnnotationUses(doc); });
        if (!uses.release(list)) continue;
        for (const QabObj annot : listed)
            if (uses.release(annot) && isKnownElsewhere(annot)) annots.push_back(annot);
    }
    return annots;
}

void removePages(QDDoc doc, int32_t first, int32_t last, const Progress& progress) {
    PageTreeEdit edit(doc);
    const std::vector<QabObj> pages = pageObjects(doc, first, last);
    const std::vector<QabObj> annots = annotationsLeavingWith(pages, doc);
    const size_t progressStep = std::max<size_t>(1, pages.size() / 100);
    for (const QabObj page : pages) noteOrphans(doc, QDDictGetInherited(page, atom::Resources));
    QDPageTreeUnlink(pages);
    for (size_t done = 0; done < pages.size(); ++done) {
        if (done % progressStep == 0) progress.set(int32_t(done));
        QDPageDiscardQDEContent(doc, pages[done]);
    }
    // The pages have gone already, so what is damaged cannot stop their deletion.
    attempt([&] { QDPageDestroyBeads(pages); });
    attempt([&] { QDPageRemoveWidgetFields(doc, annots); });
    attempt([&] { QDDocRemoveStructPageRefs(doc, pages, annots); });
    edit.erased(first, int32_t(pages.size()));
    // What still refers to them must not keep them in the file.
    for (const QabObj page : pages) QabObjDestroy(page);
    for (const QabObj annot : annots) QabObjDestroy(annot);
}

void deletePages(QDDoc doc, int32_t first, int32_t last, const QDProgressMonitor* monitor, void* monitorData) {
    require(std::ranges::none_of(doc->pageCache.records(first, last), QDPageIsInUse), error::PagesInUse);
    const int32_t count = last - first + 1;
    // The clean-up after the last page counts as a fifth of the pages.
    const Progress progress(monitor, monitorData, count + count / 5);
    removePages(doc, first, last, progress);
    QDDocSetFlags(doc, QDDocFlagChanged);
    removeThreadsWithoutBeads(doc);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDDocDeletePages(QDDoc doc, int32_t first, int32_t last, const QDProgressMonitor* monitor, void* monitorData) {
    guarded([&] {
        passPageEditGate(doc);
        if (last == QDLastPage) last = QDDocGetNumPages(doc) - 1;
        require(first >= 0 && first <= last && last < QDDocGetNumPages(doc));

        const auto deleteWithLayers = [&] {
            const std::vector<QDOCG> unused = QDDocGetOCGsOnlyInPageRange(doc, first, last);
            if (unused.empty()) return deletePages(doc, first, last, monitor, monitorData);
            const QDOCConfig config = QDDocGetOCConfig(doc);
            runAnnounced([&] { Notify_PDDocOCWillChange(doc, QDOCPagesChanged, config); },
                         [&] {
                             deletePages(doc, first, last, monitor, monitorData);
                             QDOCOrderRemoveOCGs(get(QDOCConfigGetQabObj(config), "Order"_atom), unused);
                         },
                         [&](QUErrorCode failure) { Notify_PDDocOCDidChange(doc, QDOCPagesChanged, config, failure); });
        };
        runAnnounced(
            [&] {
                Notify_PDDocWillChangePages(doc, QDPagesDeleted, first, last);
                Notify_PDDocWillDeletePages(doc, first, last);
            },
            [&] {
                auto& annotationUses = rememberedBy<AnnotationUses>(doc);
                auto& references = rememberedBy<PageReferences>(doc);
                annotationUses.open();
                references.open();
                deleteWithLayers();
                annotationUses.keep();
                references.keep();
            },
            [&](QUErrorCode failure) {
                Notify_PDDocDidDeletePages(doc, first, last, failure);
                Notify_PDDocDidChangePages(doc, QDPagesDeleted, first, last, failure);
            });
    });
}
