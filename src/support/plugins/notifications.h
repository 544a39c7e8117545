#pragma once

#include <nimbrel/notifications.h>

#include "support/error.h"

namespace nimbrel {

/// Runs a change between the notifications of it. `did` is given the code that the change failed with, or 0, and only
/// then does the failure go on to the caller.
template <class Will, class Change, class Did>
void runAnnounced(Will will, Change change, Did did) {
    will();
    const QUErrorCode failure = attempt(change);
    const QUErrorCode failureToTell = attempt([&] { did(failure); });
    raiseIf(failure ? failure : failureToTell);
}

/// Registers a procedure of the library's own.
template <class Listener>
void listen(int32_t notification, Listener* listener) {
    __QVAppRegisterNotification(notification, nullptr, reinterpret_cast<QUProc>(listener), nullptr);
}

/// Drops every registration without calling it.
void QUNotifyFin();

}  // namespace nimbrel
