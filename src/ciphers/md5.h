// The MD5 message digest (RFC 1321).
#pragma once

#include "ciphers/block_buffer.h"

namespace nimbrel {

constexpr size_t MD5DigestSize = 16;
using MD5Value = std::array<uint8_t, MD5DigestSize>;

struct MD5Context {
    std::array<uint32_t, 4> state;
    BlockBuffer<64> input;
};

void MD5Init(MD5Context* context);
void MD5Update(MD5Context* context, const void* data, size_t length);

/// Writes the 16-byte digest and clears the context.
void MD5Final(uint8_t* digest, MD5Context* context);

/// The digest of one block of data.
void MD5Digest(const void* data, size_t length, uint8_t* digest);
MD5Value MD5Digest(std::span<const uint8_t> data);

/// Writes the digest as 32 hexadecimal digits, without a terminator.
void MD5HexDigest(const void* data, size_t length, char* text);

}  // namespace nimbrel
