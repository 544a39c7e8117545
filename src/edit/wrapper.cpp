/*
 * Keeps track of the living wrappers and of the one that is shared for each kind and object. Both
 * tables hold plain pointers without a reference, so a wrapper takes itself out in its destructor,
 * and a lookup has to acquire it before use. When a document closes or its objects get new
 * numbers, rebindAll takes the wrappers concerned out of the shared table, gives them their new
 * objects in turns and shares them again. The lenders of wrappers have a lock of their own.
 */
#include "edit/wrapper.h"

#include <array>
#include <mutex>
#include <unordered_map>
#include <unordered_set>

#include "edit/fonts/font.h"
#include "edit/page_resources.h"
#include "objects/access.h"
#include "objects/cross_copy.h"
#include "objects/document.h"
#include "support/call_bounds.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

class QDEWrapperCache {
public:
    void add(Wrapper& wrapper) {
        const std::lock_guard lock(lock_);
        all_.insert(&wrapper);
    }

    void remove(Wrapper& wrapper) {
        // Done before the lock is taken, since unshare takes the same mutex, which is not
        // recursive.
        unshare(wrapper);
        const std::lock_guard lock(lock_);
        all_.erase(&wrapper);
    }

    Ref<Wrapper> find(QDEType type, QabObj object) {
        const std::lock_guard lock(lock_);
        const auto found = shared_.find({type, ObjKey(object)});
        // A wrapper whose last reference has just gone may still be in the table, waiting for this
        // lock in its destructor, so it must not be revived. The reference that acquireIfAlive
        // takes is the one that adopt passes on.
        return found != shared_.end() && found->second->acquireIfAlive() ? Ref<Wrapper>::adopt(found->second) : nullptr;
    }

    Ref<Wrapper> share(Ref<Wrapper> wrapper) {
        const std::lock_guard lock(lock_);
        Wrapper*& shared = shared_[{wrapper->type, ObjKey(wrapper->object)}];
        // If another thread was first, the wrapper given here goes with the parameter. That
        // happens after the guard has let go of the lock, which the destructor of the wrapper
        // needs.
        if (shared && shared->acquireIfAlive()) return Ref<Wrapper>::adopt(shared);
        // This also replaces one that is dying; its own unshare then finds another pointer here
        // and leaves the entry alone.
        shared = wrapper.get();
        return wrapper;
    }

    /// Tells whether it was the shared one.
    bool unshare(Wrapper& wrapper) {
        const std::lock_guard lock(lock_);
        const auto found = shared_.find({wrapper.type, ObjKey(wrapper.object)});
        // The entry may belong to a newer wrapper of the same object, which has to stay findable.
        if (found == shared_.end() || found->second != &wrapper) return false;
        shared_.erase(found);
        return true;
    }

    /// The wrappers of a document's objects, each with the next.
    Ref<Wrapper> of(QabDoc doc) {
        Ref<Wrapper> wrappers;
        const std::lock_guard lock(lock_);
        for (Wrapper* wrapper : all_)
            if (QabObjGetDocOrNull(wrapper->object) == doc && wrapper->acquireIfAlive()) {
                // The list runs through the wrappers themselves and so takes no memory. Each link
                // owns the next wrapper, which keeps the rest alive once the lock is gone.
                wrapper->next = std::move(wrappers);
                wrappers = Ref<Wrapper>::adopt(wrapper);
            }
        return wrappers;
    }

private:
    /// One object may be wrapped as several kinds of resource.
    struct Key {
        QDEType type;
        ObjKey object;

        bool operator==(const Key&) const = default;
    };
    struct KeyHash {
        size_t operator()(const Key& key) const noexcept { return ObjKey::Hash()(key.object) * 31 + key.type; }
    };

    std::mutex lock_;
    std::unordered_map<Key, Wrapper*, KeyHash> shared_;
    std::unordered_set<Wrapper*> all_;
};

/// Threads may share what is in the scratch document.
constinit std::mutex lendersLock;

QDEWrapperCache& cache() { return immortal<QDEWrapperCache>(); }

// Expects a list that is not empty. The link of the first is emptied, so letting go of it does not
// let go of the rest.
Ref<Wrapper> takeFirst(Ref<Wrapper>& wrappers) {
    Ref<Wrapper> first = std::move(wrappers);
    wrappers = std::move(first->next);
    return first;
}

/// Colour spaces and fonts come first, since many objects refer to them, and the first of these would keep them.
size_t turnOf(const Wrapper& wrapper) {
    if (wrapper.type == QDETypeColorSpace || wrapper.type == QDETypeFont) return 0;
    // Objects with resources, their own or borrowed, come last because they refer to others; what
    // is left goes between.
    return has(wrapper.object, atom::Resources) || !isNull(borrowerIn(wrapper.object)) ? 2 : 1;
}

