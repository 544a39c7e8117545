// State that upper layers keep on a document, without this layer knowing their types.
#pragma once

#include <nimbrel/types.h>

#include <functional>
#include <memory>
#include <mutex>
#include <vector>

#include "objects/document.h"

namespace nimbrel {

/// An address that is unique to a type.
template <class T>
const void* typeTag() {
    static constinit char tag = 0;
    return &tag;
}

/// Gives the handle that an object has after a linearized save; null for a direct object and for one that is gone.
using ObjectRenumbering = std::function<QabObj(QabObj old)>;

/// Holds at most one value of each type, until its document goes or all its objects get new handles. Values are
/// destroyed newest first, so one may rely on those that it obtained while it was made. A value that outlives the old
/// handles has a member `void objectsRenumbered(const ObjectRenumbering&)`, which is called when the new ones are
/// there.
///
///     struct LayerState { explicit LayerState(QDDoc); ... };
///     LayerState& layers = doc->attachments.obtain<LayerState>(doc);
class Attachments {
public:
    /// `objects` is the document's own field, which is set before the first value is made.
    explicit Attachments(const QabDoc& objects) : objects_(objects) {}
    ~Attachments() { clear(); }
    Attachments(const Attachments&) = delete;
    Attachments& operator=(const Attachments&) = delete;

    /// The value of that type, which the first call makes from `arguments`.
    template <class T, class... Arguments>
    T& obtain(Arguments&&... arguments) {
        if (T* value = find<T>()) return *value;
        // Making a value reads objects, and callers may hold their lock already: any other lock here could deadlock.
        const std::lock_guard lock(lockOf(objects_));
        if (T* value = find<T>()) return *value;
        const auto value = std::make_shared<T>(std::forward<Arguments>(arguments)...);
        add({typeTag<T>(), value, followerOf<T>()});
        return *value;
    }

    /// Null when no value of that type has been made.
    template <class T>
    T* find() const {
        return static_cast<T*>(find(typeTag<T>()));
    }

    template <class T>
    void drop() {
        drop(typeTag<T>());
    }

    /// For the end of the document, when no other thread uses it.
    void clear();

    /// For a document whose objects are about to get new handles: drops the values that cannot follow them.
    void objectsWillBeRenumbered();
    void objectsRenumbered(const ObjectRenumbering& renumbering);

private:
    using FollowObjects = void (*)(void* value, const ObjectRenumbering& renumbering);

    struct Slot {
        const void* type;
        std::shared_ptr<void> value;
        /// Null for a value that goes with the old handles.
        FollowObjects follow;
    };

    template <class T>
    static constexpr FollowObjects followerOf() {
        if constexpr (requires { &T::objectsRenumbered; })
            return [](void* value, const ObjectRenumbering& renumbering) {
                static_cast<T*>(value)->objectsRenumbered(renumbering);
            };
        else
            return nullptr;
    }

    void* find(const void* type) const;
    void add(Slot slot);
    void drop(const void* type);
    std::vector<Slot> slots() const;

    const QabDoc& objects_;
    /// Guards the list alone. No code of a value runs under it.
    mutable std::mutex lock_;
    std::vector<Slot> slots_;
};

}  // namespace nimbrel
