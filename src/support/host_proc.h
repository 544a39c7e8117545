// How the library calls a procedure that a host has handed over.
//
// The compiler includes this before all else, so the public headers declare such procedures as HostProc, and no call of
// one can count what the host does as the library's work. To hosts they are plain pointers, which a HostProc is passed
// and stored like.
#pragma once

#define NIMBREL_PROC(Result, name, ...) nimbrel::HostProc<Result(__VA_ARGS__)> name

#include <concepts>

#include "support/call_bounds.h"

namespace nimbrel {

enum class NewestFrame : uint8_t;

/// While one lives, a host's procedure runs. Its time is not that of the running call, and what it calls has bounds of
/// its own.
class HostTurn {
public:
    HostTurn() noexcept;
    ~HostTurn();
    HostTurn(const HostTurn&) = delete;
    HostTurn& operator=(const HostTurn&) = delete;

private:
    NewestFrame before_;
    CallBounds callsBounds_;
};

template <class Signature>
class HostProc;

template <class Result, class... Parameters>
class HostProc<Result(Parameters...)> {
public:
    using Pointer = Result (*)(Parameters...);

    HostProc() = default;
    template <std::convertible_to<Pointer> Procedure>
    constexpr HostProc(Procedure procedure) : procedure_(procedure) {}

    Result operator()(Parameters... arguments) const {
        const HostTurn turn;
        return procedure_(arguments...);
    }

    constexpr explicit operator bool() const { return procedure_ != nullptr; }
    /// As notifications hold it.
    explicit operator QUProc() const { return reinterpret_cast<QUProc>(procedure_); }
    bool operator==(const HostProc&) const = default;

private:
    Pointer procedure_;
};

}  // namespace nimbrel
