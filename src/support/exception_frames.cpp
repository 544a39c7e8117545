#include <atomic>
#include <csetjmp>
#include <cstdio>
#include <mutex>
#include <new>
#include <stdexcept>
#include <unordered_set>
#include <vector>

#include "platform/system.h"
#include "support/error.h"

namespace nimbrel {

constinit thread_local bool newestFrameIsOurs = false;

namespace {

// LibraryFrames live on the machine stack; only the hosts' frames need a list.
struct HostFrame {
    QUExceptionFrame frame;
    bool coversOurs;
};

thread_local std::vector<HostFrame> hostFrames;
constinit thread_local QUErrorCode lastError = 0;

std::atomic<uint32_t> startingThread;
std::mutex announcedLock;
std::unordered_set<uint32_t> announcedThreads;

}  // namespace

Error::Error(QUErrorCode code) : code_(code) { snprintf(description_, sizeof description_, "error 0x%08X", code); }

void fail(QUErrorCode code) { throw Error(code); }

QUErrorCode currentErrorCode() noexcept {
    try {
        throw;
    } catch (const Error& failure) {
        return failure.code();
    } catch (const std::bad_alloc&) {
        return error::OutOfMemory;
    } catch (const std::length_error&) {
        return error::OutOfMemory;
    } catch (...) {
        return error::Internal;
    }
}

LibraryFrame::LibraryFrame() noexcept
    : hostFrames_(hostFrames.size()), wasOurs_(std::exchange(newestFrameIsOurs, true)) {}

LibraryFrame::~LibraryFrame() {
    // A callback that forgot to pop a frame must not leave a dead context behind.
    while (hostFrames.size() > hostFrames_) hostFrames.pop_back();
    newestFrameIsOurs = wasOurs_;
}

void QUExceptionInit() {
    startingThread = QUGetCurrentThreadId();
    lastError = 0;
}

void QUExceptionFin() {
    const std::lock_guard lock(announcedLock);
    announcedThreads.clear();
    lastError = 0;
}

uint32_t QUGetMainThreadId() { return startingThread; }

}  // namespace nimbrel

using namespace nimbrel;

void QCPushExceptionFrame(void* context, QUExceptionHandler handler) {
    guarded([] {
        if (hostFrames.size() == hostFrames.capacity()) hostFrames.reserve(2 * hostFrames.size() + 32);
    });
    if (hostFrames.size() == hostFrames.capacity()) return;
    hostFrames.push_back({{context, handler}, std::exchange(newestFrameIsOurs, false)});
}

void QCPopExceptionFrame() {
    if (newestFrameIsOurs || hostFrames.empty()) return;
    newestFrameIsOurs = hostFrames.back().coversOurs;
    hostFrames.pop_back();
}

QUErrorCode QCGetExceptionErrorCode() { return lastError; }

void QURaise(QUErrorCode code) {
    lastError = code;
    if (newestFrameIsOurs) fail(code);
    if (hostFrames.empty()) return;
    QUExceptionFrame newest = hostFrames.back().frame;
    if (newest.handler) newest.handler(newest.context, &newest);
}

void RestorePlugInFrame(void* context, QUExceptionFrame*) { std::longjmp(*static_cast<std::jmp_buf*>(context), 1); }

QUBool QUExceptionMgrCreate(uint32_t threadId) {
    return guarded([&] {
        const std::lock_guard lock(announcedLock);
        return threadId == startingThread || announcedThreads.insert(threadId).second;
    });
}

QUBool QUExceptionMgrRelease(uint32_t threadId) {
    const std::lock_guard lock(announcedLock);
    return threadId == startingThread || announcedThreads.erase(threadId) != 0;
}

void QUExceptionAddBreak(uint64_t) {}
