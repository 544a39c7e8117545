#pragma once

#include <atomic>
#include <mutex>
#include <optional>

#include "support/complete.h"

namespace nimbrel {

/// Something that is made when it is first asked for, and then kept: a table of the process, or an index of an object
/// that threads share. A maker that finds nothing returns that, and it is kept too. One that fails, or that goes on
/// without a file or memory that it could not get (see `complete`), leaves nothing behind: its caller learns of the
/// failure, and the next one tries again.
///
/// A maker runs under a lock. So it must not call a host, and `get` is called in `waitingUnlocked` where the maker may
/// wait for a file.
template <class T>
class MadeOnce {
public:
    template <class Make>
    T& get(Make make) {
        if (T* made = find()) return *made;
        const std::lock_guard lock(lock_);
        if (!value_) value_.emplace(complete(make));
        isMade_.store(true, std::memory_order_release);
        return *value_;
    }

    /// Null if nothing has been made yet.
    T* find() { return isMade_.load(std::memory_order_acquire) ? &*value_ : nullptr; }

    /// Nobody may use the value any more.
    void forget() {
        const std::lock_guard lock(lock_);
        isMade_ = false;
        value_.reset();
    }

private:
    std::mutex lock_;
    std::atomic<bool> isMade_ = false;
    std::optional<T> value_;
};

}  // namespace nimbrel
