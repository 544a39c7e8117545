// Waiting for slow files, such as those on a web server: a host can end it, and nobody else waits meanwhile.
#pragma once

#include <nimbrel/types.h>

#include <functional>
#include <type_traits>
#include <utility>

namespace nimbrel {

/// Runs `work`. While that waits for something, a host's procedure, which may be null, is asked a few times a second
/// whether to stop; after a yes all waits fail. Returns false when the work has failed for that reason.
bool runUnlessStopped(HostProc<QUBool(void* data)> isStopped, void* data, const std::function<void()>& work);
bool runUnlessStopped(std::function<bool()> isStopped, const std::function<void()>& work);

/// For whatever waits. It asks the host only when that is due.
bool isWaitStopped();

/// Runs `wait`, which returns when something has arrived, and fails if that cannot be had. Below `waitingUnlocked` it
/// only takes note of it, and fails.
void waitFor(std::function<void()> wait);

/// Whether the present run of `waitingUnlocked` is in vain, since it has to wait for something. Whatever looks like
/// missing or damaged now may be there in the next run, so it must not be kept.
bool isWaitPostponed();

/// Fails if the run is in vain, or if the call has gone on without something that could not be had. Call it before
/// changing anything that outlives them.
void requireArrived();

/// Fails also if the call has gone on without something for want of memory, or since a file could not be read. Call it
/// before putting anything into a document: what is out of reach for the moment looks as if it were missing.
void requireComplete();

/// The part of `waitingUnlocked` that does not depend on its body.
class PostponedWait {
public:
    PostponedWait();
    ~PostponedWait();
    PostponedWait(const PostponedWait&) = delete;
    PostponedWait& operator=(const PostponedWait&) = delete;

    static bool isWatching();
    bool isNeeded() const { return bool(wait_); }
    void run();

private:
    friend void waitFor(std::function<void()> wait);

    std::function<void()> wait_;
    /// Of the last wait. After it, whatever has not arrived fails at once.
    QUErrorCode failure_ = 0;
    QUErrorCode boundMetBefore_;
};

/// Runs `body`, which locks something and reads files under that lock. As long as those have yet to arrive, it fails,
/// the wait goes on without the lock, and it runs again from its start.
template <class Body>
auto waitingUnlocked(Body body) -> decltype(body()) {
    if (PostponedWait::isWatching()) return body();
    for (PostponedWait wait;; wait.run()) {
        try {
            if constexpr (std::is_void_v<decltype(body())>) {
                body();
                if (!wait.isNeeded()) return;
            } else {
                decltype(auto) result = body();
                if (!wait.isNeeded()) return std::forward<decltype(body())>(result);
            }
        } catch (...) {
            if (!wait.isNeeded()) throw;
        }
    }
}

}  // namespace nimbrel
