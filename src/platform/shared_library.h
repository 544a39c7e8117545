#pragma once

#include <dlfcn.h>

namespace nimbrel {

/// A library that is loaded when first needed, so that hosts which never need it start sooner. It stays loaded.
class SharedLibrary {
public:
    explicit SharedLibrary(const char* name) : handle_(dlopen(name, RTLD_LAZY | RTLD_LOCAL)), complete_(handle_) {}

    template <class Function>
    Function* find(const char* name) {
        void* address = handle_ ? dlsym(handle_, name) : nullptr;
        complete_ = complete_ && address;
        return reinterpret_cast<Function*>(address);
    }

    /// Whether the library, and every function asked for, has been found.
    bool complete() const { return complete_; }

private:
    void* handle_;
    bool complete_;
};

}  // namespace nimbrel

/// A member that holds the address of a C library's function, in a struct whose SharedLibrary is called `library`.
#define NIMBREL_IMPORT(function) decltype(::function)* function = library.find<decltype(::function)>(#function)
