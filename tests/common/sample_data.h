// Bytes for tests of streams, ciphers and filters.
#pragma once

#include <random>
#include <string>

#include "support/files/stream.h"

namespace nimbrel::test {

/// The same bytes on every run, each below `alphabet`.
inline std::string randomBytes(size_t size, unsigned alphabet = 256) {
    std::minstd_rand random(size);
    std::string bytes(size, 0);
    for (char& byte : bytes) byte = char(random() % alphabet);
    return bytes;
}

inline std::string repeated(std::string_view text, int count) {
    std::string all;
    while (count-- > 0) all += text;
    return all;
}

/// JBIG2 data of 8 by 2 pixels, whose only region says nothing of its patterns.
inline const char* const unreadableJbig2 =
    "000000003000010000001300000008000000020000000000000000000000"
    "00000001160001000000140000000800000001000000000000000000012f40";

inline std::string fromHex(std::string_view digits) {
    std::string bytes;
    for (size_t i = 0; i + 1 < digits.size(); i += 2)
        bytes += char(hexDigitValue(digits[i]) << 4 | hexDigitValue(digits[i + 1]));
    return bytes;
}

/// A stream whose blocks have a given size, to try a reader at block boundaries.
class ChoppedStream final : public Stream {
public:
    ChoppedStream(std::string bytes, size_t blockSize) : bytes_(std::move(bytes)), blockSize_(blockSize) {}

private:
    ByteView nextBlock() override {
        block_ = bytes_.substr(position(), blockSize_);
        return asBytes(block_);
    }

    std::string bytes_, block_;
    size_t blockSize_;
};

inline StreamPtr sourceOf(std::string bytes, size_t blockSize = 1000) {
    return std::make_unique<ChoppedStream>(std::move(bytes), blockSize);
}

inline std::string drain(Stream& stream) { return std::string(asText(stream.readAll())); }
inline std::string drain(const StreamPtr& stream) { return stream ? drain(*stream) : "(no stream)"; }

}  // namespace nimbrel::test
