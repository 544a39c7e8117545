// What all objects of editable content share: their kind, their counted references, their tags, and the registry by
// which a handle is told from a stale one.
//
//     Ref<QDEPathRec> path = QDEObjNew<QDEPathRec>();                     // own
//     auto& path = checked<QDEPathRec>(handle);                           // from a host: may fail
//     if (auto* path = as<QDEPathRec>(element)) ...                       // of our own: any kind
//     return path.release();                                              // hand a reference to a host
#pragma once

#include <nimbrel/content_objects.h>

#include <atomic>
#include <memory>
#include <utility>
#include <vector>

#include "edit/errors.h"
#include "support/error.h"

namespace nimbrel {

struct Tag {
    uint32_t client;
    uint32_t tag;
    void* value;
};

/// The type of what no host ever sees.
inline constexpr QDEType hiddenType = UINT32_MAX;

}  // namespace nimbrel

/// The record behind every handle of editable content.
struct QDEObjectRec {
    QDEObjectRec& operator=(const QDEObjectRec&) = delete;
    virtual ~QDEObjectRec();

    /// A page can have millions, so they count against the call for as long as they live.
    static void* operator new(size_t size);
    static void operator delete(void* object, size_t size) noexcept;

    const QDEType type;
    /// Null while there are none.
    std::unique_ptr<std::vector<nimbrel::Tag>> tags;

    void acquire() noexcept { references_.fetch_add(1, std::memory_order_relaxed); }
    /// Destroys an object with its last reference. Null is fine, and so is one that went when the library stopped.
    static void release(QDEObjectRec* object) noexcept;
    /// False when the last reference has gone already, perhaps on another thread.
    bool acquireIfAlive() noexcept;
    uint32_t references() const { return references_.load(std::memory_order_relaxed); }
    bool isHandle() const { return registered_; }

    /// Makes the object a valid handle until it is destroyed. All are from the start, but for the strings of texts:
    /// there are very many, and hosts seldom ask for them.
    void QDEObjRegister();

protected:
    explicit QDEObjectRec(QDEType type);
    /// A copy is an object of its own, with one reference and no tags.
    QDEObjectRec(const QDEObjectRec& other) : QDEObjectRec(other.type) {}

private:
    std::atomic<uint32_t> references_ = 1;
    bool registered_ = false;
    QDEObjectRec* nextDoomed_ = nullptr;
};

namespace nimbrel {

/// One counted reference to an object of editable content, or null. The type may be incomplete where it is only held.
template <class T>
class Ref {
public:
    Ref() = default;
    Ref(std::nullptr_t) {}
    /// Shares the object.
    explicit Ref(T* object) : object_(object) {
        if (object_) object_->acquire();
    }
    Ref(const Ref& other) : object_(other.object_) {
        if (object_) object_->acquire();
    }
    Ref(Ref&& other) noexcept : object_(std::exchange(other.object_, nullptr)) {}
    template <class Derived>
    requires std::derived_from<Derived, T> Ref(Ref<Derived> other) : object_(other.release()) {}
    ~Ref() {
        if (object_) QDEObjectRec::release(object_);
    }
    Ref& operator=(Ref other) noexcept {
        std::swap(object_, other.object_);
        return *this;
    }

    /// Takes over a reference that the caller owns.
    static Ref adopt(T* object) {
        Ref ref;
        ref.object_ = object;
        return ref;
    }
    /// Gives the reference to the caller, as to a host.
    [[nodiscard]] T* release() { return static_cast<T*>(std::exchange(object_, nullptr)); }

    T* get() const { return static_cast<T*>(object_); }
    /// The object where T is only declared.
    QDEObjectRec* object() const { return object_; }
    T* operator->() const { return get(); }
    T& operator*() const { return *get(); }
    explicit operator bool() const { return object_ != nullptr; }
    bool operator==(const Ref&) const = default;

private:
    QDEObjectRec* object_ = nullptr;
};

/// A new object with one reference.
template <class T, class... Arguments>
Ref<T> QDEObjNew(Arguments&&... arguments) {
    return Ref<T>::adopt(new T(std::forward<Arguments>(arguments)...));
}

/// Whether this is a valid handle.
bool QDEObjIsLive(QDEObjectRec* object);

/// The object as one of that class, which may be the base of several kinds; null for null and for any other kind.
template <class T>
T* as(QDEObjectRec* object) {
    if constexpr (requires { T::kind; })
        return object && object->type == T::kind ? static_cast<T*>(object) : nullptr;
    else if constexpr (requires { T::includes(QDEType()); })
        return object && T::includes(object->type) ? static_cast<T*>(object) : nullptr;
    else
        return dynamic_cast<T*>(object);
}

/// The record behind a handle that a host has passed. Fails for null, a stale handle and any other kind.
template <class T>
T& checked(QDEObject handle) {
    require(handle != nullptr);
    T* record = QDEObjIsLive(handle) ? as<T>(handle) : nullptr;
    require(record != nullptr, error::WrongContentObject);
    return *record;
}

/// The same for a handle that may be null.
template <class T>
T* checkedOrNull(QDEObject handle) {
    return handle ? &checked<T>(handle) : nullptr;
}

void startRegistry();
/// Destroys every object that is left, whoever holds references to it.
void destroyAllObjects();

}  // namespace nimbrel
