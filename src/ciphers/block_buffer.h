// The input side that MD5 and the SHA-2 digests share.
#pragma once

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

namespace nimbrel {

/// Cuts a message into blocks for a compression function. Whole blocks are not copied.
template <size_t blockSize>
struct BlockBuffer {
    uint64_t messageSize;
    std::array<uint8_t, blockSize> pending;

    template <class Compress>
    void absorb(const void* data, size_t length, Compress compress) {
        const auto* bytes = static_cast<const uint8_t*>(data);
        const size_t waiting = messageSize % blockSize;
        messageSize += length;
        if (waiting != 0) {
            const size_t taken = std::min(length, blockSize - waiting);
            std::copy_n(bytes, taken, pending.data() + waiting);
            if (waiting + taken < blockSize) return;
            compress(pending.data());
            bytes += taken;
            length -= taken;
        }
        for (; length >= blockSize; bytes += blockSize, length -= blockSize) compress(bytes);
        std::copy_n(bytes, length, pending.data());
    }

    /// Appends a 1 bit, then zeros, so that `lengthField` ends a block.
    template <class Compress>
    void finish(std::span<const uint8_t> lengthField, Compress compress) {
        static constexpr std::array<uint8_t, blockSize> padding{0x80};
        absorb(padding.data(), blockSize - (messageSize + lengthField.size()) % blockSize, compress);
        absorb(lengthField.data(), lengthField.size(), compress);
    }
};

}  // namespace nimbrel
