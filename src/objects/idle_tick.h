// Gives hosts a turn now and then during long work.
#pragma once

#include <atomic>

namespace nimbrel {

/// How many cancel procedures of hosts are running. They silence the tick.
extern std::atomic<int> QabIdleTickSuspensions;

/// Sends the periodic-tick notification: at most twice a second, and only on the thread that started the library.
void QabIdleTick();

}  // namespace nimbrel
