/*
 * Inserts, moves and unlinks pages in the page tree, and keeps the page table and the page records
 * in step with it. An operation opens a `PageTreeEdit`, which brings the table up to date, then
 * changes kids, counts and parent links, and reports the change to the edit. When the edit closes,
 * it either marks the patched table as current or has it read afresh. Inserting yields the path of
 * nodes up to the root, along which nodes that have grown too wide are split. Steps that need
 * memory come first where possible, so that a failure leaves a usable tree.
 */
#include "document/pages/page_tree_edit.h"

#include <algorithm>
#include <unordered_map>

#include "document/document.h"
#include "document/entries.h"
#include "document/number_arrays.h"
#include "document/pages/inherited.h"
#include "document/pages/page.h"
#include "document/remote.h"
#include "objects/change_count.h"
#include "objects/copy.h"
#include "support/atoms.h"
#include "support/plugins/notifications.h"

namespace nimbrel {
namespace {

/// A node is split in two when it reaches this many kids.
constexpr size_t splitKidCount = 16;  // given

void addToCount(QabObj node, int64_t delta) {
    // The sum is formed in 64 bits and clamped, so a wrong count in the file can neither overflow
    // nor go below zero: 3 and -5 give 0.
    QabDictPut(node, atom::Count, makeInt(int32_t(std::clamp<int64_t>(declaredPageCount(node) + delta, 0, INT32_MAX))));
}

int32_t indexAmongKids(QabObj kid, QabObj parent) {
    const int32_t index = QDArrayFindObj(get(parent, atom::Kids), kid);
    // Fails where a kid names a parent that does not list it.
    require(index >= 0, error::BadPagesRoot);
    return index;
}

QabObj makeNode(QabDoc objects, int32_t pageCount) {
    return makeIndirectDict(
        objects,
        {{atom::Type, makeName(atom::Pages)}, {atom::Count, makeInt(pageCount)}, {atom::Kids, makeArray(objects)}});
}

void adopt(QabObj node, QabObj kid) {
    append(get(node, atom::Kids), kid);
    setParent(kid, node);
}

/// A new node that hands down the same attributes and has room for the second half of the node's kids.
QabObj makeSibling(QabDoc objects, QabObj node) {
    const QabObj sibling = makeNode(objects, 0);
    // Kids that move to the sibling stop inheriting from the node, so what it hands down has to be
    // there as well.
    for (const QUAtom key : {atom::MediaBox, atom::CropBox, atom::Rotate, atom::Resources})
        QabDictPut(sibling, key, QabObjCopyDirect(objects, get(node, key)));

    const std::vector<QabObj> kids = elementsOf(get(node, atom::Kids));
    int64_t pages = 0;
    for (const QabObj kid : std::span(kids).subspan(kids.size() / 2)) {
        // The nulls hold the places, so that `leaveKidsTo` has nothing to allocate. Of 17 kids,
        // the last 9 are to move.
        append(get(sibling, atom::Kids), nullObj);
        pages += pagesBelow(kid);
    }
    addToCount(sibling, pages);
    return sibling;
}

/// Gives them to the sibling, once that is in the tree. Takes no memory.
void leaveKidsTo(QabObj sibling, QabObj node) {
    const QabObj kids = get(node, atom::Kids), moved = get(sibling, atom::Kids);
    // Working from the back keeps the order: of the kids a, b, c, d, first d goes to slot 1 and
    // then c to slot 0.
    for (size_t index = lengthOf(moved); index-- > 0;) {
        const auto last = int32_t(lengthOf(kids)) - 1;
        const QabObj kid = at(kids, last);
        QabArrayRemoveNth(kids, last);
        QabArrayPut(moved, int32_t(index), kid);
        setParent(kid, sibling);
    }
    // The pages have moved sideways, so the counts further up stay as they are.
    addToCount(node, -int64_t(declaredPageCount(sibling)));
}

void splitNodes(QDDoc doc, std::span<const QabObj> path) {
    // A split gives the parent one more kid, so the parent is looked at next. The climb ends at
    // the first node that is narrow enough.
    for (; !path.empty() && lengthOf(get(path[0], atom::Kids)) >= splitKidCount; path = path.subspan(1)) {
        const QabObj node = path[0], sibling = makeSibling(doc->objects, node);
        // The root has no parent to take the sibling, so a new root is put above both. The node
        // still counts all the pages here, since its kids have not moved yet, which makes its
        // count the right total.
        if (path.size() == 1) {
            makePageTreeRoot(doc, {node, sibling}, declaredPageCount(node));
        } else {
            setParent(sibling, path[1]);
            // Directly behind the node, so that the pages keep their order.
            QabArrayInsert(get(path[1], atom::Kids), indexAmongKids(node, path[1]) + 1, sibling);
        }
        leaveKidsTo(sibling, node);
    }
}

/// `path` leads from a node that has just gained a kid up to the root. Without the memory for it, the nodes stay wide.
void QDPageTreeSplitNode(QDDoc doc, std::span<const QabObj> path) {
    const LossWatch toldToNobody;
    attempt([&] { splitNodes(doc, path); });
}

/// Returns the nodes above the new kid, from below. After a failure, the tree is as it was.
std::vector<QabObj> insertNear(QabObj inserted, QabObj neighbour, Side side) {
    const QabObj parent = get(neighbour, atom::Parent);
    const int32_t index = indexAmongKids(neighbour, parent);
    std::vector<QabObj> ancestors = ancestorsOf(neighbour);
    // Creates the entry ahead of time, so that setting it after the insertion merely overwrites
    // it. A page that is being moved keeps its old link until the insertion has worked.
    if (!has(inserted, atom::Parent)) setParent(inserted, parent);
    QabArrayInsert(get(parent, atom::Kids), side == Side::After ? index + 1 : index, inserted);
    setParent(inserted, parent);
    // A single page adds 1, and a subtree adds the count it declares.
    for (const QabObj node : ancestors) addToCount(node, pagesBelow(inserted));
    return ancestors;
}

/// Links a page in behind page `after`, which is numbered as the page table has it.
void linkPage(QDDoc doc, QabObj page, int32_t after) {
    // With no pages there is no neighbour to link to, so the page gets a new root.
    if (doc->pageTable.size() == 0)
        makePageTreeRoot(doc, {page}, 1);
    else
        QDPageTreeInsertNear(doc, page, doc->pageTable.page(std::max(after, 0)),
                             after < 0 ? Side::Before : Side::After);
}

/// Takes a page out again that has just been linked in. It takes no memory.
void takeOut(QabObj page) {
    const LossWatch earlierLossesDoNotMatter;
    const QabObj parent = get(page, atom::Parent), kids = get(parent, atom::Kids);
    // From the back, because a removal shifts the kids behind it.
    for (size_t index = lengthOf(kids); index-- > 0;)
        if (ObjKey(at(kids, index)) == ObjKey(page)) QabArrayRemoveNth(kids, int32_t(index));
    for (QabObj node = parent; !isNull(node); node = get(node, atom::Parent)) addToCount(node, -1);
}

/// Resolves QDLastPage, and fails for a place that the document does not have.
int32_t placeAfter(QDDoc doc, int32_t after) {
    const int32_t count = QDDocGetNumPages(doc);
    // In an empty document this gives -1, and the new page becomes number 0.
    if (after == QDLastPage) return count - 1;
    require(after >= QDBeforeFirstPage && after < count);
    return after;
}

/// Moves a page within its tree, or leaves it where it is.
void relinkPage(QDDoc doc, QabObj page, QabObj neighbour, Side side) {
    const std::vector<QabObj> oldNodes = ancestorsOf(page);
    require(!oldNodes.empty(), error::BadPagesRoot);
    const QabObj kids = get(oldNodes[0], atom::Kids);
    const int32_t place = indexAmongKids(page, oldNodes[0]);
    // Tells whether the insertion will push the kept place back by one. Moving D behind A in A, B,
    // C, D keeps place 3 and gives A, D, B, C, null, so the null to remove is at 4.
    const bool shifts =
        ObjKey(get(neighbour, atom::Parent)) == ObjKey(oldNodes[0]) && indexAmongKids(neighbour, oldNodes[0]) < place;
    // Its place is kept, so that nothing can keep it from going back.
    QabArrayPut(kids, place, nullObj);
    ScopeExit putBack([&] { QabArrayPut(kids, place, page); });
    const std::vector<QabObj> nodes = insertNear(page, neighbour, side);
    putBack.dismiss();
    QabArrayRemoveNth(kids, place + shifts);
    // `insertNear` has added 1 to each node above the new place, so nodes above both places end
    // with the count they had.
    for (const QabObj node : oldNodes) addToCount(node, -1);

    // Nodes that lost their last kid leave as well, from below. The root stays, even when it is
    // empty.
    for (size_t i = 0; i + 1 < oldNodes.size() && lengthOf(get(oldNodes[i], atom::Kids)) == 0; ++i)
        QabArrayRemoveNth(get(oldNodes[i + 1], atom::Kids), indexAmongKids(oldNodes[i], oldNodes[i + 1]));
    QDPageTreeSplitNode(doc, nodes);
}

void movePage(QDDoc doc, int32_t after, int32_t from, int32_t to) {
    PageTreeEdit edit(doc);
    // The numbers are equal when a page is to go behind itself. The tree is left alone, but the
    // edit is still told, so that it need not read the tree again.
    if (from != to) {
        const PagePtr page = acquirePage(doc, from);
        const QabObj neighbour = doc->pageTable.page(std::max(after, 0));
        require(ObjKey(neighbour) != ObjKey(page->object), error::BadPagesRoot);
        const Uninterrupted change;
        // Has to come before the move, while the old parents still supply the inherited values;
        // the new ones may hand down others.
        QDPageMakeSelfContained(page.get());
        relinkPage(doc, page->object, neighbour, after < 0 ? Side::Before : Side::After);
    }
    edit.moved(from, to);
}

}  // namespace

// Anything without an array of kids counts as one page, even if it is no dictionary.
int32_t pagesBelow(QabObj kid) { return isArray(get(kid, atom::Kids)) ? declaredPageCount(kid) : 1; }

QabObj makePageDict(QabDoc objects, const QUFixedRect& mediaBox) {
    return makeIndirectDict(
        objects, {{atom::Type, makeName(atom::Page)}, {atom::MediaBox, QDFixedRectToArray(objects, &mediaBox)}});
}

void setParent(QabObj kid, QabObj parent) {
    // A /Parent entry has to be a reference, which a direct node cannot offer.
    if (QabObjIsIndirect(parent) && isDict(kid)) QabDictPut(kid, atom::Parent, parent);
}

QabObj QDPagesNodeNew(QabDoc objects, std::span<const QabObj> kids) {
    const QabObj node = makeNode(objects, 0);
    int64_t pages = 0;
    for (const QabObj kid : kids) {
        adopt(node, kid);
        pages += pagesBelow(kid);
    }
    addToCount(node, pages);
    return node;
}

QabObj makePageTreeRoot(QDDoc doc, std::initializer_list<QabObj> kids, int32_t pageCount) {
    const QabObj root = makeNode(doc->objects, pageCount), list = get(root, atom::Kids);
    // What needs memory is done in this loop, while the catalog still names the old root: the
    // parent links and a null for each kid.
    for (const QabObj kid : kids) {
        setParent(kid, root);
        append(list, nullObj);
    }
    // From here on, it takes no memory. The old root may be a direct object, which has to leave the catalog first.
    QabDictPut(catalogOf(doc), atom::Pages, root);
    for (int32_t index = 0; const QabObj kid : kids) QabArrayPut(list, index++, kid);
    return root;
}

void QDPageTreeInsertNear(QDDoc doc, QabObj inserted, QabObj neighbour, Side side) {
    QDPageTreeSplitNode(doc, insertNear(inserted, neighbour, side));
}

void QDPageTreeUnlink(std::span<const QabObj> pages) {
    std::unordered_map<ObjKey, int32_t> lostPages;
    VisitedSet roots;
    for (const QabObj page : pages) {
        const std::vector<QabObj> ancestors = ancestorsOf(page);
        require(!ancestors.empty(), error::BadPagesRoot);
        // Each page counts once for every node above it, which gives the amounts to subtract
        // below.
        for (const QabObj node : ancestors) ++lostPages[ObjKey(node)];
        roots.insert(ancestors.back());
    }
    // A node leaves with the last of its kids. Its Count may be wrong.
    std::vector<QabObj> leaving(pages.begin(), pages.end());
    std::unordered_map<ObjKey, size_t> lostKids;
    // The list grows while it is walked: a node joins it when the last of its kids has been
    // counted, and its own parent is then examined in turn. Roots are kept out, so an emptied tree
    // still has one.
    for (size_t i = 0; i < leaving.size(); ++i) {
        const QabObj node = get(leaving[i], atom::Parent);
        if (!roots.contains(node) && ++lostKids[ObjKey(node)] == lengthOf(get(node, atom::Kids)))
            leaving.push_back(node);
    }
    const LeavingObjects leavers(leaving);
    for (const auto& [node, count] : lostPages) {
        // A leaving node goes as a whole, so its own kids and count need no update.
        if (leavers.contains(node.object())) continue;
        leavers.takeOutOf(get(node.object(), atom::Kids));
        addToCount(node.object(), -count);
    }
}

void QDPageMakeSelfContained(QDPage page) {
    const QabDoc objects = page->doc->objects;
    const QabObj dict = page->object;
    // Taken before the first entry is written, so that all of them come from the same state of the
    // page. Entries that the page has itself are left as they are.
    const PageGeometry geometry = geometryOf(page);
    if (!has(dict, atom::CropBox)) QabDictPut(dict, atom::CropBox, QDFixedRectToArray(objects, &geometry.cropBox));
    if (!has(dict, atom::MediaBox)) QabDictPut(dict, atom::MediaBox, QDFixedRectToArray(objects, &geometry.mediaBox));
    if (!has(dict, atom::Rotate)) QabDictPut(dict, atom::Rotate, makeInt(geometry.rotation));
    if (!has(dict, atom::Resources))
        QabDictPut(dict, atom::Resources, QabObjCopyDirect(objects, QDPageGetQabResources(page)));
}

void passPageEditGate(QDDoc doc) {
    require(doc != nullptr);
    require(QDDocCanModifyPages(doc) || doc->security.pageEditAllowed, error::NotPermitted);
    // The allowance is good for one edit and is used up here, even if the document's permissions
    // would have sufficed.
    doc->security.pageEditAllowed = false;
}

PageTreeEdit::PageTreeEdit(QDDoc doc) : doc_(doc) {
    QDDocStopRemoteBrowse(doc);
    followPageTree(doc);
    // Edits climb the /Parent links, which opening a small document leaves unchecked.
    if (!doc->pageTable.isResolved()) QDPageTreeFixParents(get(catalogOf(doc), atom::Pages));
    patchable_ = doc->pageTable.resolveAll();
    // A page listed twice has no single number, so the table cannot be patched. Giving each place
    // its own object may cure that; if not, the tree is read again when the edit ends.
    if (!patchable_ && separateRepeatedPages(doc)) patchable_ = doc->pageTable.resolveAll();
    // Comes last, because the destructor that takes it back does not run if the constructor fails.
    ++doc->pageTreeEdits;
}

PageTreeEdit::~PageTreeEdit() {
    const LossWatch toldToNobody;  // Without the memory for it, the tree is read when somebody asks.
    --doc_->pageTreeEdits;
    if (patched_)
        doc_->pageTreeChangesKnown = pageTreeChangeCountOf(doc_->objects);
    else
        attempt([&] { QDDocBuildPageTable(doc_); });
}

template <class Change>
void PageTreeEdit::follow(Change change) {
    const LossWatch toldToNobody;  // The tree has changed already, and is read afresh instead.
    // The change runs first, so the page records get their new numbers even when the table cannot
    // be patched.
    patched_ = attempt(change) == 0 && patchable_;
}

void PageTreeEdit::inserted(int32_t number, std::span<const QabObj> pages) {
    follow([&] {
        // With 2 pages inserted at 3, the record of page 5 becomes 7.
        doc_->pageCache.renumber(number, [&](QDPage record) { return record->number + int32_t(pages.size()); });
        if (patchable_)
            for (int32_t next = number; const QabObj page : pages) doc_->pageTable.insert(next++, page);
    });
}

void PageTreeEdit::erased(int32_t first, int32_t count) {
    follow([&] {
        // With 3 pages erased from 2 on, the record of page 4 gets -1, for a page that is gone,
        // and that of page 5 becomes 2.
        doc_->pageCache.renumber(
            first, [&](QDPage record) { return record->number < first + count ? -1 : record->number - count; });
        if (patchable_) doc_->pageTable.erase(first, count);
    });
}

void PageTreeEdit::moved(int32_t from, int32_t to) {
    follow([&] {
        doc_->pageCache.renumber(std::min(from, to), [&](QDPage record) {
            if (record->number == from) return to;
            // The number is worked out as if the page had been taken out and then put in at `to`.
            // For a move from 1 to 3, page 2 becomes 1, page 3 becomes 2, and page 4 goes to 3 and
            // back to 4.
            const int32_t without = record->number > from ? record->number - 1 : record->number;
            return without >= to ? without + 1 : without;
        });
        if (!patchable_) return;
        const QabObj page = doc_->pageTable.page(from);
        // `to` counts without the moved page, so the erasure has to come before the insertion.
        doc_->pageTable.erase(from, 1);
        doc_->pageTable.insert(to, page);
    });
}

}  // namespace nimbrel

