#include "edit/scratch.h"

#include <atomic>
#include <mutex>
#include <unordered_map>
#include <vector>

#include "document/resources/resource_cache.h"
#include "objects/access.h"
#include "objects/copy.h"
#include "objects/document.h"
#include "objects/handle.h"
#include "objects/keeper.h"
#include "objects/marks.h"
#include "support/ownership.h"

namespace nimbrel {

/// The lock of the scratch document guards it.
struct Bundle final : QDEObjectRec {
    Bundle() : QDEObjectRec(hiddenType) {}
    ~Bundle() override;

    void add(QabObj object);
    /// Has the bundle of another object live as long as this one.
    void use(QabObj reference) noexcept;
    /// Has this one live until the scratch document ends.
    void stay() noexcept;

    /// The indirect ones, and direct ones that were in no container.
    std::vector<QabObj> objects;
    /// The bundles of what the objects refer to, and perhaps others.
    std::vector<Ref<Bundle>> used;
    bool stays = false;
    Ref<Bundle> nextToStay;
};

namespace {

thread_local constinit NewBundle* present = nullptr;

/// That of the present call, which is made if need be; null when there is no call or no memory.
Bundle* presentBundle() noexcept {
    if (present && !present->bundle) attempt([] { present->bundle = QDEObjNew<Bundle>(); });
    return present ? present->bundle.get() : nullptr;
}

class ScratchDocument final : ObjectKeeper {
public:
    QabDoc obtain() {
        const std::lock_guard lock(lock_);
        if (doc_) return doc_.get();
        ObjectsPtr made(QabDocCreate(0));
        setKeeper(made.get(), this);
        open_ = made.get();
        doc_ = std::move(made);
        return doc_.get();
    }

    /// Null while there is none.
    QabDoc find() const { return open_; }

    void end() {
        const std::lock_guard lock(lock_);
        open_ = nullptr;
        if (doc_) QDResCachePurgeDoc(doc_.get());
        doc_.reset();
        while (staying) {
            staying->objects.clear();
            staying = Ref(std::move(staying->nextToStay));
        }
        bundles.clear();
    }

    /// By their objects.
    std::unordered_map<ObjKey, Bundle*> bundles;
    Ref<Bundle> staying;

private:
    void made(QabObj object) noexcept override {
        const LossWatch toldToNobody;  // Without memory for this, it stays.
        if (Bundle* const bundle = presentBundle()) attempt([&] { bundle->add(object); });
    }

    void stored(QabObj member, QabObj container) noexcept override;

    std::mutex lock_;
    ObjectsPtr doc_;
    std::atomic<QabDoc> open_ = nullptr;
};

ScratchDocument& scratch() { return immortal<ScratchDocument>(); }

Bundle* findBundle(QabObj object) {
    const auto found = scratch().bundles.find(ObjKey(object));
    return found == scratch().bundles.end() ? nullptr : found->second;
}

void ScratchDocument::stored(QabObj member, QabObj container) noexcept {
    if (handle::isDirectScalar(member)) return;
    const QabObj holder = outermostOf(container);
    Bundle* const user = findBundle(holder);
    // What is in no container yet counts as soon as it is in one, or has a wrapper.
    if (!user && !handle::isIndirect(holder)) return;
    const auto keep = [&](QabObj reference) {
        if (user) return user->use(reference);
        if (Bundle* const used = findBundle(reference)) used->stay();
    };
    if (handle::isIndirect(member))
        keep(member);
    else
        forEachReference(member, keep);
}

}  // namespace

Bundle::~Bundle() {
    const QabDoc doc = scratch().find();
    if (doc) {
        const std::lock_guard lock(lockOf(doc));
        for (const QabObj object : objects) scratch().bundles.erase(ObjKey(object));
    }
    for (const QabObj object : objects)
        if (!QabDirectHasParent(object)) QabObjDestroyDeep(object);
    if (doc && std::ranges::any_of(objects, handle::isIndirect)) attempt([&] { dropRecordsOfDestroyed(doc); });
}

void Bundle::add(QabObj object) {
    objects.push_back(object);
    ScopeExit undo([&] { objects.pop_back(); });
    if (QabObjGetDocOrNull(object) == scratch().find()) scratch().bundles[ObjKey(object)] = this;
    undo.dismiss();
}

void Bundle::use(QabObj reference) noexcept {
    Bundle* const other = findBundle(reference);
    if (!other || other == this || std::ranges::find(used, other, &Ref<Bundle>::get) != used.end()) return;
    const LossWatch toldToNobody;
    if (attempt([&] { used.emplace_back(other); })) other->stay();
}

void Bundle::stay() noexcept {
    // An indirect object that is in no bundle stays by itself, until a host destroys it.
    std::erase_if(objects, [](QabObj object) {
        return handle::isIndirect(object) && scratch().bundles.erase(ObjKey(object)) > 0;
    });
    const bool isNeeded = !objects.empty() || !used.empty();
    if (isNeeded && !std::exchange(stays, true)) nextToStay = std::exchange(scratch().staying, Ref(this));
}

NewBundle::NewBundle(QabObj changed) noexcept : outer_(std::exchange(present, this)), changed_(changed) {}

NewBundle::~NewBundle() {
    present = outer_;
    const QabDoc doc = scratch().find();
    if (doc && QabObjGetDocOrNull(changed_) == doc) {
        std::vector<Ref<Bundle>> usedBefore;  // They go after the lock.
        const std::lock_guard lock(lockOf(doc));
        if (Bundle* const known = findBundle(outermostOf(changed_)); known && !known->stays) {
            usedBefore = std::exchange(known->used, {});
            for (const QabObj object : known->objects)
                forEachReference(object, [&](QabObj reference) { known->use(reference); });
        }
    }
}

QabDoc QDEScratchDocGet() { return scratch().obtain(); }

void endScratchDoc() { scratch().end(); }

Ref<Bundle> bundleOf(QabObj object) {
    const QabDoc doc = scratch().find();
    if (!doc || QabObjGetDocOrNull(object) != doc) return nullptr;
    const std::lock_guard lock(lockOf(doc));
    const QabObj holder = outermostOf(object);
    if (Bundle* const known = findBundle(holder)) return Ref(known);
    if (handle::isIndirect(holder)) return nullptr;
    // It is in no container, so a host has made it, and may go on to name it.
    const Ref<Bundle> bundle = ownBundle(holder);
    bundle.get()->stay();
    return bundle;
}

Ref<Bundle> ownBundle(QabObj direct) {
    auto bundle = QDEObjNew<Bundle>();
    const std::lock_guard lock(lockOf(QabObjGetDoc(direct)));
    bundle->add(direct);
    forEachReference(direct, [&](QabObj reference) { bundle->use(reference); });
    return bundle;
}

void keepForHost(const Ref<Bundle>& bundle) {
    if (!bundle) return;
    const QabDoc doc = QDEScratchDocGet();
    const std::lock_guard lock(lockOf(doc));
    // Any other document keeps its objects by itself.
    std::erase_if(bundle->objects, [&](QabObj object) { return QabObjGetDocOrNull(object) != doc; });
    if (!bundle->objects.empty()) bundle->stay();
}

}  // namespace nimbrel
