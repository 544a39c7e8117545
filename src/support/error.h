// Failures are C++ exceptions inside the library and exception frames outside; guarded() joins the two.
#pragma once

#include <nimbrel/errors.h>

#include <cstddef>
#include <exception>
#include <optional>
#include <type_traits>
#include <utility>

#include "support/call_bounds.h"
#include "support/error_codes.h"

namespace nimbrel {

class Error : public std::exception {
public:
    explicit Error(QUErrorCode code);
    QUErrorCode code() const { return code_; }
    const char* what() const noexcept override { return description_; }

private:
    QUErrorCode code_;
    char description_[20];
};

/// Throws Error.
[[noreturn]] void fail(QUErrorCode code);

inline void require(bool condition, QUErrorCode code = error::BadParameter) {
    if (!condition) [[unlikely]]
        fail(code);
}

/// Turns a code that was returned, by `attempt` or by a host's procedure, into a failure. 0 passes.
inline void raiseIf(QUErrorCode code) { require(code == 0, code); }

/// Whether a failure is that of a bound on work or memory, and not of what the file holds.
constexpr bool isBound(QUErrorCode code) { return code == error::TooComplex || code == error::OutOfMemory; }

/// The code of the exception being handled: an Error's own, out of memory, or else internal error.
QUErrorCode currentErrorCode() noexcept;

/// The same, for code that goes on without what has failed. A LossWatch is told.
QUErrorCode survivedErrorCode() noexcept;

/// The calling thread's newest exception frame, and who runs under it.
enum class NewestFrame : uint8_t { Hosts, OursInHostCode, Ours };
extern constinit thread_local NewestFrame newestFrame;

/// An exception frame whose handler throws Error, so that no longjmp crosses our destructors. The outermost one of a
/// host's call begins its bounds.
class LibraryFrame {
public:
    LibraryFrame() noexcept;
    ~LibraryFrame();
    LibraryFrame(const LibraryFrame&) = delete;
    LibraryFrame& operator=(const LibraryFrame&) = delete;

    /// Fails if a host's call began with this frame, and has met a bound. It may have gone on without what that cost.
    void finish() const { raiseIf(before_ == NewestFrame::Ours ? 0 : lossOfCall()); }

private:
    size_t hostFrames_;
    NewestFrame before_;
    CallBounds outerBounds_;  ///< Set for an outermost frame only.
};

/// The result of a body, or the handle that an owner holds.
template <class Result>
auto handedOver(Result result) {
    if constexpr (requires { result.release(); })
        return result.release();
    else
        return result;
}

/// Runs the body of an exported function. A failure reaches a host through its newest frame, and a caller inside
/// the library as the exception it is. What the host is to own, the body returns in an owner: even then the call may
/// still fail for what it has left out, and nobody would get the handle.
template <class Body>
auto guarded(Body body) {
    constexpr bool hasResult = !std::is_void_v<decltype(body())>;
    if (newestFrame == NewestFrame::Ours) {
        if constexpr (hasResult)
            return handedOver(body());
        else
            return body();
    }
    QUErrorCode code;
    try {
        const LibraryFrame frame;
        if constexpr (hasResult) {
            auto result = body();
            frame.finish();
            return handedOver(std::move(result));
        } else {
            body();
            return frame.finish();
        }
    } catch (...) {
        code = currentErrorCode();
    }
    QURaise(code);  // May longjmp: nothing of ours is left to destroy.
    if constexpr (hasResult) return decltype(handedOver(body()))();
}

/// What `attempt` does, out of the compiler's sight. GCC 12 drops the old value of a variable that a call in `body` is
/// to fill, also where that call fails and the old value is used after all.
QUErrorCode attemptCall(void (*call)(const void* body), const void* body) noexcept;

/// Runs `body` and returns the code it failed with, or 0. Also the way to call a host from a destructor.
template <class Body>
QUErrorCode attempt(Body&& body) noexcept {
    const auto run = [&body] { body(); };
    return attemptCall([](const void* given) { (*static_cast<decltype(run)*>(given))(); }, &run);
}

/// The result of `body`, or `fallback` when it fails: for functions that answer a neutral value and never raise.
template <class T, class Body>
T valueOr(T fallback, Body&& body) noexcept {
    std::optional<T> result;
    // A host's call may fail after its body, which has then left something out.
    return attempt([&] { result = body(); }) ? std::move(fallback) : std::move(*result);
}

/// Runs a procedure at the end of its scope unless dismissed. A failure of the procedure is dropped.
template <class Proc>
class [[nodiscard]] ScopeExit {
public:
    explicit ScopeExit(Proc proc) : proc_(std::move(proc)) {}
    ~ScopeExit() {
        if (armed_) attempt(proc_);
    }
    ScopeExit(const ScopeExit&) = delete;
    ScopeExit& operator=(const ScopeExit&) = delete;

    void dismiss() { armed_ = false; }

private:
    Proc proc_;
    bool armed_ = true;
};

/// Makes the calling thread the starting thread.
void QUExceptionInit();
/// Withdraws every announced thread.
void QUExceptionFin();
uint32_t QUGetMainThreadId();

/// Forgets the messages that were registered or replaced at run time.
void QUErrorStringsFin();

}  // namespace nimbrel