using namespace nimbrel;

QDPage QDDocCreatePage(QDDoc doc, int32_t after, const QUFixedRect* mediaBox) {
    return guarded([&] {
        passPageEditGate(doc);
        require(mediaBox != nullptr);
        after = placeAfter(doc, after);

        PagePtr created;
        const auto insert = [&] {
            // Optional, so that the edit can be closed before `acquirePage` looks the new page up
            // by its number.
            std::optional<PageTreeEdit> edit(doc);
            const LossWatch losses;
            const Uninterrupted change;
            const QabObj page = makePageDict(doc->objects, *mediaBox);
            linkPage(doc, page, after);
            // From here on a failure takes the page out of the tree again, until `dismiss` at the
            // end.
            ScopeExit undo([&] { takeOut(page); });
            edit->inserted(after + 1, {&page, 1});
            edit.reset();
            created = acquirePage(doc, after + 1);
            // Turns a loss noted on the way into a failure while the undo is still armed.
            losses.check();
            undo.dismiss();
        };
        runAnnounced([&] { Notify_PDDocWillInsertPages(doc, after, nullptr, 0, 0); }, insert,
                     [&](QUErrorCode failure) {
                         Notify_PDDocDidChangePages(doc, QDPagesInserted, after, after + 1, failure);
                         Notify_PDDocDidInsertPages(doc, after, nullptr, 0, 0, failure);
                     });
        Notify_PDDocDidChangeThumbs(doc);
        return created;
    });
}

