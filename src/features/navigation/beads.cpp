// The beads of article threads (ISO 32000-1, 12.4.3).
#include "features/navigation/beads.h"

#include <algorithm>

#include "document/document.h"
#include "document/number_arrays.h"
#include "document/pages/page.h"
#include "objects/marks.h"

namespace nimbrel {
namespace {

/// The beads from `start` on, until one comes round again.
std::vector<QDBead> ringFrom(QDBead start) {
    std::vector<QDBead> ring;
    VisitedSet visited;
    for (QDBead bead = start; isDict(bead) && visited.insert(bead); bead = get(bead, atom::N)) ring.push_back(bead);
    return ring;
}

QDBead neighbourOf(QDBead bead, QUAtom link) {
    const QabObj neighbour = QabDictGet(bead, link);
    return isNull(neighbour) ? nullObj : QDBeadFromQabObj(neighbour);
}

void linkBeads(QDBead bead, QDBead next) {
    QabDictPut(bead, atom::N, next);
    QabDictPut(next, atom::V, bead);
}

void takeOutOfRing(QDBead bead) {
    const QDBead next = QDBeadGetNext(bead), previous = QDBeadGetPrev(bead);
    if (QabObjEqual(next, bead) && QabObjEqual(previous, bead)) return;
    require(isDict(next) && isDict(previous), error::ExpectedDict);
    linkBeads(previous, next);

    const QDThread thread = get(bead, atom::T);
    if (!QabObjEqual(get(thread, atom::F), bead)) return;
    QabDictPut(thread, atom::F, next);
    QabDictPut(next, atom::T, thread);
}

void takeOffPage(QDBead bead) {
    const QabObj page = get(bead, atom::P);
    const QabObj pageBeads = QabDictGet(page, atom::B);
    QabArrayRemove(pageBeads, bead);
    if (lengthOf(pageBeads) > 0) return;
    QabDictRemove(page, atom::B);
    QabObjDestroy(pageBeads);
}

/// A damaged file may list any object as a bead, and that must not be destroyed.
bool looksLikeBead(QabObj object) { return isDict(object) && getDict(object, atom::N) && getDict(object, atom::V); }

}  // namespace

void QDPageDestroyBeads(std::span<const QabObj> pages) {
    VisitedSet leaving, examined;
    for (const QabObj page : pages) leaving.insert(page);
    for (const QabObj page : pages) {
        // In a damaged file, pages may share a list of beads.
        const QabObj beads = get(page, atom::B);
        if (!isArray(beads) || !examined.insert(beads)) continue;
        for (const QDBead bead : elementsOf(beads)) {
            if (!looksLikeBead(bead) || !leaving.contains(get(bead, atom::P))) continue;
            attempt([&] { takeOutOfRing(bead); });
            QabObjDestroy(bead);
        }
    }
    for (const QabObj page : pages) QabDictRemove(page, atom::B);
}

void destroyBeadsOf(QDThread thread) {
    std::vector<QDBead> ring = ringFrom(get(thread, atom::F));
    std::erase_if(ring, [](QDBead bead) { return !looksLikeBead(bead); });
    for (const QDBead bead : ring) {
        if (getArray(get(bead, atom::P), atom::B)) takeOffPage(bead);
        QabObjDestroy(bead);
    }
}

}  // namespace nimbrel

using namespace nimbrel;

QDBead QDBeadNew(QDPage page, const QUFixedRect* rect) {
    return guarded([&] {
        if (!page) return nullObj;
        const QDBead bead = makeIndirectDict(page->doc->objects);
        ScopeExit destroy([&] { QabObjDestroyDeep(bead); });
        linkBeads(bead, bead);
        QDBeadSetRect(bead, rect);
        QDBeadSetPage(bead, page);
        destroy.dismiss();
        return bead;
    });
}

void QDBeadDestroy(QDBead bead) {
    guarded([&] {
        takeOutOfRing(QDBeadFromQabObj(bead));
        takeOffPage(bead);
        QabObjDestroy(bead);
    });
}

QUBool QDBeadIsValid(QDBead bead) { return QabObjGetType(bead) == QabDict; }

QDBead QDBeadFromQabObj(QabObj object) {
    return guarded([&] {
        require(QDBeadIsValid(object), error::BadBead);
        return object;
    });
}

QabObj QDBeadGetQabObj(QDBead bead) { return bead; }

QUBool QDBeadEqual(QDBead first, QDBead second) { return QabObjEqual(first, second); }

void QDBeadGetRect(QDBead bead, QUFixedRect* rect) {
    guarded([&] {
        if (!rect) return;
        *rect = {};
        QDArrayToFixedRect(QabDictGet(bead, atom::R), rect);
    });
}

void QDBeadSetRect(QDBead bead, const QUFixedRect* rect) {
    guarded([&] {
        require(rect != nullptr);
        QabDictPut(bead, atom::R, QDFixedRectToArray(QabObjGetDoc(bead), rect));
    });
}

QDPage QDBeadAcquirePage(QDBead bead, QDDoc doc) {
    return guarded([&]() -> PagePtr {
        if (isNull(bead)) return nullptr;
        const int32_t number = QDPageNumFromQabObj(QabDictGet(bead, atom::P));
        return number >= 0 ? acquirePage(doc, number) : nullptr;
    });
}

void QDBeadSetPage(QDBead bead, QDPage page) {
    guarded([&] {
        require(page != nullptr);
        QabDictPut(bead, atom::P, page->object);
        const QabObj pageBeads = get(page->object, atom::B);
        if (!isArray(pageBeads))
            QabDictPut(page->object, atom::B, makeArray(page->doc->objects, {bead}));
        else if (!QabArrayContains(pageBeads, bead))
            append(pageBeads, bead);
    });
}

QDBead QDBeadGetNext(QDBead bead) {
    return guarded([&] { return neighbourOf(bead, atom::N); });
}

QDBead QDBeadGetPrev(QDBead bead) {
    return guarded([&] { return neighbourOf(bead, atom::V); });
}

void QDBeadInsert(QDBead bead, QDBead added) {
    guarded([&] {
        if (!isDict(bead)) return;
        if (!isDict(added)) return QabDictPut(bead, atom::N, added);
        const QDBead next = get(bead, atom::N);
        linkBeads(bead, added);
        linkBeads(added, next);
    });
}

QDThread QDBeadGetThread(QDBead bead) {
    return guarded([&] {
        return valueOr(nullObj, [&] {
            VisitedSet visited;
            for (; isDict(bead) && visited.insert(bead); bead = get(bead, atom::V))
                if (has(bead, atom::T)) return get(bead, atom::T);
            return nullObj;
        });
    });
}

int32_t QDBeadGetIndex(QDBead bead) {
    return guarded([&] {
        const std::vector<QDBead> ring = ringFrom(QDThreadGetFirstBead(QDBeadGetThread(bead)));
        const auto found = std::ranges::find_if(ring, [&](QDBead member) { return QabObjEqual(member, bead); });
        return found == ring.end() ? -1 : int32_t(found - ring.begin());
    });
}
