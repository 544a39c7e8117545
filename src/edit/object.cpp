/*
 * Tells live objects from stale handles and destroys objects when their last reference goes.
 * Constructors enter most objects in a registry of addresses and destructors take them out, so the
 * functions for hosts can look a handle up before they touch its record. When the library stops,
 * destroyAllObjects deletes whatever is registered regardless of counts, and destructors note each
 * address that goes. Later releases of those addresses then do nothing, until startRegistry
 * forgets them.
 */
#include "edit/object.h"

#include <algorithm>
#include <mutex>
#include <unordered_set>

#include "edit/address_set.h"
#include "support/counted_memory.h"
#include "support/format.h"
#include "support/ownership.h"

namespace nimbrel {
namespace {

// Both sets hold bare addresses and own nothing. The lock guards the two of them.
struct Registry {
    std::mutex lock;
    AddressSet<QDEObjectRec> objects;
    /// What has gone while the library destroyed all objects.
    std::unordered_set<const QDEObjectRec*> gone;
};

Registry& registry() { return immortal<Registry>(); }

/// Set from the time that the library destroys all objects until it starts again. What is still held then may be gone.
std::atomic<bool> referencesMayDangle = false;

/// Indexed by kind; null for a number that no object has.
constexpr const char* kindNames[] = {
    "PDEContent",   "PDEText",           "PDEPath",         "PDEImage",         "PDEForm",      "PDEPS",
    "PDEXObject",   "PDEClip",           "PDEFont",         "PDEColorSpace",    "PDEExtGState", "PDEPlace",
    "PDEContainer", "PDSysFont",         "PDEPattern",      "PDEDeviceNColors", "PDEShading",   "PDEGroup",
    "PDEUnknown",   "PDEBeginContainer", "PDEEndContainer", "PDEBeginGroup",    "PDEEndGroup",  "PDEXGroup",
    "PDESoftMask",  "PDSysEncoding",     "PDEDoc",          "PDEPage"};

/// Whether a reference that is still held leads nowhere.
bool isGone(const QDEObjectRec* object) {
    // Tested first so that an ordinary release takes no lock.
    if (!referencesMayDangle.load(std::memory_order_relaxed)) return false;
    const std::lock_guard lock(registry().lock);
    return registry().gone.contains(object);
}

// The table has 28 names, so kind 27 gives "PDEPage" and anything from 28 up gives "PDETextItem".
const char* nameOf(QDEType type) { return type < std::size(kindNames) ? kindNames[type] : "PDETextItem"; }

}  // namespace

bool QDEObjIsLive(QDEObjectRec* object) {
    const std::lock_guard lock(registry().lock);
    return registry().objects.contains(object);
}

void destroyAllObjects() {
    // Must precede the first delete, or destructors would not note what has gone.
    referencesMayDangle = true;
    std::vector<QDEObjectRec*> objects;
    {
        const std::lock_guard lock(registry().lock);
        // Copied first, since each destructor takes the same lock, which is not recursive, and
        // changes the set being walked.
        registry().objects.forEach([&](QDEObjectRec* object) { objects.push_back(object); });
    }
    // Deleting one object can destroy others further down the list. If A holds the last reference
    // to B, B goes with A and must be skipped when its turn comes.
    for (QDEObjectRec* object : objects)
        if (QDEObjIsLive(object)) delete object;
}

void startRegistry() {
    const std::lock_guard lock(registry().lock);
    referencesMayDangle = false;
    // New objects may get old addresses. An address left here would make their releases count for
    // nothing at the next stop.
    registry().gone.clear();
}

}  // namespace nimbrel

using namespace nimbrel;

QDEObjectRec::QDEObjectRec(QDEType type) : type(type) {
    if (type != QDETypeTextItem && type != hiddenType) QDEObjRegister();
}

void* QDEObjectRec::operator new(size_t size) { return CountingAllocator<std::byte>().allocate(size); }

// As the destructor is virtual, size is that of the complete object and matches what operator new
// was given.
void QDEObjectRec::operator delete(void* object, size_t size) noexcept {
    CountingAllocator<std::byte>().deallocate(static_cast<std::byte*>(object), size);
}

QDEObjectRec::~QDEObjectRec() {
    // Objects that were never registered skip the lock in normal running, but are noted while the
    // library stops, as references to them may remain too.
    if (!registered_ && !referencesMayDangle.load(std::memory_order_relaxed)) return;
    const std::lock_guard lock(registry().lock);
    if (registered_) registry().objects.erase(this);
    if (referencesMayDangle) registry().gone.insert(this);
}

