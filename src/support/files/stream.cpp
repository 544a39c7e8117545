/*
 * Serves reads from a window over the current block, between `begin_` and `end_`, with `cursor_`
 * at the next byte. `endPosition_` is the stream position of the window's end, from which
 * `position` is derived, so code that changes the window must keep it in step. When the window
 * runs dry, `refill` takes the block that `unget` set aside, or else asks the derived class
 * through `nextBlock`. Large reads may bypass the window through `readBeyondBlock`.
 */
#include "support/files/stream.h"

#include <algorithm>
#include <utility>

size_t QUStmRec::read(std::span<uint8_t> out) {
    size_t stored = takeBuffered(out);
    // A block set aside by `unget` must be used up before `readBeyondBlock`, whose overrides may
    // fetch newer bytes directly and would skip it.
    if (stored < out.size() && !suspended_.empty() && refill()) stored += takeBuffered(out.subspan(stored));
    if (stored < out.size()) stored += readBeyondBlock(out.subspan(stored));
    return stored;
}

nimbrel::Bytes QUStmRec::readAll(size_t limit) {
    Bytes bytes;
    while (bytes.size() < limit) {
        const auto block = peek();
        if (block.empty()) break;
        const size_t count = std::min(block.size(), limit - bytes.size());
        bytes.insert(bytes.end(), block.data(), block.data() + count);
        consume(count);
    }
    return bytes;
}

uint64_t QUStmRec::skip(uint64_t count) {
    uint64_t skipped = 0;
    while (skipped < count) {
        const size_t step = std::min<uint64_t>(peek().size(), count - skipped);
        if (step == 0) break;
        consume(step);
        skipped += step;
    }
    return skipped;
}

void QUStmRec::unget(uint8_t byte) {
    // If the byte is the one just taken, stepping back is enough and the block stays whole.
    if (cursor_ != begin_ && cursor_[-1] == byte) {
        --cursor_;
        return;
    }
    // When the window is already the pushed-back byte, `suspended_` holds the real block and must
    // not be overwritten.
    if (begin_ != &pushedBack_) {
        suspended_ = {cursor_, end_};
        // With 4 bytes left and `endPosition_` 100, the position is 96. The end drops to 96, the
        // one-byte window makes the position 95, and `refill` later adds the 4 back.
        endPosition_ -= suspended_.size();
    }
    pushedBack_ = byte;
    begin_ = cursor_ = &pushedBack_;
    end_ = begin_ + 1;
}

size_t QUStmRec::write(ByteView) { return 0; }

size_t QUStmRec::readBeyondBlock(std::span<uint8_t> out) {
    size_t stored = 0;
    while (stored < out.size() && refill()) stored += takeBuffered(out.subspan(stored));
    return stored;
}

size_t QUStmRec::takeBuffered(std::span<uint8_t> out) {
    const size_t count = std::min(out.size(), static_cast<size_t>(end_ - cursor_));
    std::copy_n(cursor_, count, out.data());
    cursor_ += count;
    return count;
}

bool QUStmRec::moveWithinBlock(uint64_t position) {
    const auto blockSize = static_cast<uint64_t>(end_ - begin_);
    // A block of 10 bytes that ends at 100 holds positions 90 to 100, its end included. Testing
    // `position > endPosition_` first keeps the unsigned subtraction from wrapping.
    if (begin_ == &pushedBack_ || position > endPosition_ || endPosition_ - position > blockSize) return false;
    cursor_ = end_ - (endPosition_ - position);
    return true;
}

void QUStmRec::restartAt(uint64_t position) {
    begin_ = cursor_ = end_ = nullptr;
    suspended_ = {};
    endPosition_ = position;
}

bool QUStmRec::refill() {
    // Taken out first because `restartAt` clears `suspended_`.
    auto block = std::exchange(suspended_, {});
    // The old block may be overwritten even when no new one arrives.
    restartAt(endPosition_);
    if (block.empty()) block = nextBlock();
    begin_ = cursor_ = block.data();
    end_ = begin_ + block.size();
    endPosition_ += block.size();
    return !block.empty();
}

namespace nimbrel {
namespace {

class SharedBytesStream final : public MemoryStream {
public:
    // The base is initialized before `bytes_`, so the view is made while the parameter still holds
    // the pointer.
    explicit SharedBytesStream(std::shared_ptr<const Bytes> bytes) : MemoryStream(*bytes), bytes_(std::move(bytes)) {}

private:
    std::shared_ptr<const Bytes> bytes_;
};

class LimitedStream final : public Stream {
public:
    LimitedStream(StreamPtr source, uint64_t limit, QUErrorCode failure)
        : source_(std::move(source)), left_(limit), failure_(failure) {}

private:
    ByteView nextBlock() override {
        if (left_ == 0) {
            // Looks at the source only once the limit is used up, so data of exactly `limit` bytes
            // do not fail.
            if (failure_ && !source_->peek().empty()) fail(failure_);
            return {};
        }
        auto block = source_->peek();
        block = block.first(std::min<uint64_t>(block.size(), left_));
        // Consuming moves only the source's cursor, so the view stays valid until the source is
        // read again, which happens in the next call at the earliest.
        source_->consume(block.size());
        left_ -= block.size();
        return block;
    }

    StreamPtr source_;
    uint64_t left_;
    QUErrorCode failure_;
};

// Most streams are small, so a producer's buffer starts small and doubles with each block.
constexpr size_t firstBufferSize = 4 * 1024;
constexpr size_t largestBufferSize = 64 * 1024;

// Producers are slow on small outputs, so only reads of this size bypass the buffer.
constexpr size_t smallestDirectRead = 32 * 1024;

}  // namespace

// All the memory is one block, handed out once; the next call finds an empty view, which ends the
// stream.
ByteView MemoryStream::nextBlock() { return std::exchange(unread_, {}); }

StreamPtr openBytes(Bytes bytes) { return openBytes(std::make_shared<const Bytes>(std::move(bytes))); }

StreamPtr openBytes(std::shared_ptr<const Bytes> bytes) {
    return std::make_unique<SharedBytesStream>(std::move(bytes));
}

StreamPtr openLimited(StreamPtr source, uint64_t limit, QUErrorCode failure) {
    return std::make_unique<LimitedStream>(std::move(source), limit, failure);
}

ByteView ProducerStream::nextBlock() {
    // The buffer grows once the bytes delivered reach its size: 4 KiB at position 0, 8 KiB at 4
    // KiB, 16 KiB at 12 KiB. Replacing it is possible because `refill` has already let go of the
    // old block.
    if (bufferSize_ < largestBufferSize && position() >= bufferSize_) {
        const size_t size = std::max(firstBufferSize, 2 * bufferSize_);
        buffer_ = std::make_unique_for_overwrite<uint8_t[]>(size);
        bufferSize_ = size;
    }
    const size_t count = produce({buffer_.get(), bufferSize_});
    checkTime();
    return {buffer_.get(), count};
}

size_t ProducerStream::readBeyondBlock(std::span<uint8_t> out) {
    size_t stored = 0;
    while (out.size() - stored >= smallestDirectRead) {
        const size_t count = produce(out.subspan(stored));
        if (count == 0) return stored;
        checkTime();
        stored += count;
        // These bytes never pass through the window, so the position is advanced by hand.
        restartAt(position() + count);
    }
    // The rest goes through the buffer: if 40 KiB are wanted and the producer first gives 10, the
    // remaining 30 are too few for another direct read.
    return stored + Stream::readBeyondBlock(out.subspan(stored));
}

}  // namespace nimbrel
