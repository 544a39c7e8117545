// State that upper layers keep on a document or a page, without this layer knowing their types.
#pragma once

#include <nimbrel/types.h>

#include <functional>
#include <memory>
#include <mutex>
#include <vector>

namespace nimbrel {

/// An address that is unique to a type.
template <class T>
const void* typeTag() {
    static constinit char tag = 0;
    return &tag;
}

/// Gives the handle that an object has after a linearized save; null for a direct object and for one that is gone.
using ObjectRenumbering = std::function<QabObj(QabObj old)>;

/// Holds at most one value of each type, until its owner goes. Values are destroyed newest first, so one may rely on
/// those that it obtained while it was made. A value that keeps object handles has a member
/// `void objectsRenumbered(const ObjectRenumbering&)`, which is called when they have all become stale.
///
///     struct LayerState { explicit LayerState(QDDoc); ... };
///     LayerState& layers = doc->attachments.obtain<LayerState>(doc);
class Attachments {
public:
    Attachments() = default;
    ~Attachments() { clear(); }
    Attachments(const Attachments&) = delete;
    Attachments& operator=(const Attachments&) = delete;

    /// The value of that type, which the first call makes from `arguments`.
    template <class T, class... Arguments>
    T& obtain(Arguments&&... arguments) {
        const std::lock_guard lock(lock_);
        if (T* value = find<T>()) return *value;
        const auto value = std::make_shared<T>(std::forward<Arguments>(arguments)...);
        slots_.push_back({typeTag<T>(), value, &tellOfRenumbering<T>});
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

    void clear();
    void objectsRenumbered(const ObjectRenumbering& renumbering);

private:
    struct Slot {
        const void* type;
        std::shared_ptr<void> value;
        void (*tellOfRenumbering)(void* value, const ObjectRenumbering& renumbering);
    };

    template <class T>
    static void tellOfRenumbering([[maybe_unused]] void* value, [[maybe_unused]] const ObjectRenumbering& renumbering) {
        if constexpr (requires { &T::objectsRenumbered; }) static_cast<T*>(value)->objectsRenumbered(renumbering);
    }

    void* find(const void* type) const;
    void drop(const void* type);

    mutable std::recursive_mutex lock_;
    std::vector<Slot> slots_;
};

}  // namespace nimbrel
