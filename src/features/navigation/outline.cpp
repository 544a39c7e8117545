// Mending and recounting whole outlines. They may be as deep as they are long, so nothing here recurses.
#include "features/navigation/outline.h"

#include "document/document.h"
#include "support/files/read_watch.h"
#include "support/files/waiting.h"

namespace nimbrel {
namespace {

/// A document has this attachment once its outline has been examined.
struct OutlineExamined {};

/// An item on the way down, and how far the walk over its children has come.
struct Level {
    QDBookmark item;
    QDBookmark child;
    /// What the children before `child` add up to.
    int64_t total = 0;
};

class OutlineRepair {
public:
    explicit OutlineRepair(QabDoc doc) : firstNewNumber_(fileObjectCount(doc)) {}

    void run(QDBookmark root) {
        enter(root);
        while (!path_.empty()) {
            if (const QDBookmark child = path_.back().child; isDict(child)) {
                if (enter(child)) continue;
            } else {
                mendCount(path_.back());
                path_.pop_back();
            }
            if (!path_.empty()) passChild(path_.back());
        }
    }

private:
    /// False for an item that was made after the file was opened, which needs no repair. The root may be new alone.
    bool enter(QDBookmark item) {
        visited_.insert(item);
        if (!path_.empty() && QabObjIsIndirect(item) && QabObjGetID(item) >= firstNewNumber_) return false;
        if (visited_.contains(get(item, atom::First))) {
            mendLink(item, atom::First, nullObj);
            mendLink(item, atom::Last, nullObj);
        }
        path_.push_back({item, get(item, atom::First)});
        return true;
    }

    /// Links and counts a child whose own subtree is done, and moves on to the next.
    void passChild(Level& level) {
        const QDBookmark child = level.child;
        if (level.total == 0) QDBookmarkCutNextChain(child);
        level.total += linesOf(child);
        mendLink(child, atom::Parent, level.item);
        level.child = get(child, atom::Next);
        if (isDict(level.child))
            mendLink(level.child, atom::Prev, child);
        else
            mendLink(level.item, atom::Last, child);
    }

    /// Claims a row of siblings, and ends it before any item that is in the tree already.
    void QDBookmarkCutNextChain(QDBookmark first) {
        QDBookmark last = first;
        for (QDBookmark next; isDict(next = get(last, atom::Next)) && visited_.insert(next);) last = next;
        mendLink(last, atom::Next, nullObj);
    }

    static void mendCount(const Level& level) {
        requireComplete();  // Children that cannot be read for the moment count too.
        const int64_t count = countOf(level.item) < 0 ? -level.total : level.total;
        if (count == 0)
            QabDictRemove(level.item, atom::Count);
        else if (count != storedCountOf(level.item))
            setCount(level.item, count);
    }

    uint32_t firstNewNumber_;
    VisitedSet visited_;
    std::vector<Level> path_;
};

int64_t countAllDescendants(QDBookmark top) {
    VisitedSet visited;
    visited.insert(top);
    std::vector<Level> path = {{top, get(top, atom::First)}};
    for (;;) {
        if (const QDBookmark child = path.back().child; isDict(child) && visited.insert(child)) {
            const bool isLast = QabObjEqual(child, get(path.back().item, atom::Last));
            path.back().child = isLast ? nullObj : get(child, atom::Next);
            path.push_back({child, get(child, atom::First)});
            continue;
        }
        const Level done = path.back();
        path.pop_back();
        if (done.total > 0) setCount(done.item, done.total);
        if (path.empty()) return done.total;
        path.back().total += 1 + done.total;
    }
}

}  // namespace

QDBookmark linkedItem(QDBookmark item, QUAtom link) {
    const QDBookmark target = get(item, link);
    return isDict(target) && !QabObjEqual(target, item) ? target : nullObj;
}

void mendLink(QDBookmark item, QUAtom link, QDBookmark target) {
    const bool canRefer = isNull(target) || QabObjIsIndirect(target);
    if (canRefer && !QabObjEqual(get(item, link), target)) QabDictPut(item, link, target);
}

void QDBookmarkTreeCheckOnce(QDBookmark item) noexcept {
    const QDDoc doc = QabDocGetClientDoc(QabObjGetDocOrNull(item));
    if (!doc) return;
    waitingUnlocked([&] {
        // Threads that come meanwhile are not to walk over a half-mended outline.
        const std::lock_guard lock(lockOf(doc->objects));
        if (doc->attachments.find<OutlineExamined>()) return;
        const QUErrorCode code = attempt([&] {
            doc->attachments.obtain<OutlineExamined>();
            const KeepDirtyState unchanged(doc->objects);
            OutlineRepair(doc->objects).run(QDDocGetBookmarkRoot(doc));
        });
        if (isPassing(code)) doc->attachments.drop<OutlineExamined>();  // The next call may get to the end.
    });
}

int32_t QDBookmarkRecount(QDBookmark item) noexcept {
    return valueOr(0, [&] { return int32_t(countAllDescendants(item)); });
}

}  // namespace nimbrel
