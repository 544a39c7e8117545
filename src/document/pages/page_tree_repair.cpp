// Finding out how many pages a page tree really has, and mending what it gets wrong.
#include <nimbrel/notifications.h>

#include <ranges>

#include "document/document.h"
#include "document/pages/lost_pages.h"
#include "document/pages/page.h"
#include "document/pages/page_tree_edit.h"
#include "document/remote.h"
#include "objects/change_count.h"
#include "objects/copy.h"
#include "objects/load_watch.h"
#include "support/atoms.h"
#include "support/files/waiting.h"

namespace nimbrel {
namespace {

/// A tree of this many pages is not walked in full when its upper levels agree with its count.
constexpr int32_t largeTreePages = 512;
constexpr int checkedLevels = 3;
constexpr int32_t pageTreeLoopWarning = 5;

bool hasParent(QabObj kid, QabObj node) { return ObjKey(get(kid, atom::Parent)) == ObjKey(node); }

/// Counts the upper levels, and takes the word of the nodes below them.
struct ShallowCount {
    int64_t QDPageTreeCountShallow(QabObj node, int depth = 0) {
        const QabObj kids = get(node, atom::Kids);
        if (!isArray(kids)) return 1;
        markPageKids(kids);
        if (!visited.insert(kids)) return 0;
        if (depth >= checkedLevels) return declaredPageCount(node);

        int64_t count = 0;
        for (const QabObj kid : elementsOf(kids)) {
            count += QDPageTreeCountShallow(kid, depth + 1);
            metWrongParent = metWrongParent || !hasParent(kid, node);
        }
        return count;
    }

    VisitedSet visited;
    bool metWrongParent = false;
};

/// Counts the whole tree, and notes what is to be mended in it.
class FullCount {
public:
    FullCount(QDDoc doc, QabObj root, bool isOpening) : doc_(doc), isOpening_(isOpening) {
        const LoadWatch loads(*doc->objects);
        enter(root);
        while (!path_.empty()) {
            if (path_.back().next < path_.back().kidCount)
                visitNextKid();
            else
                leave();
        }
        loads.check();
    }

    int32_t pages() const { return pages_; }

    void mendTree() const {
        for (const auto& [kids, index] : surplusKids_ | std::views::reverse) QabArrayRemoveNth(kids, int32_t(index));
        for (const auto& [node, count] : wrongCounts_) QabDictPut(node, atom::Count, makeInt(count));
    }

private:
    struct Level {
        QabObj node, kids;
        size_t kidCount;
        size_t next = 0;
        int32_t pages = 0;
        /// Kids that are not even dictionaries.
        int32_t strays = 0;
    };

    void enter(QabObj node) {
        const QabObj kids = get(node, atom::Kids);
        markPageKids(kids);
        if (visited_.insert(kids)) return path_.push_back({node, kids, lengthOf(kids)});
        Notify_PDDocStreamWarning(doc_, pageTreeLoopWarning, nullptr);
        dropKid();
    }

    void visitNextKid() {
        Level& level = path_.back();
        const QabObj kid = at(level.kids, level.next);
        if (QDPageTreeIsPage(kid)) return finishKid(1);
        if (isDict(kid)) return enter(kid);
        ++level.strays;
        ++level.next;
    }

    void leave() {
        const Level level = path_.back();
        path_.pop_back();
        // A stray kid stands for a lost page if the node has counted one.
        const int32_t pages = std::clamp(declaredPageCount(level.node), level.pages, level.pages + level.strays);
        if (getInt(level.node, atom::Count) != pages) wrongCounts_.emplace_back(level.node, pages);
        if (path_.empty())
            pages_ = pages;
        else if (pages == 0 && isOpening_)  // Later, a host may be about to fill it.
            dropKid();
        else
            finishKid(pages);
    }

    void finishKid(int32_t pages) {
        path_.back().pages += pages;
        ++path_.back().next;
    }

