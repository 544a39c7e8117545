#include "edit/wrapper.h"

#include <mutex>
#include <unordered_map>
#include <unordered_set>

#include "document/resources/resource_cache.h"
#include "fonts/document_fonts.h"
#include "objects/access.h"
#include "objects/copy.h"
#include "objects/document.h"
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
};

ScratchDocument& scratch() { return immortal<ScratchDocument>(); }

}  // namespace

Ref<Wrapper> findWrapper(QDEType type, QabObj object) { return cache().find(type, object); }

Ref<Wrapper> shareWrapper(Ref<Wrapper> wrapper) { return cache().share(std::move(wrapper)); }

QabDoc QDEScratchDocGet() {
    const std::lock_guard lock(scratch().lock);
    if (!scratch().doc) {
        scratch().doc.reset(QabDocCreate(0));
        scratch().fonts = DocumentFonts::obtain(scratch().doc.get());
    }
    return scratch().doc.get();
}

void endScratchDoc() {
    const std::lock_guard lock(scratch().lock);
    if (scratch().doc) QDResCachePurgeDoc(scratch().doc.get());
    scratch().fonts.reset();
    scratch().doc.reset();
}

void QDEDocDetachObjects(QabDoc doc, const std::function<bool(QabObj object)>& stays) {
    std::vector<Ref<Wrapper>> wrappers = cache().of(doc);
    if (stays) std::erase_if(wrappers, [&](const Ref<Wrapper>& wrapper) { return stays(wrapper->object); });
    if (wrappers.empty()) return;
    const QabDoc target = QDEScratchDocGet();
    if (doc == target) return;
    // Objects that share others go on sharing them, but the next document's objects are none of these.
    static std::mutex copying;
    const std::lock_guard lock(copying);
    QabObjClearCopyTbl(target);
    rebindAll(wrappers,
              [&](QabObj object) { return valueOr(nullObj, [&] { return QabCopyTblLookup(object, target); }); });
    QabObjClearCopyTbl(target);
}

void renumberWrappers(QabDoc doc, const ObjectRenumbering& renumbering) { rebindAll(cache().of(doc), renumbering); }

Wrapper::Wrapper(QDEType type, QabObj object) : QDEObjectRec(type), object(object) { cache().add(*this); }

Wrapper::~Wrapper() { cache().remove(*this); }

}  // namespace nimbrel
