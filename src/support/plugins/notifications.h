#pragma once

#include <nimbrel/notifications.h>

#include "support/error.h"

namespace nimbrel {

/// Runs a change between the notifications of it. `did` is given the code that the change failed with, or 0, and only
/// then does the failure go on to the caller. Once time or memory has run out, that is the code: what could not be had
/// for them looks like damage.
template <class Will, class Change, class Did>
void runAnnounced(Will will, Change change, Did did) {
    will();
    QUErrorCode failure = attempt(change);
    if (failure != 0 && failure != error::UserStop && failure != error::AfterSave && isBound(callBounds.lost))
        failure = callBounds.lost;
    const Uninterrupted report;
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
