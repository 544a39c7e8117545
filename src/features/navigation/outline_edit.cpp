// Inserting, unlinking, opening and closing the items of an outline, and what that does to their ancestors' counts.

#include "document/pages/inherited.h"
#include "features/navigation/outline.h"
#include "objects/document.h"
#include "support/error.h"
#include "support/plugins/notifications.h"

namespace nimbrel {
namespace {

/// Visits the ancestors that show the item's lines, or would if they were open: those up to the first closed one.
/// Returns that one; the null object when all are open.
template <class Visit>
QDBookmark forEachCountingAncestor(QDBookmark item, Visit visit) {
    // All are found before the first is changed, which takes no memory.
    VisitedSet visited;
    visited.insert(item);
    std::vector<QDBookmark> nodes;
    bool isClosed = false;
    for (QDBookmark node = QDBookmarkGetParent(item); !isClosed && !isNull(node) && visited.insert(node);
         node = QDBookmarkGetParent(node)) {
        nodes.push_back(node);
        isClosed = countOf(node) < 0;
    }
    for (const QDBookmark node : nodes)
        if (!visit(node)) return nullObj;
    return isClosed ? nodes.back() : nullObj;
}

/// The count of an item that has gained or lost lines, and stays as open or closed as it is.
int64_t countWith(QDBookmark item, int64_t lines) {
    const int64_t count = countOf(item);
    return count < 0 ? count - lines : count + lines;
}

/// False when an ancestor has no count, which ends the change there.
bool toggle(QDBookmark item) {
    const int64_t lines = -countOf(item);
    setCount(item, lines);
    bool complete = true;
    forEachCountingAncestor(item, [&](QDBookmark ancestor) {
        complete = storedCountOf(ancestor).has_value();
        if (complete) setCount(ancestor, countWith(ancestor, lines));
        return complete;
    });
    return complete;
}

void countInserted(QDBookmark item) {
    const int64_t lines = linesOf(item);
    const QDBookmark closed = forEachCountingAncestor(item, [&](QDBookmark ancestor) {
        setCount(ancestor, countWith(ancestor, lines));
        return true;
    });
    if (!isNull(closed)) QDBookmarkSetOpen(closed, true);
}

void countRemoved(QDBookmark item) {
    const int64_t lines = linesOf(item);
    forEachCountingAncestor(item, [&](QDBookmark ancestor) {
        if (const int64_t count = countWith(ancestor, -lines); count != 0)
            setCount(ancestor, count);
        else
            QabDictRemove(ancestor, atom::Count);
        return true;
    });
}

/// A gap among the children of a parent. A null neighbour stands for that end of the row.
struct Gap {
    QDBookmark parent, before, after;
};

Gap gapBefore(QDBookmark item) {
    const QDBookmark parent = QDBookmarkGetParent(item);
    const bool isFirst = QabObjEqual(get(parent, atom::First), item);
    return {parent, isFirst ? nullObj : QDBookmarkGetPrev(item), item};
}

Gap gapAfter(QDBookmark item) {
    const QDBookmark parent = QDBookmarkGetParent(item);
    const bool isLast = QabObjEqual(get(parent, atom::Last), item);
    return {parent, item, isLast ? nullObj : QDBookmarkGetNext(item)};
}

/// Makes the two sides of a gap neighbours.
void close(const Gap& gap) {
    if (!isNull(gap.before))
        QabDictPut(gap.before, atom::Next, gap.after);
    else if (!isNull(gap.parent))
        QabDictPut(gap.parent, atom::First, gap.after);

    if (!isNull(gap.after))
        QabDictPut(gap.after, atom::Prev, gap.before);
    else if (!isNull(gap.parent))
        QabDictPut(gap.parent, atom::Last, gap.before);
}

/// Links an item and counts its lines, unless the parent has no count that says whether it is open.
void insert(const Gap& gap, QDBookmark item, bool isCounted = true) {
    ScopeExit takeOut([&] {
        close(gap);
        for (const QUAtom link : {atom::Parent, atom::Prev, atom::Next}) QabDictRemove(item, link);
    });
    QabDictPut(item, atom::Parent, gap.parent);
    close({gap.parent, gap.before, item});
    close({gap.parent, item, gap.after});
    if (isCounted) countInserted(item);
    takeOut.dismiss();
}

bool isLinked(QDBookmark item) { return has(item, atom::Parent) || has(item, atom::Prev) || has(item, atom::Next); }

/// An item must be free, and cannot go below itself.
bool canAdopt(QDBookmark parent, QDBookmark item) {
    if (isNull(parent) || isLinked(item) || QabObjEqual(parent, item)) return false;
    const std::vector<QDBookmark> ancestors = ancestorsOf(parent);
    return ancestors.empty() || !QabObjEqual(ancestors.back(), item);
}

void prepareInsertion(QDBookmark place, QDBookmark added) {
    require(QDBookmarkIsValid(place) && QDBookmarkIsValid(added), error::BadBookmark);
    QDBookmarkTreeCheckOnce(place);
}

void addSibling(QDBookmark sibling, QDBookmark added, Gap (*gapBeside)(QDBookmark)) {
    prepareInsertion(sibling, added);
    const Gap gap = gapBeside(sibling);
    if (!canAdopt(gap.parent, added)) return;
    const bool isCounted = storedCountOf(gap.parent).has_value();
    insert(gap, added, isCounted);
    if (isCounted) Notify_PDBookmarkDidChangePosition(added);
}

QDBookmark addNewItem(const Gap& gap, const char* title) {
    const QDBookmark item = makeIndirectDict(QabObjGetDoc(gap.parent));
    QDBookmarkSetTitle(item, title, QDBookmarkTitleLength(title));
    insert(gap, item);
    Notify_PDBookmarkWasCreated(item);
    Notify_PDBookmarkDidChangePosition(item);
    return item;
}

void addSubtree(QDBookmark parent, QDBookmark added, const char* title) {
    QDBookmarkSetTitle(added, title, QDBookmarkTitleLength(title));
    QabDictPut(added, atom::Dest, makeArray(QabObjGetDoc(added), {nullObj, makeInt(0), makeInt(0), makeInt(1)}));
    QDBookmarkAddChild(parent, added);
}

}  // namespace
}  // namespace nimbrel

