// Owners for the handles of the C interface and of the C libraries.
#pragma once

#include <memory>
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

/// Process-wide state that is made on first use and outlives every exit handler, from which a host may stop us.
template <class T>
T& immortal() {
    static T& instance = *new T;
    return instance;
}

}  // namespace nimbrel