void QDDocMovePage(QDDoc doc, int32_t after, int32_t index) {
    guarded([&] {
        require(doc != nullptr);
        require(QDDocCanModifyPages(doc), error::NotPermitted);
        after = placeAfter(doc, after);
        if (index == QDLastPage) index = QDDocGetNumPages(doc) - 1;
        require(index >= 0 && index < QDDocGetNumPages(doc));
        // Nothing to do, and nothing to announce: a lone page has nowhere to go, and this page
        // already follows `after`.
        if (QDDocGetNumPages(doc) == 1 || index == after + 1) return;

        // The number the page will have afterwards. Moving page 1 behind page 3 gives 3, since
        // page 3 drops to 2; moving page 4 behind page 1 gives 2.
        const int32_t destination = index <= after ? after : after + 1;
        const auto [first, last] = std::minmax(index, destination);
        const auto move = [&] {
            movePage(doc, after, index, destination);
            QDDocSetFlags(doc, QDDocFlagChanged);
        };
        runAnnounced([&] { Notify_PDDocWillMovePages(doc, after, index, index); }, move,
                     [&](QUErrorCode failure) {
                         // After the move, the page in front has the number `destination - 1`,
                         // which can differ from the `after` announced before: 2 instead of 3 when
                         // page 1 goes behind page 3.
                         Notify_PDDocDidMovePages(doc, destination - 1, index, index, failure);
                         Notify_PDDocDidChangePages(doc, QDPagesMoved, first, last, failure);
                     });
    });
}
