// The bounds on what one call of a host may take: processor time of the calling thread, and memory.
//
// A few bytes of a file can ask for any amount of both, by repeating and nesting things that are each within their
// limits. So every call of a host that looks at a document is timed, and fails when it takes out of all proportion to
// it. Ordinary pages never come near that, on slow machines either. And since a call that meets a bound raises, pages
// come out the same everywhere or not at all. Only work that merely makes a result smaller may end early instead.
#pragma once

#include <nimbrel/types.h>

#include <algorithm>
#include <cstddef>
#include <cstdint>

namespace nimbrel {

/// What a call may take, before the host's factor. It grows with the length of its document and with the pixels of its
/// picture.
struct CallLimits {
    int64_t nanoseconds = 14'000'000'000;
    int64_t nanosecondsPerFileByte = 4000;
    int64_t nanosecondsPerPixel = 100;
    int64_t bytes = int64_t(5) << 28;
    int64_t bytesPerFileByte = 64;
    int64_t bytesPerPixel = 8;
};

/// Those of the calling thread. Tests lower them.
extern constinit thread_local CallLimits callLimits;

/// What the running call has taken so far. The functions below keep it.
struct CallBounds {
    /// Of the longest document that it has looked at. While that is below 0 or this, nothing is bounded.
    static constexpr int64_t outsideCalls = INT64_MAX;
    int64_t fileLength;
    int64_t pixels;  ///< of the largest picture
    int64_t bytes;

    int64_t tick;      ///< of the coarse clock when it was last looked at; 0 before
    int64_t timeThen;  ///< the thread's time at that tick
    int64_t start;     ///< the thread's time at the second tick, which few calls live to see; 0 before
    int64_t deadline;  ///< for a part of the call's work
    bool isOver;
    bool wasRefusedMemory;  ///< by the system, while the call was within its bounds

    QUErrorCode lost;  ///< the newest failure that the innermost LossWatch, or else the end of the call, must tell of
    int lossWatches;
};

extern constinit thread_local CallBounds callBounds;

/// Takes note of a document that the call looks at.
inline void growBoundsWithFile(int64_t length) noexcept {
    if (length > callBounds.fileLength) [[unlikely]]
        callBounds.fileLength = length;
}

/// Takes note of a picture that the call draws.
inline void growBoundsWithPicture(int64_t pixels) noexcept { callBounds.pixels = std::max(callBounds.pixels, pixels); }

/// Call it in every loop whose length a file dictates. It fails with error::TooComplex when the call's time is over,
/// and else costs a few nanoseconds.
void checkTime();

/// The same for code that must not throw, such as what a C library calls. Whoever is told no ends its work, and the
/// call is going to fail.
bool hasTimeLeft() noexcept;

/// Whether the rest of the call's time is enough for work that cannot be interrupted; the second fails if not.
bool hasTimeFor(int64_t nanoseconds) noexcept;
void requireTime(int64_t nanoseconds);

/// For work that must not stop half-way, and that is bounded by what it works on. It looks at no clock.
class Uninterrupted {
public:
    Uninterrupted() noexcept;
    ~Uninterrupted();
    Uninterrupted(const Uninterrupted&) = delete;
    Uninterrupted& operator=(const Uninterrupted&) = delete;

private:
    int64_t fileLength_;
    int64_t deadline_;
};

/// Gives the call more time, for work whose extent is known beforehand. Where time decides what comes out, it should be
/// several times what a fast machine needs.
void addTime(int64_t nanoseconds) noexcept;

/// For a while in which nothing counts as the call's, neither time nor memory.
CallBounds suspendBounds() noexcept;
void resumeBounds(const CallBounds& suspended) noexcept;

/// Counts memory against the call, and fails with error::OutOfMemory when it has more than it may. See also
/// support/counted_memory.h.
void takeMemory(int64_t bytes);
void returnMemory(int64_t bytes) noexcept;
/// For code that must not fail. When it is too much, the call ends like one whose time is over.
void countMemory(int64_t bytes) noexcept;

/// Takes note of a failure that the calling thread goes on from, if it says nothing about what the file holds: a bound,
/// or a file that could not be read for a moment. A call that has met a bound, or was refused memory, fails at its end.
void rememberLoss(QUErrorCode code) noexcept;

/// What a call is to fail with at its end; 0 for nothing. A failed read is not enough, since a page is drawn as far as
/// its file can be read.
QUErrorCode lossOfCall() noexcept;

/// Is told of such failures in place of the call. What was made meanwhile may lack something, and must not be kept for
/// other calls.
class LossWatch {
public:
    LossWatch() noexcept;
    ~LossWatch();
    LossWatch(const LossWatch&) = delete;
    LossWatch& operator=(const LossWatch&) = delete;

    /// Fails if there was one.
    void check() const;

private:
    QUErrorCode lostBefore_;
};

/// Whether there is something that the innermost LossWatch, or else the end of the call, will tell of.
bool hasLost() noexcept;

/// Work that loses nothing by ending early, because its result would only be smaller or faster to use. It may take half
/// of the time that the call has left, and the call does not fail with it.
class OptionalWork {
public:
    OptionalWork() noexcept;
    ~OptionalWork();
    OptionalWork(const OptionalWork&) = delete;
    OptionalWork& operator=(const OptionalWork&) = delete;

private:
    int64_t deadlineBefore_;
    LossWatch toldToNobody_;
};

}  // namespace nimbrel