/// Gives wrappers the objects that `objectFor` returns for their own, and null where that fails. It takes no memory
/// itself, since a document that closes has to get to the end.
template <class ObjectFor>
void rebindAll(Ref<Wrapper> wrappers, const ObjectFor& objectFor) {
    // An object may get the number that another is about to lose, so no wrapper is found while they change.
    std::array<Ref<Wrapper>, 3> turns;
    while (wrappers) {
        Ref<Wrapper> wrapper = takeFirst(wrappers);
        // Has to be done while the wrapper still has its old object, which is the key of its
        // entry. The flag remembers whether to share it again.
        wrapper->isShared = cache().unshare(*wrapper);
        Ref<Wrapper>& turn = turns[turnOf(*wrapper)];
        wrapper->next = std::move(turn);
        turn = std::move(wrapper);
    }
    for (Ref<Wrapper>& turn : turns)
        while (turn) {
            const Ref<Wrapper> wrapper = takeFirst(turn);
            QabObj object = nullObj;
            Ref<Bundle> bundle;
            attempt([&] {
                const NewBundle made;
                const QabObj found = objectFor(*wrapper);
                bundle = QabObjIsIndirect(found) || isNull(found) ? bundleOf(found) : ownBundle(found);
                // Set last, so that a failure in any step before leaves both the object and the
                // bundle null.
                object = found;
            });
            wrapper->object = object;
            wrapper->bundle = std::move(bundle);
            // Tried apart from the step above, so that a failure here neither undoes the new
            // object nor stops the remaining wrappers. A wrapper whose objectReplaced fails is not
            // shared again.
            attempt([&] {
                wrapper->objectReplaced();
                if (wrapper->isShared) shareWrapper(wrapper);
            });
        }
}

}  // namespace

Ref<Wrapper> findWrapper(QDEType type, QabObj object) { return cache().find(type, object); }

Ref<Wrapper> shareWrapper(Ref<Wrapper> wrapper) { return cache().share(std::move(wrapper)); }

void QDEDocDetachObjects(QabDoc doc, const std::function<bool(QabObj object)>& stays) {
    // Without a test all objects leave, and one for which the test fails leaves too: a needless
    // copy does less harm than a wrapper of an object that is gone.
    const auto leaves = [&](QabObj object) { return !stays || !valueOr(false, [&] { return stays(object); }); };
    QDEFontsDropDoc(doc, leaves);
    Ref<Wrapper> leaving;
    for (Ref<Wrapper> wrappers = cache().of(doc); wrappers;) {
        Ref<Wrapper> wrapper = takeFirst(wrappers);
        if (!leaves(wrapper->object)) continue;
        wrapper->next = std::move(leaving);
        leaving = std::move(wrapper);
    }
    if (!leaving) return;
    // Objects that share others go on sharing them.
    CopyTable copies;
    rebindAll(std::move(leaving), [&](Wrapper& wrapper) {
        // The lenders belong to the document that is left behind, so the wrapper forgets them, and
        // the copy gets their resources instead.
        const std::vector<QabObj> lenders = wrapper.exchangeLenders({});
        const QabObj copy = QabCopyTblLookup(copies, wrapper.object, QDEScratchDocGet());
        // With the same table, a resource that several objects borrow is copied once.
        if (!lenders.empty()) giveBorrowedResources(copy, lenders, &copies);
        return copy;
    });
}

void renumberWrappers(QabDoc doc, const ObjectRenumbering& renumbering) {
    rebindAll(cache().of(doc), [&](Wrapper& wrapper) {
        // Lenders have numbers as well. They are taken out and put back, so that renumbering runs
        // without the lock; direct ones have no number to change.
        std::vector<QabObj> lenders = wrapper.exchangeLenders({});
        for (QabObj& lender : lenders)
            if (QabObjIsIndirect(lender)) lender = renumbering(lender);
        wrapper.exchangeLenders(std::move(lenders));
        return renumbering(wrapper.object);
    });
}

Wrapper::Wrapper(QDEType type, QabObj object) : QDEObjectRec(type), object(object), bundle(bundleOf(object)) {
    cache().add(*this);
}

Wrapper::~Wrapper() { cache().remove(*this); }

void Wrapper::wasReadWith(QabObj resources) {
    if (isNull(borrowerIn(object))) return;
    const std::lock_guard lock(lendersLock);
    // Each lender is kept once, and reading with it again moves it to the end: A, B becomes B, A
    // after another reading with A.
    std::erase_if(lenders_, [&](QabObj lender) { return ObjKey(lender) == ObjKey(resources); });
    lenders_.push_back(resources);
}

std::vector<QabObj> Wrapper::lenders() const {
    const std::lock_guard lock(lendersLock);
    // Returns a copy, so callers can go through it without the lock.
    return lenders_;
}

std::vector<QabObj> Wrapper::exchangeLenders(std::vector<QabObj> lenders) {
    const std::lock_guard lock(lendersLock);
    return std::exchange(lenders_, std::move(lenders));
}

QabObj Wrapper::whole() {
    const std::vector<QabObj> known = lenders();
    if (known.empty() || isNull(borrowerIn(object))) return object;
    // The line below adds resources to the object itself, which should not make its document count
    // as changed.
    const KeepDirtyState unchanged(QabObjGetDoc(object));
    giveBorrowedResources(object, known);
    return object;
}

}  // namespace nimbrel
