// A mutex for records whose every call locks, and whose calls are mostly made by a thread that holds the lock already.
#pragma once

#include <atomic>
#include <mutex>
#include <thread>

namespace nimbrel {

/// A std::recursive_mutex that costs its holder next to nothing to lock again. It may also be locked as what it is
/// derived from.
class ReentrantMutex : public std::recursive_mutex {
public:
    void lock() {
        if (!isMine()) {
            std::recursive_mutex::lock();
            holder_.store(std::this_thread::get_id(), std::memory_order_relaxed);
        }
        ++depth_;
    }

    bool try_lock() {
        if (!isMine()) {
            if (!std::recursive_mutex::try_lock()) return false;
            holder_.store(std::this_thread::get_id(), std::memory_order_relaxed);
        }
        ++depth_;
        return true;
    }

    void unlock() {
        if (--depth_ > 0) return;
        holder_.store({}, std::memory_order_relaxed);
        std::recursive_mutex::unlock();
    }

    /// For its holder: whether unlocking would let others in.
    bool isHeldOnce() const { return depth_ == 1; }

private:
    /// Only the asking thread itself can change the answer.
    bool isMine() const { return holder_.load(std::memory_order_relaxed) == std::this_thread::get_id(); }

    std::atomic<std::thread::id> holder_{};
    /// How often the holder has locked it.
    int depth_ = 0;
};

}  // namespace nimbrel
