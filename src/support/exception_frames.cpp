// Each thread's stack of exception frames, and raising through it.
#include <array>
#include <atomic>
#include <cerrno>
#include <csetjmp>
#include <cstdio>
#include <mutex>
#include <new>
#include <stdexcept>
#include <system_error>
#include <unordered_set>

#include "platform/system.h"
#include "support/error.h"
#include "support/ownership.h"

namespace nimbrel {

constinit thread_local NewestFrame newestFrame = NewestFrame::Hosts;

namespace {

/// The frames that hosts have pushed on one thread; LibraryFrames live on the machine stack. It has no destructor,
/// because thread-local objects are destroyed before exit handlers run, and those may still push frames.
class HostFrames {
public:
    struct Entry {
        QUExceptionFrame frame;
        NewestFrame covered;
        Entry* older;
    };

    size_t size() const { return size_; }
    /// Null when there is none.
    const Entry* newest() const { return newest_; }

    /// False when memory is short.
    bool push(QUExceptionFrame frame, NewestFrame covered) {
        Entry* const entry = size_ < oldest_.size() ? &oldest_[size_] : new (std::nothrow) Entry;
        if (!entry) return false;
        *entry = {frame, covered, newest_};
        newest_ = entry;
        ++size_;
        return true;
    }

    void pop() {
        Entry* const popped = std::exchange(newest_, newest_->older);
        if (--size_ >= oldest_.size()) delete popped;
    }

private:
    /// A host that could not push a frame would never hear that memory has run out.
    std::array<Entry, 8> oldest_{};
    Entry* newest_ = nullptr;
    size_t size_ = 0;
};

constinit thread_local HostFrames hostFrames;
constinit thread_local QUErrorCode lastError = 0;

/// What a host's call that is just failing has met. What it fails with may only follow from that.
constinit thread_local QUErrorCode lossMet = 0;

std::atomic<uint32_t> startingThread;

struct AnnouncedThreads {
    std::mutex lock;
    std::unordered_set<uint32_t> ids;
};

QUErrorCode codeOfException() noexcept {
    try {
        throw;
    } catch (const Error& failure) {
        return failure.code();
    } catch (const std::bad_array_new_length&) {
        return error::OutOfMemory;
    } catch (const std::bad_alloc&) {
        callBounds.wasRefusedMemory = true;
        return error::OutOfMemory;
    } catch (const std::length_error&) {
        return error::OutOfMemory;
    } catch (const std::system_error& failure) {
        switch (failure.code().value()) {
            case ENOMEM: return error::OutOfMemory;
            case ELIBACC: return error::LibraryMissing;
            default: return error::FileIO;
        }
    } catch (...) {
        return error::Internal;
    }
}

}  // namespace

Error::Error(QUErrorCode code) : code_(code) { snprintf(description_, sizeof description_, "error 0x%08X", code); }

void fail(QUErrorCode code) { throw Error(code); }

QUErrorCode currentErrorCode() noexcept {
    const QUErrorCode loss = std::exchange(lossMet, 0), code = codeOfException();
    // A host has to know that its file is written.
    return loss == 0 || code == error::AfterSave ? code : loss;
}

QUErrorCode survivedErrorCode() noexcept {
    const QUErrorCode code = currentErrorCode();
    rememberLoss(code);
    return code;
}

QUErrorCode attemptCall(void (*call)(const void* body), const void* body) noexcept {
    try {
        const LibraryFrame frame;
        call(body);
        frame.finish();
        return 0;
    } catch (...) {
        return survivedErrorCode();
    }
}

LibraryFrame::LibraryFrame() noexcept
    : hostFrames_(hostFrames.size()), before_(std::exchange(newestFrame, NewestFrame::Ours)) {
    if (before_ == NewestFrame::Ours) return;
    outerBounds_ = std::exchange(callBounds, {.fileLength = -1, .deadline = INT64_MAX});
}

LibraryFrame::~LibraryFrame() {
    // A callback that forgot to pop a frame must not leave a dead context behind.
    while (hostFrames.size() > hostFrames_) hostFrames.pop();
    newestFrame = before_;
    if (before_ == NewestFrame::Ours) return;
    if (std::uncaught_exceptions() > 0 && lossOfCall() != 0) lossMet = lossOfCall();
    callBounds = outerBounds_;
}

HostTurn::HostTurn() noexcept : before_(newestFrame), callsBounds_(suspendBounds()) {
    if (before_ == NewestFrame::Ours) newestFrame = NewestFrame::OursInHostCode;
}

HostTurn::~HostTurn() {
    newestFrame = before_;
    resumeBounds(callsBounds_);
}

void QUExceptionInit() {
    startingThread = QUGetCurrentThreadId();
    lastError = 0;
}

void QUExceptionFin() {
    auto& announced = immortal<AnnouncedThreads>();
    const std::lock_guard lock(announced.lock);
    announced.ids.clear();
    lastError = 0;
}

uint32_t QUGetMainThreadId() { return startingThread; }

}  // namespace nimbrel

using namespace nimbrel;

void QCPushExceptionFrame(void* context, QUExceptionHandler handler) {
    if (!hostFrames.push({context, handler}, newestFrame)) return QURaise(error::OutOfMemory);
    newestFrame = NewestFrame::Hosts;
}

void QCPopExceptionFrame() {
    if (newestFrame != NewestFrame::Hosts || !hostFrames.newest()) return;
    newestFrame = hostFrames.newest()->covered;
    hostFrames.pop();
}

QUErrorCode QCGetExceptionErrorCode() { return lastError; }

void QURaise(QUErrorCode code) {
    lastError = code;
    if (newestFrame != NewestFrame::Hosts) fail(code);
    if (!hostFrames.newest()) return;
    QUExceptionFrame newest = hostFrames.newest()->frame;
    if (newest.handler) newest.handler(newest.context, &newest);
}

void RestorePlugInFrame(void* context, QUExceptionFrame*) { std::longjmp(*static_cast<std::jmp_buf*>(context), 1); }

QUBool QUExceptionMgrCreate(uint32_t threadId) {
    return guarded([&] {
        auto& announced = immortal<AnnouncedThreads>();
        const std::lock_guard lock(announced.lock);
        return threadId == startingThread || announced.ids.insert(threadId).second;
    });
}

QUBool QUExceptionMgrRelease(uint32_t threadId) {
    auto& announced = immortal<AnnouncedThreads>();
    const std::lock_guard lock(announced.lock);
    return threadId == startingThread || announced.ids.erase(threadId) != 0;
}

void QUExceptionAddBreak(uint64_t) {}
