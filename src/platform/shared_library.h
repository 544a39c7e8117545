#pragma once

#include <dlfcn.h>

#include <cerrno>
#include <system_error>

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

    /// Throws unless the library, and every function asked for, has been found. Nobody may remember that it was
    /// missing: the next attempt may find it.
    void requireComplete() const {
        if (!complete_) throw std::system_error(ELIBACC, std::generic_category());
    }

private:
    void* handle_;
    bool complete_;
};

}  // namespace nimbrel

/// A member that holds the address of a C library's function, in a struct whose SharedLibrary is called `library`.
#define NIMBREL_IMPORT(function) decltype(::function)* function = library.find<decltype(::function)>(#function)
