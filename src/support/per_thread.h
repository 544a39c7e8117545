// Working storage that each thread keeps between calls, so that it need not be allocated again.
#pragma once

#include <utility>

#include "support/error.h"

namespace nimbrel {

/// The calling thread's own value of a type, made on first use and freed when the thread ends. Unlike a plain
/// thread-local object it still serves a host that calls from an exit handler, after those have been destroyed: such
/// a call gets a new value, which stays until the process goes.
template <class T>
T& perThread() {
    static constinit thread_local T* value = nullptr;
    static constinit thread_local bool threadIsEnding = false;
    if (value) [[likely]]
        return *value;

    if (!threadIsEnding) {
        static thread_local const ScopeExit freeAtEnd([] {
            threadIsEnding = true;
            delete std::exchange(value, nullptr);
        });
    }
    value = new T();
    return *value;
}

}  // namespace nimbrel
