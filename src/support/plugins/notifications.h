#pragma once

#include <nimbrel/notifications.h>

namespace nimbrel {

/// Drops every registration without calling it.
void QUNotifyFin();

}  // namespace nimbrel