    void dropKid() {
        surplusKids_.emplace_back(path_.back().kids, path_.back().next);
        finishKid(0);
    }

    QDDoc doc_;
    bool isOpening_;
    std::vector<Level> path_;
    VisitedSet visited_;
    int32_t pages_ = 0;
    std::vector<std::pair<QabObj, size_t>> surplusKids_;
    std::vector<std::pair<QabObj, int32_t>> wrongCounts_;
};

bool upperLevelsAgree(QabObj root, int32_t declared) {
    ShallowCount shallow;
    const int64_t counted = shallow.QDPageTreeCountShallow(root);
    if (shallow.metWrongParent) QDPageTreeFixParents(root);
    return counted == declared;
}

/// Counts objects that exist: the highest object number costs a file nothing.
bool hasMoreObjectsThan(QabDoc objects, int32_t count) {
    const auto countDown = [](QabObj, QabObj, void* left) -> QUBool { return (*static_cast<int32_t*>(left))-- > 0; };
    return !QabDocEnumIndirect(objects, countDown, &count);
}

int32_t QDPageTreeCountRepair(QDDoc doc, QabObj root, bool isOpening) {
    const int32_t declared = declaredPageCount(root);
    // The page table is sized by the count, which is therefore never believed beyond the number of objects.
    const bool plausible = (declared < largeTreePages && uint32_t(declared) < QabDocGetObjCount(doc->objects)) ||
                           hasMoreObjectsThan(doc->objects, declared);
    // Later, a host has changed something, and need not have kept the counts.
    if (isOpening && plausible && declared >= largeTreePages && upperLevelsAgree(root, declared)) return declared;
    if (!isArray(get(root, atom::Kids))) return plausible ? declared : 0;

    const FullCount full(doc, root, isOpening);
    full.mendTree();
    return isOpening && plausible && full.pages() == 0 ? declared : full.pages();
}

QabObj QDPageTreeMakeBlankPage(QabDoc objects, QabObj parent) {
    const QabObj page = makePageDict(objects, defaultMediaBox);
    setParent(page, parent);
    return page;
}

/// Kids of the root that are no dictionaries stand for the pages that are found nowhere else.
void replaceStrayKids(QDDoc doc, QabObj root, int64_t pageCount) {
    const LoadWatch loads(*doc->objects);
    const QabObj kids = get(root, atom::Kids);
    const std::vector<QabObj> found = elementsOf(kids);
    if (std::ranges::all_of(found, isDict)) return;
    loads.check();
    for (const QabObj kid : found)
        if (isDict(kid)) pageCount -= pagesBelow(kid);
    for (auto index = int32_t(found.size()); index-- > 0;) {
        if (isDict(found[index])) continue;
        const bool isCounted = pageCount-- > 0;
        const QabObj standIn = isCounted ? QDPageTreeMakeBlankPage(doc->objects, root) : root;
        // Who opens a file for repair goes on without what that does not find.
        if (!doc->objects->repairAllowed) doc->attachments.obtain<LostPages>().standIns.emplace(standIn, found[index]);
        if (isCounted)
            QabArrayPut(kids, index, standIn);
        else
            QabArrayRemoveNth(kids, index);
    }
}

PageTable readPageTree(QDDoc doc) {
    require(!isNull(catalogOf(doc)), error::BadRoot);
    QabObj root = get(catalogOf(doc), atom::Pages);
    require(!isNull(root), error::BadPagesRoot);

    const KeepDirtyState repairsAreNoChange(doc->objects);
    const bool isOpening = !QDDocIsRegistered(doc);
    int32_t count = QDPageTreeCountRepair(doc, root, isOpening);
    if (count == 0 && (isName(get(root, atom::Type), atom::Page) || QDPageTreeIsPage(root))) {
        root = makePageTreeRoot(doc, {root}, 1);
        count = 1;
    }
    if (isOpening && count > 0) replaceStrayKids(doc, root, count);
    PageTable table;
    table.reset(root, count);
    return table;
}

void QDDocRemapPageRecords(QDDoc doc) {
    PageTable& table = doc->pageTable;
    doc->pageCache.renumber(0, [&](QDPage page) {
        if (page->object.bits != nullObj.bits) return table.numberOf(page->object);
        page->setObject(valueOr(nullObj, [&] { return table.page(page->number); }));
        return page->number < table.size() ? page->number : -1;
    });
}

}  // namespace

void QDPageTreeFixParents(QabObj root) {
    VisitedSet visited;
    visited.insert(root);
    for (std::vector<QabObj> pending = {root}; !pending.empty();) {
        const QabObj node = pending.back();
        pending.pop_back();
        for (const QabObj kid : elementsOf(get(node, atom::Kids))) {
            if (!isDict(kid) || !visited.insert(kid)) continue;
            if (!hasParent(kid, node)) setParent(kid, node);
            pending.push_back(kid);
        }
    }
}

bool separateRepeatedPages(QDDoc doc) {
    struct Place {
        QabObj node;
        int32_t index;
    };
    const QabObj root = get(catalogOf(doc), atom::Pages);
    std::vector<Place> pending;
    VisitedSet visited;
    const auto enter = [&](QabObj node) {
        const QabObj kids = get(node, atom::Kids);
        if (visited.insert(kids))
            for (auto index = int32_t(lengthOf(kids)); index-- > 0;) pending.push_back({node, index});
    };

    bool foundAny = false;
    for (enter(root); !pending.empty();) {
        const auto [node, index] = pending.back();
        pending.pop_back();
        const QabObj kids = get(node, atom::Kids), kid = at(kids, index);
        if (isArray(get(kid, atom::Kids))) {
            enter(kid);
        } else if (isDict(kid) && !visited.insert(kid)) {
            const QabObj copy = indirectCopyOf(doc->objects, kid);
            setParent(copy, node);
            QabArrayPut(kids, index, copy);
            foundAny = true;
        }
    }
    if (!foundAny) return false;

    const std::lock_guard lock(doc->pageCache.lock);
    doc->pageTable.reset(root, doc->pageTable.size());
    for (const QDPage page : doc->pageCache.records())
        if (!isNull(page->object)) page->setObject(valueOr(nullObj, [&] { return doc->pageTable.page(page->number); }));
    return true;
}

void QDDocBuildPageTable(QDDoc doc) {
    const std::lock_guard lock(doc->pageCache.lock);
    // Reading mends the tree.
    ++doc->pageTreeEdits;
    const ScopeExit done([&] { --doc->pageTreeEdits; });
    // Without the memory for a new table, the old one serves until somebody asks again.
    ScopeExit keepOld([&] { doc->pageTreeChangesKnown = UINT64_MAX; });
    PageTable table;
    const QUErrorCode failure = attempt([&] { table = readPageTree(doc); });
    require(!isPassing(failure), failure);
    doc->pageTable = std::move(table);
    if (failure == 0) QDDocRemapPageRecords(doc);
    forgetSharedAnnotations(doc);
    keepOld.dismiss();
    doc->pageTreeChangesKnown = pageTreeChangeCountOf(doc->objects);
    raiseIf(failure);
}

void followPageTree(QDDoc doc) {
    const auto isInStep = [&] { return doc->pageTreeChangesKnown == pageTreeChangeCountOf(doc->objects); };
    if (isInStep()) return;
    const auto follow = [&] {
        // Another thread may be reading the tree, and the old table must not serve this one.
        const std::lock_guard lock(doc->pageCache.lock);
        if (doc->pageTreeEdits > 0 || isInStep()) return;
        QDDocStopRemoteBrowse(doc);
        QDPageTreeFixParents(get(catalogOf(doc), atom::Pages));
        QDDocBuildPageTable(doc);
    };
    attempt([&] { waitingUnlocked(follow); });
}

}  // namespace nimbrel
