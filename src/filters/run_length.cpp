/*
 * Decodes and encodes run-length data as stages that compute their output in portions when read.
 * The decoder handles whole records and stops only between two of them, so it carries nothing over
 * from one call to the next. The encoder does carry state: the literal or run in progress lives on
 * across input portions until a differing byte, a full record or the end of the source flushes it.
 */
#include "filters/run_length.h"

#include "filters/stage.h"

namespace nimbrel {
namespace {

constexpr int endMarker = 128;
constexpr size_t longestRecord = 128;

/// A run's count and its length byte add up to this.
constexpr size_t runBias = 257;

class RunLengthDecoder final : public FilterStage {
public:
    RunLengthDecoder(StreamPtr source, bool exactRead) : FilterStage(std::move(source), exactRead) {}

private:
    bool advance(Bytes& out) override {
        for (int length = source().peekByte(); length != End; length = source().peekByte()) {
            // The end marker is taken even when the portion is full, so that the source is left
            // right behind it.
            if (length != endMarker && out.size() >= readAhead()) return true;
            source().consume(1);
            if (length == endMarker) break;
            if (length < endMarker) {
                copyLiteral(out, static_cast<size_t>(length) + 1);
            } else if (const int byte = source().get(); byte != End) {
                // Length 255 gives 2 copies and 129 gives 128. A run cut off before its byte adds
                // nothing.
                out.insert(out.end(), runBias - static_cast<size_t>(length), static_cast<uint8_t>(byte));
            }
        }
        return false;
    }

    void copyLiteral(Bytes& out, size_t count) {
        const size_t start = out.size();
        out.resize(start + count);
        // Drops the part that a source ending early could not fill.
        out.resize(start + source().read(&out[start], count));
    }
};

class RunLengthEncoder final : public FilterStage {
public:
    explicit RunLengthEncoder(StreamPtr source) : FilterStage(std::move(source)) {}

private:
    bool advance(Bytes& out) override {
        const auto input = takeInput();
        for (const uint8_t byte : input) add(out, byte);
        // The portion may have produced no output yet; nextBlock then simply calls again.
        if (!input.empty()) return true;
        flushRun(out);
        flushLiteral(out);
        out.push_back(endMarker);
        return false;
    }

    void add(Bytes& out, uint8_t byte) {
        // The count is tested first because runByte_ keeps its old value after a flush.
        if (runCount_ != 0 && byte == runByte_) {
            if (++runCount_ == longestRecord) flushRun(out);
        } else if (!literal_.empty() && byte == literal_.back()) {
            // The last literal byte becomes the first of the run: a b b b c is written as 0 a, 254
            // b, 0 c, 128.
            literal_.pop_back();
            flushLiteral(out);
            runByte_ = byte;
            runCount_ = 2;
        } else {
            flushRun(out);
            literal_.push_back(byte);
            if (literal_.size() == longestRecord) flushLiteral(out);
        }
    }

    void flushRun(Bytes& out) {
        if (runCount_ == 0) return;
        out.push_back(static_cast<uint8_t>(runBias - runCount_));
        out.push_back(runByte_);
        runCount_ = 0;
    }

    void flushLiteral(Bytes& out) {
        if (literal_.empty()) return;
        out.push_back(static_cast<uint8_t>(literal_.size() - 1));
        out.insert(out.end(), literal_.begin(), literal_.end());
        literal_.clear();
    }

    // At most one of the two is in progress.
    Bytes literal_;
    size_t runCount_ = 0;
    uint8_t runByte_ = 0;
};

}  // namespace

StreamPtr QUFilterOpenRunLengthDecode(StreamPtr source, bool exactRead) {
    return std::make_unique<RunLengthDecoder>(std::move(source), exactRead);
}

StreamPtr QUFilterOpenRunLengthEncode(StreamPtr source) {
    return std::make_unique<RunLengthEncoder>(std::move(source));
}

}  // namespace nimbrel
