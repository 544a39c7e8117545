// Working storage that each thread keeps between calls, so that it need not be allocated again.
#pragma once

#include <cxxabi.h>

#include <utility>

namespace nimbrel {

/// The calling thread's own value of a type, made on first use and freed when the thread ends. Unlike a plain
/// thread-local object it still serves a host that calls from a destructor or an exit handler, after it has been
/// freed: such a call gets a new value.
template <class T>
T& perThread() {
    static constinit thread_local T* value = nullptr;
    if (value) [[likely]]
        return *value;

    // What the compiler does once for a thread-local object. The address keeps the library loaded until the end.
    static constinit char inThisLibrary = 0;
    abi::__cxa_thread_atexit([](void*) { delete std::exchange(value, nullptr); }, nullptr, &inThisLibrary);
    value = new T();
    return *value;
}

}  // namespace nimbrel
