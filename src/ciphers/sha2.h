// SHA-256, SHA-384 and SHA-512 (FIPS 180-4). A null digest finishes the context and writes nothing.
#pragma once

#include "ciphers/block_buffer.h"

namespace nimbrel {

// These are also the sizes in bytes of the buffers that the Final functions fill.
constexpr size_t SHA256DigestSize = 32;
constexpr size_t SHA384DigestSize = 48;
constexpr size_t SHA512DigestSize = 64;

// A block is 16 words, hence 64 bytes for uint32_t and 128 for uint64_t. The state must be set by
// an Init function before data is added.
template <class Word>
struct SHA2Context {
    std::array<Word, 8> state;
    BlockBuffer<16 * sizeof(Word)> input;
};

using SHA256Context = SHA2Context<uint32_t>;
using SHA512Context = SHA2Context<uint64_t>;

void SHA256Init(SHA256Context* context);
void SHA256Update(SHA256Context* context, const void* data, size_t length);
void SHA256Final(SHA256Context* context, uint8_t* digest);

// The type is the same as for SHA-512, so the compiler cannot catch calls of the two families
// mixed on one context.
void SHA384Init(SHA512Context* context);
void SHA384Update(SHA512Context* context, const void* data, size_t length);
void SHA384Final(SHA512Context* context, uint8_t* digest);

void SHA512Init(SHA512Context* context);
void SHA512Update(SHA512Context* context, const void* data, size_t length);
void SHA512Final(SHA512Context* context, uint8_t* digest);

}  // namespace nimbrel
