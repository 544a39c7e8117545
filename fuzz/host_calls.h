// How the random host calls the library: through the public interface and with exception frames, as a host in C++ does.
// With `tracing` it prints the calls, and for some of them it runs out of what they need.
#pragma once

#include <nimbrel/nimbrel.h>
#include <sys/resource.h>
#include <unistd.h>

#include <map>
#include <new>
#include <string>

#include "random_host.h"
#include "support/error.h"
#include "support/format.h"

namespace nimbrel::test {

/// The code that `body` raises, or 0. Callbacks need it too.
template <class Body>
QUErrorCode caught(Body body) {
    struct Frame {
        Frame() {
            QCPushExceptionFrame(nullptr, [](void*, QUExceptionFrame*) { fail(QCGetExceptionErrorCode()); });
        }
        ~Frame() { QCPopExceptionFrame(); }
    };
    try {
        const Frame frame;
        body();
        return 0;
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

/// How deep the present step is inside others, which it interrupts.
inline int traceDepth = 0;

inline void trace(const std::string& line) {
    if (tracing) printf("%*s%s\n", 4 * traceDepth, "", line.c_str());
    fflush(stdout);
}

inline std::map<QDDoc, std::string> documentNames;

template <class T>
std::string shown(T value) {
    if constexpr (std::is_same_v<T, QDDoc>) return documentNames.contains(value) ? documentNames[value] : "?";
    if constexpr (std::is_same_v<T, QDPage>)
        return shown(QDPageGetDoc(value)) + formatted(".page%d", QDPageGetNumber(value));
    if constexpr (std::is_same_v<T, QabObj>)
        return QabObjIsIndirect(value) ? formatted("%u 0 R", QabObjGetID(value)) : "object";
    if constexpr (std::is_same_v<T, QDDocSaveParams*>)
        return formatted("flags %#x, options %#x", value->flags, value->options);
    if constexpr (std::is_same_v<T, const char*>) return '"' + std::string(value) + '"';
    if constexpr (std::is_arithmetic_v<T> || std::is_enum_v<T>) return std::to_string(value);
    return "..";
}

template <class Function, class... Arguments>
auto traced(const char* name, Function function, Arguments... arguments) {
    if (tracing) {
        std::string list;
        ((list += (list.empty() ? "" : ", ") + shown(arguments)), ...);
        trace(name + ('(' + list + ')'));
    }
    const Calling now;
    return function(arguments...);
}
#define CALL(function, ...) traced(#function, function __VA_OPT__(, ) __VA_ARGS__)

}  // namespace nimbrel::test