void QDEObjectRec::QDEObjRegister() {
    if (registered_) return;
    const std::lock_guard lock(registry().lock);
    registry().objects.insert(this);
    registered_ = true;
}

bool QDEObjectRec::acquireIfAlive() noexcept {
    uint32_t count = references_.load(std::memory_order_relaxed);
    // A failed exchange reloads count. If another thread drops it from 1 to 0 meanwhile, the loop
    // ends, so a count of 0 is never raised again.
    while (count > 0)
        if (references_.compare_exchange_weak(count, count + 1, std::memory_order_relaxed)) return true;
    return false;
}

void QDEObjectRec::release(QDEObjectRec* object) noexcept {
    // isGone compares only the address, so it must come before any access to the record.
    if (!object || isGone(object)) return;
    if (object->references_.fetch_sub(1, std::memory_order_acq_rel) != 1) return;

    // Contents nest as deep as a page likes. So whatever goes because another object does waits until that has gone.
    thread_local constinit QDEObjectRec* doomed = nullptr;
    thread_local constinit bool destroying = false;
    object->nextDoomed_ = std::exchange(doomed, object);
    // If A holds B and B holds C, deleting A only queues B here and returns. The loop of the
    // outermost call then deletes B, and after it C, so the stack stays shallow.
    if (std::exchange(destroying, true)) return;
    while (QDEObjectRec* next = doomed) {
        // The link lies inside the object, so it is read before the delete.
        doomed = next->nextDoomed_;
        delete next;
    }
    destroying = false;
}

namespace {

QDEObjectRec& liveObject(QDEObject object) {
    require(QDEObjIsLive(object));
    return *object;
}

/// The first of these numbers, or the end of the tags.
auto findTag(std::vector<Tag>& tags, uint32_t client, uint32_t tag) {
    return std::ranges::find_if(tags, [&](const Tag& entry) { return entry.client == client && entry.tag == tag; });
}

std::vector<Tag>& tagsOf(QDEObject object) {
    auto& tags = liveObject(object).tags;
    if (!tags) tags = std::make_unique<std::vector<Tag>>();
    return *tags;
}

}  // namespace

QUBool QDEAcquire(QDEObject object) {
    // Lookup and count share one lock. A destructor needs it to leave the registry, so the record
    // cannot vanish between the two.
    const std::lock_guard lock(registry().lock);
    return registry().objects.contains(object) && object->acquireIfAlive();
}

void QDERelease(QDEObject object) {
    if (!QDEObjIsLive(object)) return;
    // A host cannot drop the last reference to a system font: a count of 2 falls to 1, but at 1
    // the call does nothing.
    if (object->type != QDETypeSysFont || object->references() > 1) QDEObjectRec::release(object);
}

QDEType QDEObjectGetType(QDEObject object) {
    return guarded([&] { return liveObject(object).type; });
}

void QDEAddTag(QDEObject object, uint32_t clientID, uint32_t tag, void* value) {
    // Duplicates are not merged. After adding A and then B under the same numbers, QDEGetTag finds
    // A, and removing the tag once uncovers B.
    guarded([&] { tagsOf(object).push_back({clientID, tag, value}); });
}

void* QDEGetTag(QDEObject object, uint32_t clientID, uint32_t tag) {
    return guarded([&]() -> void* {
        auto& tags = tagsOf(object);
        const auto found = findTag(tags, clientID, tag);
        return found == tags.end() ? nullptr : found->value;
    });
}

void QDERemoveTag(QDEObject object, uint32_t clientID, uint32_t tag) {
    guarded([&] {
        auto& tags = tagsOf(object);
        const auto found = findTag(tags, clientID, tag);
        if (found != tags.end()) tags.erase(found);
    });
}

int32_t QDELogDump(QDELogDumpProc proc, void* clientData) {
    return guarded([&] {
        require(proc != nullptr);
        // The procedure may make and destroy objects.
        std::vector<std::pair<QDEObject, std::string>> lines;
        {
            const std::lock_guard lock(registry().lock);
            registry().objects.forEach([&](QDEObjectRec* object) {
                lines.emplace_back(object, formatted("%s (%u) #%u 0x%016zX", nameOf(object->type), object->type,
                                                     object->references(), reinterpret_cast<size_t>(object)));
            });
        }
        int32_t result = 0;
        // Runs without the lock, which making or destroying a registered object takes itself. The
        // result is that of the last call, or 0 without objects.
        for (const auto& [object, line] : lines) result = proc(object, line.c_str(), clientData);
        return result;
    });
}
