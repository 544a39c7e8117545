#include "edit/wrapper.h"

#include <atomic>
#include <mutex>
#include <unordered_map>
#include <unordered_set>

#include "document/resources/resource_cache.h"
#include "fonts/document_fonts.h"
#include "objects/access.h"
#include "objects/copy.h"
#include "objects/cross_copy.h"
#include "objects/document.h"
#include "objects/handle.h"
#include "objects/marks.h"
#include "objects/streams/temporary_data.h"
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
        unshare(wrapper);
        const std::lock_guard lock(lock_);
        all_.erase(&wrapper);
        if (QabObjGetDocOrNull(wrapper.object) != scratchDoc_) return;
        const LossWatch toldToNobody;  // An object that is not noted takes memory, and nothing else.
        attempt([&] { left_.push_back(wrapper.object); });
    }

    /// The objects of the scratch document whose wrappers have gone since the last call.
    std::vector<QabObj> takeLeft() {
        const std::lock_guard lock(lock_);
        return std::exchange(left_, {});
    }

    void setScratchDoc(QabDoc doc) {
        const std::lock_guard lock(lock_);
        scratchDoc_ = doc;
        left_.clear();
    }

    Ref<Wrapper> find(QDEType type, QabObj object) {
        const std::lock_guard lock(lock_);
        const auto found = shared_.find({type, ObjKey(object)});
        return found != shared_.end() && found->second->acquireIfAlive() ? Ref<Wrapper>::adopt(found->second) : nullptr;
    }

    Ref<Wrapper> share(Ref<Wrapper> wrapper) {
        const std::lock_guard lock(lock_);
        Wrapper*& shared = shared_[{wrapper->type, ObjKey(wrapper->object)}];
        if (shared && shared->acquireIfAlive()) return Ref<Wrapper>::adopt(shared);
        shared = wrapper.get();
        return wrapper;
    }

    /// The wrappers of a document's objects.
    std::vector<Ref<Wrapper>> of(QabDoc doc) {
        std::vector<Ref<Wrapper>> wrappers;
        const std::lock_guard lock(lock_);
        for (Wrapper* wrapper : all_)
            if (QabObjGetDocOrNull(wrapper->object) == doc && wrapper->acquireIfAlive())
                wrappers.push_back(Ref<Wrapper>::adopt(wrapper));
        return wrappers;
    }

    /// Tells whether it was the shared one.
    bool unshare(Wrapper& wrapper) {
        const std::lock_guard lock(lock_);
        const auto found = shared_.find({wrapper.type, ObjKey(wrapper.object)});
        if (found == shared_.end() || found->second != &wrapper) return false;
        shared_.erase(found);
        return true;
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
    QabDoc scratchDoc_ = nullptr;
    std::vector<QabObj> left_;
};

QDEWrapperCache& cache() { return immortal<QDEWrapperCache>(); }

/// Gives each wrapper the object that `objectFor` returns for its own.
template <class ObjectFor>
void rebindAll(const std::vector<Ref<Wrapper>>& wrappers, ObjectFor objectFor) {
    // An object may get the number that another is about to lose, so no wrapper is found while they change.
    std::vector<bool> wereShared;
    for (const Ref<Wrapper>& wrapper : wrappers) wereShared.push_back(cache().unshare(*wrapper));
    for (size_t i = 0; i < wrappers.size(); ++i) {
        attempt([&] { wrappers[i]->QDEObjRebind(objectFor(wrappers[i]->object)); });
        if (wereShared[i]) shareWrapper(wrappers[i]);
    }
}

struct ScratchDocument {
    std::mutex lock;
    ObjectsPtr doc;
    /// Held so that it does not end when the last font goes, while another thread is making the next.
    std::shared_ptr<DocumentFonts> fonts;
    /// The size of its temporary file at which to look for what nobody uses any more.
    uint64_t sizeToTidy = 0;
    /// The same for its objects.
    uint32_t objectsToTidy = 0;
    std::atomic_flag isTidying;
};

ScratchDocument& scratch() { return immortal<ScratchDocument>(); }

