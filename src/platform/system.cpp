/*
 * Wraps the Linux calls for threads, clocks, random bytes, memory and loaded modules, and writes
 * debug lines. The functions stand largely alone; what they share is the replaceable tick source,
 * which affects QUGetTickCount but not the other clocks.
 */
#include "platform/system.h"

#include <dlfcn.h>
#include <sched.h>
#include <sys/mman.h>
#include <sys/random.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <memory>
#include <new>
#include <string_view>
#include <system_error>

namespace nimbrel {
namespace {

// Null means the real clock.
std::atomic<uint32_t (*)()> tickSource;

struct SystemError {
    uint32_t number;
    int posix;
};
constexpr SystemError systemErrors[] = {{2, ENOENT},  {3, ENOTDIR}, {4, EMFILE},     {5, EACCES},  {6, EBADF},
                                        {8, ENOMEM},  {19, EROFS},  {80, EEXIST},    {87, EINVAL}, {112, ENOSPC},
                                        {170, EBUSY}, {17, EXDEV},  {145, ENOTEMPTY}};

int64_t nanosecondsOf(clockid_t clock) {
    timespec now{};
    clock_gettime(clock, &now);
    return int64_t{now.tv_sec} * 1'000'000'000 + now.tv_nsec;
}

}  // namespace

uint32_t QUGetCurrentThreadId() {
    // Kept per thread, so that only the first call on a thread asks the kernel.
    static thread_local const uint32_t id = gettid();
    return id;
}

uint32_t QUGetTickCount() {
    if (const auto source = tickSource.load(std::memory_order_relaxed)) return source();
    timespec now{};
    clock_gettime(CLOCK_MONOTONIC_COARSE, &now);
    // Cutting to 32 bits makes the count wrap after about 49.7 days.
    return uint32_t(now.tv_sec * 1000 + now.tv_nsec / 1'000'000);
}

int64_t coarseTime() { return nanosecondsOf(CLOCK_MONOTONIC_COARSE); }
int64_t threadTime() { return nanosecondsOf(CLOCK_THREAD_CPUTIME_ID); }

int usableProcessors() {
    cpu_set_t processors;
    return sched_getaffinity(0, sizeof processors, &processors) == 0 ? CPU_COUNT(&processors) : 1;
}

void setTickSource(uint32_t (*source)()) { tickSource = source; }

LocalTime localTimeNow() {
    const time_t now = time(nullptr);
    tm local{};
    localtime_r(&now, &local);
    // tm_gmtoff counts seconds east of UTC, so the sign turns: 7200 becomes -120 minutes.
    return {local.tm_year + 1900, local.tm_mon + 1,          local.tm_mday, local.tm_hour, local.tm_min,
            local.tm_sec,         int(-local.tm_gmtoff / 60)};
}

bool fillRandom(std::span<uint8_t> bytes) {
    while (!bytes.empty()) {
        const ssize_t count = getrandom(bytes.data(), bytes.size(), 0);
        // An interrupted call is repeated, and one that fills only a part continues behind it.
        if (count < 0 && errno != EINTR) return false;
        if (count > 0) bytes = bytes.subspan(count);
    }
    return true;
}

std::string QUGetSystemErrorText(uint32_t number) {
    for (const SystemError& known : systemErrors)
        if (known.number == number) return std::generic_category().message(known.posix);
    return {};
}

void* loadedModule(const char* path) {
    void* module = dlopen(path, RTLD_LAZY | RTLD_NOLOAD);
    // RTLD_NOLOAD still adds a reference, which is given back at once; the handle returned keeps
    // nothing loaded.
    if (module) dlclose(module);
    return module;
}

void requireMemory(size_t size) {
    void* const block = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    if (block == MAP_FAILED) throw std::bad_alloc();
    munmap(block, size);
}

void preferHugePages(void* block, size_t size) {
    constexpr size_t hugePage = 2 << 20;
    // align moves the block up to a boundary and shrinks the size to match. Of 5 MiB that start 1
    // MiB before a boundary, 4 MiB are advised; a block without a whole huge page is left alone.
    if (std::align(hugePage, hugePage, block, size)) madvise(block, size / hugePage * hugePage, MADV_HUGEPAGE);
}

void QUDebugLog(const char* format, ...) {
    // The environment is read once, at the first call.
    static const bool enabled = std::getenv("NIMBREL_DEBUG") != nullptr;
    if (!enabled) return;
    char line[544];
    va_list arguments;
    va_start(arguments, format);
    vsnprintf(line, sizeof line, format, arguments);
    va_end(arguments);
    // Longer text is cut to 543 characters, and a newline is added only where none ends the line.
    fprintf(stderr, std::string_view(line).ends_with('\n') ? "%s" : "%s\n", line);
}

}  // namespace nimbrel
