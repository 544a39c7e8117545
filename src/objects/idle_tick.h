// Gives hosts a turn now and then during long work.
#pragma once

#include <atomic>

namespace nimbrel {

/// Silences the tick while a host's cancel procedure runs.
extern std::atomic<bool> QabIdleTickSuspended;

/// Sends the periodic-tick notification: at most twice a second, and only on the thread that started the library.
void QabIdleTick();

}  // namespace nimbrel
