// Owners for the handles of the C interface and of the C libraries.
#pragma once

#include <cstddef>
#include <memory>
#include <new>
#include <type_traits>
#include <utility>

#include "support/error.h"

namespace nimbrel {

template <auto Release>
struct ReleaseWith {
    template <class T>
    void operator()(T* handle) const noexcept {
        attempt([handle] { Release(handle); });
    }
};

/// Holds a handle, or one reference of a counted handle, and gives it back: Owned<QUText, QUTextDestroy>.
template <class Handle, auto Release>
using Owned = std::unique_ptr<std::remove_pointer_t<Handle>, ReleaseWith<Release>>;

/// Process-wide state that is made on first use and outlives every exit handler, from which a host may stop us. It
/// takes no memory of its own, since a destructor may be the first to ask for it.
template <class T>
T& immortal() {
    alignas(T) static std::byte place[sizeof(T)];
    static T& instance = *new (place) T;
    return instance;
}

}  // namespace nimbrel
