// How the random host calls the library: through the public interface and with exception frames, as a host in C++ does.
// With --trace it prints the calls, and for some of them it runs out of what they need.
#pragma once

#include <nimbrel/nimbrel.h>
#include <sys/resource.h>
#include <unistd.h>

#include <map>
#include <memory>
#include <new>
#include <string>

#include "random_host.h"
#include "support/error.h"
#include "support/format.h"

namespace nimbrel::test {

struct Raised {
    QUErrorCode code;
};

/// Turns a raised error into an exception of this program.
struct HostFrame {
    HostFrame() {
        QCPushExceptionFrame(nullptr, [](void*, QUExceptionFrame*) { throw Raised{QCGetExceptionErrorCode()}; });
    }
    ~HostFrame() { QCPopExceptionFrame(); }
};

/// The code that `body` raises, or 0. Callbacks need it too.
template <class Body>
QUErrorCode caught(Body body) {
    try {
        const HostFrame frame;
        body();
        return 0;
    } catch (const Raised& raised) {
        return raised.code;
    } catch (const Error& error) {
        return error.code();
    } catch (const std::bad_alloc&) {
        return QUErrOutOfMemory;
    }
}

/* Shortages */

enum class Scarce { Nothing, Memory, Descriptors, Reads, Writes };

/// What the calls run out of, once they have had `enough` of it, and how often.
struct Shortage {
    Scarce what = Scarce::Nothing;
    int enough = 0, failures = 0;
};
inline Shortage shortage;
inline thread_local bool calling = false;

inline bool runsOut(Scarce what) {
    return calling && shortage.what == what && shortage.enough-- <= 0 && shortage.failures-- > 0;
}

/// The file system of local files, but for what runs out.
inline QUFileSys hostFileSys() {
    static QUFileSysRec fileSys = [] {
        QUFileSysRec made = *QUGetDefaultFileSys();
        made.read = [](void* buffer, int32_t size, int32_t count, QUMDFile file, QUErrorCode* error) {
            return runsOut(Scarce::Reads) ? -1 : QUGetDefaultFileSys()->read(buffer, size, count, file, error);
        };
        made.write = [](const void* buffer, int32_t size, int32_t count, QUMDFile file, QUErrorCode* error) {
            return runsOut(Scarce::Writes) ? -1 : QUGetDefaultFileSys()->write(buffer, size, count, file, error);
        };
        return made;
    }();
    return &fileSys;
}

/// The sanitizers of GCC and Clang open a pipe to look at an object's type, and take a failure for a broken object.
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__) || defined(__clang__)
constexpr bool sanitizerNeedsDescriptors = true;
#else
constexpr bool sanitizerNeedsDescriptors = false;
#endif

/// The time in which the library is at work, and may run out of something.
class Calling {
public:
    Calling() : wasCalling_(std::exchange(calling, true)) {
        getrlimit(RLIMIT_NOFILE, &descriptors_);
        if (shortage.what != Scarce::Descriptors || sanitizerNeedsDescriptors) return;
        const int next = dup(STDIN_FILENO);
        ::close(next);
        const rlimit few{rlim_t(next + shortage.enough), descriptors_.rlim_max};
        setrlimit(RLIMIT_NOFILE, &few);
    }
    ~Calling() {
        calling = wasCalling_;
        setrlimit(RLIMIT_NOFILE, &descriptors_);
    }
    Calling(const Calling&) = delete;

private:
    bool wasCalling_;
    rlimit descriptors_;
};

/* Calls */

inline std::map<QDDoc, std::string> documentNames;

inline std::string shown(QDDoc doc) { return documentNames.contains(doc) ? documentNames[doc] : "?"; }
inline std::string shown(QDPage page) {
    return shown(QDPageGetDoc(page)) + formatted(".page%d", QDPageGetNumber(page));
}
inline std::string shown(QabObj object) {
    return QabObjIsIndirect(object) ? formatted("%u 0 R", QabObjGetID(object)) : "object";
}
inline std::string shown(const char* text) { return '"' + std::string(text) + '"'; }
template <class T>
std::string shown(T value) {
    if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>) return std::to_string(value);
    if constexpr (std::is_same_v<T, std::nullptr_t>) return "null";
    return "..";
}

/// How deep the present step is inside others, which it interrupts.
inline int traceDepth = 0;

inline void trace(const std::string& line) {
    if (tracing) printf("%*s%s\n", 4 * traceDepth, "", line.c_str());
    fflush(stdout);
}

template <class Function, class... Arguments>
auto traced(const char* name, Function function, Arguments... arguments) {
    if (tracing) {
        std::string line;
        ((line += (line.empty() ? "" : ", ") + shown(arguments)), ...);
        trace(name + ('(' + line + ')'));
    }
    const Calling now;
    return function(arguments...);
}
#define CALL(function, ...) traced(#function, function __VA_OPT__(, ) __VA_ARGS__)

template <auto Release>
struct GiveBack {
    template <class T>
    void operator()(T* handle) const {
        caught([&] { Release(handle); });
    }
};
using HeldPage = std::unique_ptr<QDPageRec, GiveBack<QDPageRelease>>;
using HeldElement = std::unique_ptr<QDEObjectRec, GiveBack<QDERelease>>;
using HeldStream = std::unique_ptr<QUStmRec, GiveBack<QUStmClose>>;
using HeldPath = std::unique_ptr<QUPathNameRec, decltype([](QUPathName path) { QUFileSysReleasePath(nullptr, path); })>;

inline HeldPath pathOf(const std::string& file) { return HeldPath(QUPathFromPlatformPath(file.c_str())); }

}  // namespace nimbrel::test
