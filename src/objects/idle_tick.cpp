/*
 * Rate-limits the periodic notification to hosts: the first call only records the time, and later
 * ones send once the interval has passed.
 */
#include "objects/idle_tick.h"

#include <nimbrel/notifications.h>

#include "platform/system.h"
#include "support/error.h"

namespace nimbrel {
namespace {

constexpr int32_t tickIntervalMs = 500;

/// 0 until the first call.
std::atomic<uint32_t> lastTick;
/// Only the starting thread touches this.
bool insideTick = false;

}  // namespace

std::atomic<int> QabIdleTickSuspensions;

void QabIdleTick() {
    if (QabIdleTickSuspensions.load(std::memory_order_relaxed) != 0) return;
    const uint32_t now = QUGetTickCount();
    const uint32_t last = lastTick.load(std::memory_order_relaxed);
    if (last == 0) return lastTick.store(now);
    // The unsigned difference survives the counter's wrap: from 0xFFFFFF00 to 0x100 is 512 ms,
    // which is over the interval.
    if (int32_t(now - last) <= tickIntervalMs || QUGetCurrentThreadId() != QUGetMainThreadId() || insideTick) return;

    insideTick = true;
    attempt([] { Notify_PDPeriodicTick(); });
    insideTick = false;
    lastTick = QUGetTickCount();
}

}  // namespace nimbrel
