// The buffered byte stream that every reader of PDF data goes through.
#pragma once

#include <nimbrel/streams.h>

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "support/bytes.h"

/// A source of bytes that arrive in blocks. Readers take them one by one (`get`), by copy (`read`) or
/// in place (`peek` and `consume`); all three may be mixed, and none takes more than it is asked for.
struct QUStmRec {
public:
    using Bytes = nimbrel::Bytes;
    using ByteView = nimbrel::ByteView;

    /// What `get` and `peekByte` return at the end of the data.
    static constexpr int End = -1;

    QUStmRec() = default;
    QUStmRec(const QUStmRec&) = delete;
    QUStmRec& operator=(const QUStmRec&) = delete;
    virtual ~QUStmRec() = default;

    /// Takes the next byte.
    int get() { return cursor_ != end_ || refill() ? *cursor_++ : End; }

    /// Returns the next byte without taking it.
    int peekByte() { return cursor_ != end_ || refill() ? *cursor_ : End; }

    /// Returns the bytes at hand without taking them: empty only at the end of the data. The view is
    /// valid until the stream is read beyond it.
    ByteView peek() {
        if (cursor_ == end_) refill();
        return {cursor_, end_};
    }

    /// Takes `count` bytes of the view that `peek` returned.
    void consume(size_t count) { cursor_ += count; }

    /// Fills `out` and returns the number of bytes stored: fewer only at the end of the data.
    size_t read(std::span<uint8_t> out);
    size_t read(void* out, size_t count) { return read({static_cast<uint8_t*>(out), count}); }

    /// Reads to the end of the data, but no more than `limit` bytes.
    Bytes readAll(size_t limit = SIZE_MAX);

    /// Drops up to `count` bytes and returns how many there were.
    uint64_t skip(uint64_t count);

    /// Makes `byte` the next byte. The bytes taken from the current block can be put back, and one more.
    void unget(uint8_t byte);

    /// The number of bytes delivered so far.
    uint64_t position() const { return endPosition_ - static_cast<uint64_t>(end_ - cursor_); }

    /// Returns the number of bytes written; 0 unless this is a write stream.
    virtual size_t write(ByteView bytes);

protected:
    /// Returns the next block, which must stay valid until the next call; empty at the end of the data.
    virtual ByteView nextBlock() = 0;

    /// Serves the part of a `read` that the current block could not.
    virtual size_t readBeyondBlock(std::span<uint8_t> out);

    /// Copies from the current block.
    size_t takeBuffered(std::span<uint8_t> out);

    /// Moves to `position` if the current block holds it.
    bool moveWithinBlock(uint64_t position);

    /// Forgets the current block; the next one starts at `position`.
    void restartAt(uint64_t position);

private:
    bool refill();

    const uint8_t* begin_ = nullptr;
    const uint8_t* cursor_ = nullptr;
    const uint8_t* end_ = nullptr;
    uint64_t endPosition_ = 0;

    // Blocks are read-only, so a foreign byte that is put back forms a block of its own.
    uint8_t pushedBack_ = 0;
    ByteView suspended_;
};

namespace nimbrel {

using Stream = ::QUStmRec;

/// Closes a stream unless it is only borrowed.
struct StreamCloser {
    bool owns = true;

    StreamCloser() = default;
    explicit StreamCloser(bool ownsStream) : owns(ownsStream) {}
    template <class Derived>
    StreamCloser(std::default_delete<Derived>) {}

    void operator()(Stream* stream) const {
        if (owns) std::default_delete<Stream>()(stream);
    }
};

/// Owns a stream (`StreamPtr(QUMemStmRdOpen(...))`, `std::make_unique`), or borrows one (`borrow`).
using StreamPtr = std::unique_ptr<Stream, StreamCloser>;

/// A handle that leaves `stream` open: the way to stack a filter on a stream that lives on.
inline StreamPtr borrow(Stream& stream) { return StreamPtr(&stream, StreamCloser(/*ownsStream=*/false)); }

/// A stream over bytes that outlive it. Nothing is copied, so it is cheap on the stack.
class MemoryStream : public Stream {
public:
    explicit MemoryStream(ByteView bytes) : unread_(bytes) {}
    MemoryStream(const void* data, size_t size) : unread_(static_cast<const uint8_t*>(data), size) {}

private:
    ByteView nextBlock() override;

    ByteView unread_;
};

/// Opens a stream that owns, or shares, its bytes.
StreamPtr openBytes(Bytes bytes);
StreamPtr openBytes(std::shared_ptr<const Bytes> bytes);

/// Opens a stream over the next `limit` bytes of `source`. It ends there, or fails with `failure` if there are more.
StreamPtr openLimited(StreamPtr source, uint64_t limit, QUErrorCode failure = 0);

/// base of streams that can write their bytes anywhere: large reads go straight to the reader's memory.
class ProducerStream : public Stream {
protected:
    /// Stores the next bytes in `out` and returns how many, which may be fewer than fit; 0 only at the end.
    virtual size_t produce(std::span<uint8_t> out) = 0;

private:
    ByteView nextBlock() final;
    size_t readBeyondBlock(std::span<uint8_t> out) final;

    std::unique_ptr<uint8_t[]> buffer_;
    size_t bufferSize_ = 0;
};

/// Sets the procedure that QUStmRead runs before it reads (the idle tick); null for none.
void setStreamIdleProcedure(void (*procedure)());

}  // namespace nimbrel