/// Destroys what the wrappers that have gone have left in the scratch document. Others may still refer to it, and
/// objects that have no wrapper yet are about to get one.
void destroyUnused(QabDoc doc, const std::vector<QabObj>& left) {
    const auto reachableFrom = [doc](const std::vector<QabObj>& objects) {
        const TemporaryObj start(makeArray(doc));
        for (const QabObj object : objects) append(start, object);
        return indirectObjectsFrom(start);
    };
    std::vector<QabObj> inUse;
    VisitedSet wrapped;
    for (const Ref<Wrapper>& wrapper : cache().of(doc)) {
        wrapped.insert(wrapper->object);
        QabDocCollectRefs(wrapper->object, inUse);
    }
    std::vector<QabObj> indirect;
    for (const QabObj object : left) {
        QabDocCollectRefs(object, indirect);
        if (!wrapped.contains(object) && !QabDirectHasParent(object)) destroyIfDirect(object);
    }
    const std::vector<QabObj> candidates = reachableFrom(indirect);
    VisitedSet unused;
    for (const QabObj object : candidates) unused.insert(object);

    for (uint32_t number = 1; number < QabDocGetObjCount(doc); ++number)
        if (const QabObj object = QabDocGetObjByNum(doc, number); !isNull(object) && !unused.contains(object))
            inUse.push_back(object);
    for (const QabObj object : reachableFrom(inUse)) unused.erase(object);
    for (const QabObj object : candidates)
        if (unused.contains(object)) QabObjDestroyDeep(object);
}

/// Objects stay by themselves, and there are numbers for 16 million. The temporary file only grows, and must not reach
/// 4 GiB. Nobody waits for this.
void tidy(ScratchDocument& scratch, QabDoc doc) {
    constexpr uint64_t leastGrowth = 64 << 20, mostGrowth = 512 << 20, mostSize = uint64_t{1} << 32;
    constexpr uint32_t leastObjects = 500;
    if (scratch.isTidying.test_and_set()) return;
    const ScopeExit done([&] { scratch.isTidying.clear(); });
    const bool hasMuchData = temporaryDataSize(doc) >= std::max(scratch.sizeToTidy, leastGrowth);
    if (!hasMuchData && numbersInUse(doc) < std::max(scratch.objectsToTidy, leastObjects)) return;
    attempt([&] {
        destroyUnused(doc, cache().takeLeft());
        dropRecordsOfDestroyed(doc);
        reuseFreeNumbers(doc);
        if (hasMuchData) dropUnusedTemporaryData(doc);
    });
    scratch.objectsToTidy = 2 * numbersInUse(doc);
    if (!hasMuchData) return;
    const uint64_t size = temporaryDataSize(doc);
    scratch.sizeToTidy = size + std::min(std::clamp(size, leastGrowth, mostGrowth), (mostSize - size) / 2);
}

}  // namespace

Ref<Wrapper> findWrapper(QDEType type, QabObj object) { return cache().find(type, object); }

Ref<Wrapper> shareWrapper(Ref<Wrapper> wrapper) { return cache().share(std::move(wrapper)); }

QabDoc QDEScratchDocGet() {
    std::unique_lock lock(scratch().lock);
    if (!scratch().doc) {
        scratch().doc.reset(QabDocCreate(0));
        cache().setScratchDoc(scratch().doc.get());
        scratch().fonts = DocumentFonts::obtain(scratch().doc.get());
    }
    const QabDoc doc = scratch().doc.get();
    lock.unlock();
    tidy(scratch(), doc);
    return doc;
}

void endScratchDoc() {
    const std::lock_guard lock(scratch().lock);
    if (scratch().doc) QDResCachePurgeDoc(scratch().doc.get());
    cache().setScratchDoc(nullptr);
    scratch().fonts.reset();
    scratch().doc.reset();
}

void QDEDocDetachObjects(QabDoc doc, const std::function<bool(QabObj object)>& stays) {
    std::vector<Ref<Wrapper>> wrappers = cache().of(doc);
    if (stays) std::erase_if(wrappers, [&](const Ref<Wrapper>& wrapper) { return stays(wrapper->object); });
    if (wrappers.empty()) return;
    const QabDoc target = QDEScratchDocGet();
    if (doc == target) return;
    // Objects that share others go on sharing them.
    CopyTable copies;
    rebindAll(wrappers, [&](QabObj object) {
        return valueOr(nullObj, [&] { return QabCopyTblLookup(copies, object, target); });
    });
}

void renumberWrappers(QabDoc doc, const ObjectRenumbering& renumbering) { rebindAll(cache().of(doc), renumbering); }

Wrapper::Wrapper(QDEType type, QabObj object) : QDEObjectRec(type), object(object) { cache().add(*this); }

Wrapper::~Wrapper() { cache().remove(*this); }

}  // namespace nimbrel
