/*
 * Connects zlib to the streams in both directions. Decoding pulls: `produce` inflates from the
 * bytes that the source shows straight into the caller's buffer. Encoding pushes: the stage writes
 * its input to a `QUFlateEncoder`, whose sink collects the output that the stage then swaps out.
 * An encoder takes its zlib state from a spare kept per thread, if that fits, and leaves it there
 * when destroyed.
 */
#include "filters/flate.h"

#include <algorithm>
#include <array>
#include <cstdlib>
#include <new>

#define ZLIB_CONST
#include <zlib.h>
#include "support/per_thread.h"

namespace nimbrel {
namespace {

/// As much of `size` as one call of zlib takes.
uInt zlibCount(size_t size) { return static_cast<uInt>(std::min<size_t>(size, INT32_MAX)); }

class FlateDecoder final : public ProducerStream {
public:
    explicit FlateDecoder(StreamPtr source) : source_(std::move(source)) {
        if (inflateInit(&zlib_) != Z_OK) throw std::bad_alloc();
        // A wrong checksum would only end data that are at their end anyway.
        inflateValidate(&zlib_, 0);
    }

    ~FlateDecoder() override { inflateEnd(&zlib_); }

private:
    size_t produce(std::span<uint8_t> out) override {
        zlib_.next_out = out.data();
        zlib_.avail_out = zlibCount(out.size());
        while (!ended_ && zlib_.avail_out != 0) {
            const auto input = source_->peek();
            zlib_.next_in = input.data();
            zlib_.avail_in = zlibCount(input.size());
            const int status = inflate(&zlib_, Z_NO_FLUSH);
            if (status == Z_MEM_ERROR) throw std::bad_alloc();  // Only damage may end the data early.
            // Besides damage and the proper end, this catches Z_BUF_ERROR, which zlib returns once
            // the source is empty and nothing is left to write. What was written before still
            // counts.
            ended_ = status != Z_OK;
            // Takes only what zlib used, so bytes behind the end of the compressed data stay in
            // the source.
            source_->consume(static_cast<size_t>(zlib_.next_in - input.data()));
        }
        return static_cast<size_t>(zlib_.next_out - out.data());
    }

    StreamPtr source_;
    z_stream zlib_{};
    bool ended_ = false;
};

class FlateEncodeStage final : public FilterStage {
public:
    FlateEncodeStage(StreamPtr source, int32_t level)
        : FilterStage(std::move(source)), encoder_(appendingTo(encoded_), level) {}

private:
    bool advance(Bytes& out) override {
        const auto input = takeInput();
        if (input.empty()) {
            encoder_.close();
        } else {
            encoder_.write(input);
        }
        out.swap(encoded_);
        return !input.empty();
    }

    // Must be declared before `encoder_`, whose sink refers to it.
    Bytes encoded_;
    QUFlateEncoder encoder_;
};

}  // namespace

// Moves only by its pointer, because zlib's internal state points back to the `z_stream` and
// rejects another address.
struct QUFlateEncoder::Deflater : z_stream {
    explicit Deflater(int compressionLevel) : z_stream(), level(compressionLevel) {
        if (deflateInit(this, level) != Z_OK) throw std::bad_alloc();
    }
    ~Deflater() { deflateEnd(this); }

    const int level;
    /// Allocating zlib's tables takes longer than compressing a small stream, and a save compresses thousands.
    static std::unique_ptr<Deflater>& spare() { return perThread<std::unique_ptr<Deflater>>(); }
};

QUFlateEncoder::QUFlateEncoder(ByteSink sink, int32_t level) : sink_(std::move(sink)) {
    // 16 becomes 6 and -1 becomes 1, so zlib's own default of -1 cannot be chosen.
    level = std::abs(level % 10);
    std::unique_ptr<Deflater>& spare = Deflater::spare();
    // Taking the spare leaves null behind, so a second encoder alive on the same thread allocates
    // its own.
    if (spare && spare->level == level && deflateReset(spare.get()) == Z_OK)
        zlib_ = std::move(spare);
    else
        zlib_ = std::make_unique<Deflater>(level);
    // By itself zlib searches up to 32 times as long for another thousandth, and data can be made to need all of it.
    constexpr int mostOrdinaryLevel = 6, longMatch = 32, longestMatch = 258, matchesTried = 128;
    // Needed for a reused state too, since `deflateReset` brings back the settings of the level.
    if (level > mostOrdinaryLevel) deflateTune(zlib_.get(), longMatch, longestMatch, longestMatch, matchesTried);
}

// Replaces, and thereby frees, an earlier spare. Unfinished data do no harm, as the state is reset
// before it is used again.
QUFlateEncoder::~QUFlateEncoder() { Deflater::spare() = std::move(zlib_); }

void QUFlateEncoder::write(ByteView bytes) {
    while (!bytes.empty()) {
        zlib_->next_in = bytes.data();
        zlib_->avail_in = zlibCount(bytes.size());
        // Must come before the call below, in which zlib counts `avail_in` down.
        bytes = bytes.subspan(zlib_->avail_in);
        deflateInput(Z_NO_FLUSH);
    }
}

void QUFlateEncoder::close() { deflateInput(Z_FINISH); }

void QUFlateEncoder::deflateInput(int flush) {
    std::array<uint8_t, 16 * 1024> output;
    do {
        zlib_->next_out = output.data();
        zlib_->avail_out = output.size();
        deflate(zlib_.get(), flush);
        // When the output ended exactly with the buffer, the next round writes nothing, and the
        // sink is not called. Room left in the buffer shows that zlib has no more to give for now.
        if (zlib_->next_out != output.data()) sink_({output.data(), zlib_->next_out});
    } while (zlib_->avail_out == 0);
}

StreamPtr QUFilterOpenFlateDecode(StreamPtr source) { return std::make_unique<FlateDecoder>(std::move(source)); }

StreamPtr QUFilterOpenFlateEncode(StreamPtr source, int32_t level) {
    return std::make_unique<FlateEncodeStage>(std::move(source), level);
}

}  // namespace nimbrel
