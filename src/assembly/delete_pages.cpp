// Deleting pages, and what the rest of the document says about them.
#include <algorithm>
#include <unordered_set>

#include "content/page/page_work.h"
#include "document/document.h"
#include "document/entries.h"
#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "document/pages/page_tree_edit.h"
#include "document/progress.h"
#include "document/trees/sorted_tree.h"
#include "edit/page_contents.h"
#include "features/layers/page_groups.h"
#include "features/navigation/beads.h"
#include "features/structure/page_references.h"
#include "support/atoms.h"
#include "support/plugins/notifications.h"

namespace nimbrel {
namespace {

/// Takes widgets out of a form, together with the fields that have no others.
class WidgetRemoval {
public:
    explicit WidgetRemoval(QabObj topFields) : topFields_(topFields) {}

    void run(std::vector<QabObj> leaving) {
        for (bool areWidgets = true; !leaving.empty(); areWidgets = false) leaving = leaveParents(leaving, areWidgets);
    }

private:
    /// Passes once over the kids of each field that loses any, and returns the fields that are left empty.
    std::vector<QabObj> leaveParents(const std::vector<QabObj>& leaving, bool areWidgets) {
        VisitedSet gone, passed;
        for (const QabObj kid : leaving) gone.insert(kid);
        std::vector<QabObj> emptied;
        for (const QabObj kid : leaving) {
            const QabObj parent = getDict(kid, atom::Parent).value_or(nullObj);
            const QabObj kids = isNull(parent) ? topFields_ : get(parent, atom::Kids);
            // In a damaged file, fields may share an array of kids.
            if (!passed.insert(parent) || (isArray(kids) && !passed.insert(kids))) continue;
            attempt([&] {
                std::vector<bool> stays;
                for (const QabObj sibling : elementsOf(kids)) stays.push_back(!gone.contains(sibling));
                // The options of a button name its widgets one by one; those of a choice field are the user's.
                if (areWidgets && isName(QDDictGetInherited(kid, atom::FT), atom::Btn))
                    keepElements(get(parent, atom::Opt), stays);
                keepElements(kids, stays);
            });
            if (!isNull(parent) && lengthOf(kids) == 0 && emptied_.insert(parent)) emptied.push_back(parent);
        }
        return emptied;
    }

    QabObj topFields_;
    VisitedSet emptied_;
};

void QDPageRemoveWidgetFields(QDDoc doc, std::vector<QabObj> annots) {
    const auto form = getDict(catalogOf(doc), atom::AcroForm);
    if (!form) return;
    std::erase_if(annots, [](QabObj annot) { return !isName(get(annot, atom::Subtype), atom::Widget); });
    WidgetRemoval(get(*form, atom::Fields)).run(std::move(annots));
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
    QDSElementRemovePageRefs(root, pages);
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
    const WorkBudget budget(workAllowedFor(doc->objects));
    std::vector<QabObj> pages;
    for (int32_t number = first; number <= last; ++number) {
        const QabObj page = QDDocGetPageObjByNum(doc, number);
        require(isDict(page), error::BadRoot);
        spendWork(std::ssize(ancestorsOf(page)) * costOfAncestor);
        pages.push_back(page);
    }
    return pages;
}

/// Whether more than its page may list an annotation: the form or the structure tree.
bool isListedElsewhere(QabObj annot) {
    return isName(get(annot, atom::Subtype), atom::Widget) || has(annot, atom::StructParent);
}

/// The annotations to take out of the form and the structure tree with `pages`, which begin at number `first`. Those
/// that are on other pages too stay. Most documents have none, which spares the search of all their pages.
std::vector<QabObj> annotationsLeavingWith(std::span<const QabObj> pages, QDDoc doc, int32_t first) {
    // Pages may also share a whole list of them.
    VisitedSet leaving, lists, otherLists;
    std::vector<QabObj> annots;
    for (const QabObj page : pages) {
        if (!lists.insert(get(page, atom::Annots))) continue;
        for (const QabObj annot : elementsOf(get(page, atom::Annots)))
            if (isListedElsewhere(annot) && leaving.insert(annot)) annots.push_back(annot);
    }

    for (int32_t number = 0; number < QDDocGetNumPages(doc) && !annots.empty(); ++number) {
        if (number >= first && number < first + int32_t(pages.size())) continue;
        const QabObj page = valueOr(nullObj, [&] { return QDDocGetPageObjByNum(doc, number); });
        if (!otherLists.insert(get(page, atom::Annots))) continue;
        for (const QabObj annot : elementsOf(get(page, atom::Annots))) leaving.erase(annot);
    }
    std::erase_if(annots, [&](QabObj annot) { return !leaving.contains(annot); });
    return annots;
}

void removePages(QDDoc doc, int32_t first, int32_t last, const Progress& progress) {
    PageTreeEdit edit(doc);
    const std::vector<QabObj> pages = pageObjects(doc, first, last);
    const std::vector<QabObj> annots = annotationsLeavingWith(pages, doc, first);
    const size_t progressStep = std::max<size_t>(1, pages.size() / 100);
    for (size_t done = 0; done < pages.size(); ++done) {
        if (done % progressStep == 0) progress.set(int32_t(done));
        QDPageTreeUnlink(pages[done]);
        QDPageDiscardQDEContent(doc, pages[done]);
    }
    // The pages have gone already, so what is damaged cannot stop their deletion.
    attempt([&] { QDPageDestroyBeads(pages); });
    attempt([&] { QDPageRemoveWidgetFields(doc, annots); });
    attempt([&] { QDDocRemoveStructPageRefs(doc, pages, annots); });
    edit.erased(first, int32_t(pages.size()));
    for (const QabObj page : pages) QabObjDestroy(page);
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
            deleteWithLayers,
            [&](QUErrorCode failure) {
                Notify_PDDocDidDeletePages(doc, first, last, failure);
                Notify_PDDocDidChangePages(doc, QDPagesDeleted, first, last, failure);
            });
    });
}
