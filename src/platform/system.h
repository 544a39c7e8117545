// Threads, clocks, random bytes and diagnostics of the operating system.
#pragma once

#include <cstdint>
#include <span>
#include <string>

namespace nimbrel {

uint32_t QUGetCurrentThreadId();

/// Milliseconds of a coarse monotonic clock; cheap enough to poll. It wraps, so compare differences only.
uint32_t QUGetTickCount();
/// Lets a test stand in for the clock; null brings the real one back.
void setTickSource(uint32_t (*source)());

/// Nanoseconds of a monotonic clock that moves every few milliseconds and costs a few nanoseconds to ask. Never 0.
int64_t coarseTime();

/// The processor time that the calling thread has used, in nanoseconds.
int64_t threadTime();

/// The processors that this process may run on.
int usableProcessors();

struct LocalTime {
    int year, month, day, hour, minute, second;
    int bias;  ///< Minutes to add to reach UTC.
};
LocalTime localTimeNow();

/// Fills the bytes from the kernel's generator. There is no fallback: false means that the caller must fail.
[[nodiscard]] bool fillRandom(std::span<uint8_t> bytes);

/// The text of a system error number as error codes of system 0x0D carry it; empty when there is none.
std::string QUGetSystemErrorText(uint32_t number);

/// The handle of a shared object that the process has loaded already, or null.
void* loadedModule(const char* path);

/// Throws std::bad_alloc unless so much memory can be had just now. For libraries that crash when it runs out.
void requireMemory(size_t size);

/// Asks for huge pages under a fresh block that is about to be filled, which spares it most of its page faults.
void preferHugePages(void* block, size_t size);

/// The folder in which the system keeps its ICC profiles.
inline std::string systemColorDirectory() { return "/usr/share/color/icc"; }

/// Writes a line to standard error when the environment sets NIMBREL_DEBUG.
[[gnu::format(printf, 1, 2)]] void QUDebugLog(const char* format, ...);

}  // namespace nimbrel