using namespace nimbrel;

void QDBookmarkSetOpen(QDBookmark bookmark, QUBool open) {
    guarded([&] {
        Notify_PDBookmarkWillChange(QDBookmarkFromQabObj(bookmark), atom::Count);
        const std::optional<int64_t> count = storedCountOf(bookmark);
        if (!count || (open ? *count > 0 : *count < 0)) return;

        bool complete = true;
        const QUErrorCode failure = attempt([&] {
            const KeepDirtyState unchanged(QabObjGetDoc(bookmark));
            complete = toggle(bookmark);
        });
        if (!complete) return;
        Notify_PDBookmarkDidChange(bookmark, atom::Count, failure);
        Notify_PDBookmarkDidChangeOpenState(bookmark, open);
        raiseIf(failure);
    });
}

QDBookmark QDBookmarkAddNewChild(QDBookmark parent, const char* title) {
    return guarded([&] {
        QDBookmarkTreeCheckOnce(QDBookmarkFromQabObj(parent));
        return addNewItem({parent, QDBookmarkGetLastChild(parent), nullObj}, title);
    });
}

QDBookmark QDBookmarkAddNewSibling(QDBookmark bookmark, const char* title) {
    return guarded([&] {
        QDBookmarkTreeCheckOnce(QDBookmarkFromQabObj(bookmark));
        const Gap gap = gapAfter(bookmark);
        return isNull(gap.parent) ? nullObj : addNewItem(gap, title);
    });
}

void QDBookmarkAddChild(QDBookmark parent, QDBookmark added) {
    guarded([&] {
        prepareInsertion(parent, added);
        const QDBookmark first = QDBookmarkGetFirstChild(parent);
        if (!canAdopt(parent, added)) return;
        insert({parent, nullObj, first}, added);
        Notify_PDBookmarkDidChangePosition(added);
    });
}

void QDBookmarkAddNext(QDBookmark bookmark, QDBookmark added) {
    guarded([&] { addSibling(bookmark, added, gapAfter); });
}

void QDBookmarkAddPrev(QDBookmark bookmark, QDBookmark added) {
    guarded([&] { addSibling(bookmark, added, gapBefore); });
}

void QDBookmarkAddSubtree(QDBookmark parent, QDBookmark added, const char* title) {
    guarded([&] {
        QDBookmarkTreeCheckOnce(parent);
        Notify_PDBookmarkWillChange(parent, atom::Count);
        if (QDBookmarkIsValid(parent) && !canAdopt(parent, added)) return;
        const QUErrorCode failure = attempt([&] { addSubtree(parent, added, title); });
        Notify_PDBookmarkDidChange(parent, atom::Count, failure);
        Notify_PDBookmarkDidChangePosition(added);
        raiseIf(failure);
    });
}

void QDBookmarkUnlink(QDBookmark bookmark) {
    guarded([&] {
        if (!isLinked(QDBookmarkFromQabObj(bookmark))) return;
        countRemoved(bookmark);
        const Gap gap = {QDBookmarkGetParent(bookmark), QDBookmarkGetPrev(bookmark), QDBookmarkGetNext(bookmark)};
        for (const QUAtom link : {atom::Parent, atom::Prev, atom::Next}) QabDictRemove(bookmark, link);
        close(gap);
        if (!isNull(gap.parent) && !has(gap.parent, atom::First)) QabDictRemove(gap.parent, atom::Count);
        Notify_PDBookmarkDidUnlink(bookmark);
    });
}

void QDBookmarkDestroy(QDBookmark bookmark) {
    guarded([&] {
        const auto destroy = [&] {
            QDBookmarkUnlink(bookmark);
            QabObjDestroy(bookmark);
        };
        runAnnounced([&] { Notify_PDBookmarkWillDestroy(QDBookmarkFromQabObj(bookmark)); }, destroy,
                     [&](QUErrorCode failure) { Notify_PDBookmarkDidDestroy(bookmark, failure); });
    });
}
