// Deleting pages, and what the rest of the document says about them.
#include <nimbrel/trees.h>

#include <algorithm>

#include "document/document.h"
#include "document/entries.h"
#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "document/pages/page_tree_edit.h"
#include "document/progress.h"
#include "edit/page_contents.h"
#include "features/layers/page_groups.h"
#include "features/navigation/beads.h"
#include "features/structure/page_references.h"
#include "support/atoms.h"
#include "support/plugins/notifications.h"

namespace nimbrel {
namespace {

/// Takes a widget out of the form, together with the fields that had no other.
void removeWidget(QabObj widget, QabObj topFields) {
    const std::vector<QabObj> ancestors = ancestorsOf(widget);
    // The options of a button name its widgets one by one; those of a choice field are the user's.
    if (!ancestors.empty() && isName(QDDictGetInherited(widget, atom::FT), atom::Btn))
        if (const auto options = getArray(ancestors.front(), atom::Opt))
            QabArrayRemoveNth(*options, QDArrayFindObj(get(ancestors.front(), atom::Kids), widget));

    QabObj leaving = widget;
    for (const QabObj field : ancestors) {
        const QabObj kids = get(field, atom::Kids);
        QabArrayRemove(kids, leaving);
        if (lengthOf(kids) > 0) return;
        leaving = field;
    }
    QabArrayRemove(topFields, leaving);
}

void QDPageRemoveWidgetFields(QDDoc doc, std::span<const QabObj> annots) {
    const auto form = getDict(catalogOf(doc), atom::AcroForm);
    if (!form) return;
    for (const QabObj annot : annots)
        if (isName(get(annot, atom::Subtype), atom::Widget))
            attempt([&] { removeWidget(annot, get(*form, atom::Fields)); });
}

void QDDocRemoveStructPageRefs(QDDoc doc, std::span<const QabObj> pages, std::span<const QabObj> annots) {
    const QabObj root = get(catalogOf(doc), atom::StructTreeRoot);
    if (const auto parentTree = getDict(root, atom::ParentTree)) {
        for (const QabObj annot : annots)
            if (const auto key = getInt(annot, atom::StructParent)) QDNumTreeRemove(*parentTree, *key);
        for (const QabObj page : pages)
            if (const auto key = getInt(page, atom::StructParents)) QDNumTreeRemove(*parentTree, *key);
    }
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

/// Looks all of them up before anything changes.
std::vector<QabObj> pageObjects(QDDoc doc, int32_t first, int32_t last) {
    std::vector<QabObj> pages;
    for (int32_t number = first; number <= last; ++number) {
        pages.push_back(QDDocGetPageObjByNum(doc, number));
        require(isDict(pages.back()), error::BadRoot);
    }
    return pages;
}

/// The annotations of `pages`, which begin at number `first`, but for those that are on other pages too.
std::vector<QabObj> annotationsLeavingWith(std::span<const QabObj> pages, QDDoc doc, int32_t first) {
    VisitedSet leaving;
    std::vector<QabObj> annots;
    for (const QabObj page : pages)
        for (const QabObj annot : elementsOf(get(page, atom::Annots)))
            if (leaving.insert(annot)) annots.push_back(annot);

    for (int32_t number = 0; number < QDDocGetNumPages(doc) && !annots.empty(); ++number) {
        if (number >= first && number < first + int32_t(pages.size())) continue;
        const QabObj page = valueOr(nullObj, [&] { return QDDocGetPageObjByNum(doc, number); });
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
        QDPageDestroyBeads(pages[done]);
        QDPageTreeUnlink(pages[done]);
        QDPageDiscardQDEContent(doc, pages[done]);
    }
    QDPageRemoveWidgetFields(doc, annots);
    // The pages have gone already, so a damaged structure tree cannot stop their deletion.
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
