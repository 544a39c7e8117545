// What the filters share. Decoders and encoders alike are read streams stacked on a source, which they
// own or borrow (see `borrow`). A stage takes from its source only the bytes that it uses.
#pragma once

#include "support/bytes.h"
#include "support/call_bounds.h"
#include "support/files/stream.h"

#include <algorithm>
#include <functional>

namespace nimbrel {

/// Receives the output of an encoder that is pushed rather than read.
using ByteSink = std::function<void(ByteView)>;

inline ByteSink appendingTo(Bytes& bytes) {
    return [&bytes](ByteView more) { bytes.insert(bytes.end(), more.begin(), more.end()); };
}

/// A filter that computes its output a portion at a time.
class FilterStage : public Stream {
protected:
    /// About how much a stage should compute at once.
    static constexpr size_t portionSize = 16 * 1024;

    /// With `exactRead` the source goes on after the encoded data, whose end marker may be missing.
    explicit FilterStage(StreamPtr source, bool exactRead = false)
        : source_(std::move(source)), readAhead_(exactRead ? 1 : portionSize) {}

    /// Appends the next portion to `out`, and returns false when it was the last.
    virtual bool advance(Bytes& out) = 0;

    /// Takes up to a portion of the source: empty only at its end.
    ByteView takeInput() {
        const auto block = source_->peek();
        const size_t count = std::min(block.size(), portionSize);
        source_->consume(count);
        return block.first(count);
    }

    Stream& source() { return *source_; }

    /// How much a decoder may compute before it is asked for more.
    size_t readAhead() const { return readAhead_; }

private:
    ByteView nextBlock() final {
        portion_.clear();
        while (portion_.empty() && !ended_) {
            ended_ = true;  // and it stays so when the stage throws
            ended_ = !advance(portion_);
        }
        checkTime();
        return portion_;
    }

    StreamPtr source_;
    size_t readAhead_;
    Bytes portion_;
    bool ended_ = false;
};

/// Cuts a stream into rows, copying only those that straddle two of its blocks.
class RowReader {
public:
    explicit RowReader(size_t rowSize) : rowSize_(rowSize) {}

    /// Takes the next row, which is short only at the end of the data. Valid until `source` is read again.
    ByteView next(Stream& source) {
        if (const auto block = source.peek(); block.size() >= rowSize_) {
            source.consume(rowSize_);
            return block.first(rowSize_);
        }
        // Not by readAll, whose bytes count as kept.
        for (gathered_.clear(); gathered_.size() < rowSize_ && !source.peek().empty();) {
            const size_t count = std::min(source.peek().size(), rowSize_ - gathered_.size());
            gathered_.insert(gathered_.end(), source.peek().data(), source.peek().data() + count);
            source.consume(count);
        }
        return gathered_;
    }

private:
    size_t rowSize_;
    Bytes gathered_;
};

}  // namespace nimbrel
