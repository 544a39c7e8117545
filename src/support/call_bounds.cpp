#include "support/call_bounds.h"

#include <nimbrel/preferences.h>

#include <exception>
#include <utility>

#include "platform/system.h"
#include "support/error.h"
#include "support/files/read_watch.h"
#include "support/limits.h"

namespace nimbrel {

constinit thread_local CallLimits callLimits;

constinit thread_local CallBounds callBounds{.fileLength = CallBounds::outsideCalls, .deadline = INT64_MAX};

namespace {

/// Beyond these a larger picture gets no more.
constexpr int64_t mostPixels = 120'000'000;

/// The deadline of a call that was refused memory.
constexpr int64_t longAgo = INT64_MIN / 2;

bool hasBounds() { return callBounds.fileLength >= 0 && callBounds.fileLength != CallBounds::outsideCalls; }

int64_t scaledBound(int64_t any, int64_t perFileByte, int64_t perPixel) {
    const int64_t bound =
        any + callBounds.fileLength * perFileByte + std::min(callBounds.pixels, mostPixels) * perPixel;
    return int64_t(std::min<uint64_t>(limit::scaled(uint64_t(bound)), INT64_MAX));
}

int64_t endOfTime() {
    if (!hasBounds()) return callBounds.deadline;
    const int64_t time =
        scaledBound(callLimits.nanoseconds, callLimits.nanosecondsPerFileByte, callLimits.nanosecondsPerPixel);
    const int64_t end = time > INT64_MAX - callBounds.start ? INT64_MAX : callBounds.start + time;
    return std::min(end, callBounds.deadline);
}

bool hasMemoryFor(int64_t bytes) {
    // Asked for every block, and scaling never lowers a bound.
    const int64_t held = callBounds.bytes + bytes;
    if (held <= callLimits.bytes || !hasBounds()) [[likely]]
        return true;
    return held <= scaledBound(callLimits.bytes, callLimits.bytesPerFileByte, callLimits.bytesPerPixel);
}

void readThreadTime() {
    callBounds.timeThen = threadTime();
    if (callBounds.start == 0) callBounds.start = callBounds.timeThen;
}

/// A call that has taken too much memory ends like one whose time is over.
QUErrorCode boundThatIsMet() {
    return callBounds.deadline < 0 || !hasMemoryFor(0) ? error::OutOfMemory : error::TooComplex;
}

/// The thread's own clock costs a microsecond, so it is read only when the coarse one has moved.
void lookAtClock() noexcept {
    const int64_t tick = coarseTime();
    if (tick == callBounds.tick) [[likely]]
        return;
    if (std::exchange(callBounds.tick, tick) == 0) return;  // Most calls end before the second look.
    readThreadTime();
    callBounds.isOver = callBounds.timeThen > endOfTime() || !hasMemoryFor(0);
}

}  // namespace

uint64_t limit::scaled(uint64_t bound) noexcept {
    const auto factor = uint64_t(QDGetPreference(QDPrefBoundFactor));
    uint64_t scaled;
    return factor == 0 || __builtin_mul_overflow(bound, factor, &scaled) ? UINT64_MAX : scaled;
}

bool hasTimeLeft() noexcept {
    lookAtClock();
    if (!callBounds.isOver) [[likely]]
        return true;
    rememberLoss(boundThatIsMet());
    return false;
}

void checkTime() {
    if (!hasTimeLeft()) [[unlikely]]
        fail(boundThatIsMet());
}

void addTime(int64_t nanoseconds) noexcept {
    if (callBounds.start == 0) readThreadTime();
    callBounds.start += nanoseconds;
    if (callBounds.deadline != INT64_MAX) callBounds.deadline += nanoseconds;
}

CallBounds suspendBounds() noexcept {
    lookAtClock();
    return std::exchange(callBounds, {.fileLength = CallBounds::outsideCalls, .deadline = INT64_MAX});
}

void resumeBounds(const CallBounds& suspended) noexcept {
    callBounds = suspended;
    const int64_t tick = coarseTime();
    if (tick == callBounds.tick) return;
    callBounds.tick = tick;
    if (callBounds.start == 0) return;
    const int64_t then = callBounds.timeThen;
    readThreadTime();
    addTime(callBounds.timeThen - then);
}

bool hasTimeFor(int64_t nanoseconds) noexcept {
    if (!hasTimeLeft()) return false;
    readThreadTime();
    if (endOfTime() - callBounds.timeThen >= nanoseconds) return true;
    rememberLoss(error::TooComplex);
    return false;
}

void requireTime(int64_t nanoseconds) { require(hasTimeFor(nanoseconds), error::TooComplex); }

Uninterrupted::Uninterrupted() noexcept
    : fileLength_(std::exchange(callBounds.fileLength, CallBounds::outsideCalls)),
      deadline_(std::exchange(callBounds.deadline, INT64_MAX)) {}

Uninterrupted::~Uninterrupted() {
    callBounds.fileLength = fileLength_;
    callBounds.deadline = deadline_;
}

void takeMemory(int64_t bytes) {
    if (!hasMemoryFor(bytes)) [[unlikely]] {
        // Whoever goes on without the memory leaves something out.
        callBounds.deadline = longAgo;
        callBounds.isOver = true;
        rememberLoss(error::OutOfMemory);
        fail(error::OutOfMemory);
    }
    callBounds.bytes += bytes;
}

void countMemory(int64_t bytes) noexcept { callBounds.bytes += bytes; }

// It may have been taken before the call, or by another thread.
void returnMemory(int64_t bytes) noexcept { callBounds.bytes -= bytes; }

void rememberLoss(QUErrorCode code) noexcept {
    // Without a watch, what is beyond some limit may count as damage, but neither time nor the memory of the moment
    // must decide what a call leaves out.
    const bool isDamage =
        callBounds.lossWatches == 0 && isBound(code) && !callBounds.isOver && !callBounds.wasRefusedMemory;
    if (!isPassing(code) || isDamage) return;
    if (!isReadFailure(code) || callBounds.lost == 0) callBounds.lost = code;
}

QUErrorCode lossOfCall() noexcept { return isReadFailure(callBounds.lost) ? 0 : callBounds.lost; }

LossWatch::LossWatch() noexcept : lostBefore_(std::exchange(callBounds.lost, 0)) { ++callBounds.lossWatches; }

LossWatch::~LossWatch() {
    // A bound that was met before a failure may be the reason for it.
    const bool mayExplainFailure = isBound(callBounds.lost) && std::uncaught_exceptions() > 0;
    if (!mayExplainFailure) callBounds.lost = lostBefore_;
    --callBounds.lossWatches;
}

void LossWatch::check() const { raiseIf(callBounds.lost); }

bool hasLost() noexcept { return callBounds.lost != 0; }

OptionalWork::OptionalWork() noexcept : deadlineBefore_(callBounds.deadline) {
    readThreadTime();
    const int64_t end = endOfTime();
    if (end != INT64_MAX) callBounds.deadline = callBounds.timeThen + (end - callBounds.timeThen) / 2;
}

OptionalWork::~OptionalWork() {
    callBounds.deadline = deadlineBefore_;
    callBounds.isOver = callBounds.timeThen > endOfTime();
}

}  // namespace nimbrel
