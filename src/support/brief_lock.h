// Locking for sections that are shorter than putting a thread to sleep and waking it.
#pragma once

#include <mutex>

#if defined(__x86_64__) || defined(__i386__)
#include <immintrin.h>
#endif

namespace nimbrel {

/// Locks `mutex`, and tries for some microseconds before it sleeps. A thread that sleeps at every contended lock spends
/// more time on waking up than the others spend inside.
template <class Mutex>
void lockBriefly(Mutex& mutex) {
    constexpr int longestPause = 64;
    for (int pause = 1; pause <= longestPause; pause *= 2) {
        if (mutex.try_lock()) return;
#if defined(__x86_64__) || defined(__i386__)
        for (int i = 0; i < pause; ++i) _mm_pause();
#endif
    }
    mutex.lock();
}

/// A std::lock_guard that locks so.
template <class Mutex>
class BriefLock {
public:
    explicit BriefLock(Mutex& mutex) : mutex_(mutex) { lockBriefly(mutex); }
    ~BriefLock() { mutex_.unlock(); }
    BriefLock(const BriefLock&) = delete;
    BriefLock& operator=(const BriefLock&) = delete;

private:
    Mutex& mutex_;
};

}  // namespace nimbrel
