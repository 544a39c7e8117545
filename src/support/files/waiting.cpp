/*
 * Decides for each thread how its waits for slow files run and end. While runUnlessStopped works,
 * a HostQuestion is in place that isWaitStopped asks, and a yes holds until that work is over.
 * Under waitingUnlocked, a PostponedWait makes waitFor store the wait and fail; run then carries
 * it out before the body starts again.
 */
#include "support/files/waiting.h"

#include "platform/system.h"
#include "support/error.h"
#include "support/files/read_watch.h"

namespace nimbrel {
namespace {

/// The procedure that a thread's waits ask, with what it has answered.
class HostQuestion {
public:
    // Questions nest: the destructor puts the enclosing one back, so they must end in reverse
    // order on their own thread.
    explicit HostQuestion(std::function<bool()> isStopped)
        : isStopped_(std::move(isStopped)), enclosing_(std::exchange(current, this)) {}
    ~HostQuestion() { current = enclosing_; }
    HostQuestion(const HostQuestion&) = delete;
    HostQuestion& operator=(const HostQuestion&) = delete;

    bool stopped() const { return stopped_; }

    bool ask() {
        constexpr uint32_t intervalMs = 200;
        if (stopped_ || QUGetTickCount() - lastAsked_ < intervalMs) return stopped_;
        // What the host does in its procedure may wait too, and is not stopped by it.
        current = nullptr;
        // A procedure that fails counts as a yes.
        stopped_ = valueOr(true, isStopped_);
        current = this;
        // Taken after the answer, so a slow procedure still gets its full interval.
        lastAsked_ = QUGetTickCount();
        return stopped_;
    }

    static thread_local HostQuestion* current;

private:
    std::function<bool()> isStopped_;
    HostQuestion* enclosing_;
    uint32_t lastAsked_ = QUGetTickCount();
    bool stopped_ = false;
};

constinit thread_local HostQuestion* HostQuestion::current = nullptr;

thread_local PostponedWait* postponed = nullptr;

}  // namespace

bool runUnlessStopped(std::function<bool()> isStopped, const std::function<void()>& work) {
    const HostQuestion question(std::move(isStopped));
    const QUErrorCode lostBefore = callBounds.lost;
    const QUErrorCode failure = attempt(work);
    // After a yes the result is false even if the work came to its end, and what it lost meanwhile
    // is forgotten.
    if (question.stopped()) {
        callBounds.lost = lostBefore;
        return false;
    }
    raiseIf(failure);
    return true;
}

bool runUnlessStopped(HostProc<QUBool(void* data)> isStopped, void* data, const std::function<void()>& work) {
    if (isStopped) return runUnlessStopped([=] { return isStopped(data) != 0; }, work);
    work();
    return true;
}

bool isWaitStopped() { return HostQuestion::current && HostQuestion::current->ask(); }

PostponedWait::PostponedWait() : boundMetBefore_(callBounds.lost) { postponed = this; }

PostponedWait::~PostponedWait() { postponed = nullptr; }

bool PostponedWait::isWatching() { return postponed; }

void PostponedWait::run() {
    // With no postponed wait in place, a waitFor inside this one waits directly instead of being
    // noted again.
    postponed = nullptr;
    failure_ = attempt(std::exchange(wait_, nullptr));
    postponed = this;
    callBounds.lost = boundMetBefore_;
}

void waitFor(std::function<void()> wait) {
    if (!postponed) return wait();
    raiseIf(postponed->failure_);
    // Only the first wait of a run is kept.
    if (!postponed->wait_) postponed->wait_ = std::move(wait);
    fail(error::FileTimeout);
}

bool isWaitPostponed() { return postponed && postponed->isNeeded(); }

void requireArrived() { require(!isWaitPostponed() && callBounds.lost != error::FileTimeout, error::FileTimeout); }

void requireComplete() {
    requireArrived();
    // A call whose time is over may still have to finish what it has begun.
    raiseIf(callBounds.lost == error::TooComplex ? 0 : callBounds.lost);
}

}  // namespace nimbrel
