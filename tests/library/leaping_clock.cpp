/*
 * Answers clock_gettime by a direct system call, which cannot lead back here, and adds the seconds
 * in a shared counter.
 */
#include "library/leaping_clock.h"

#include <sys/syscall.h>
#include <time.h>
#include <unistd.h>

std::atomic<int64_t> nimbrel::test::secondsAhead;

/// Stands in for the C library's.
extern "C" int clock_gettime(clockid_t clock, timespec* time) noexcept {
    const auto result = int(syscall(SYS_clock_gettime, clock, time));
    time->tv_sec += nimbrel::test::secondsAhead;
    return result;
}
