/*
 * Computes MD5 digests, either piece by piece or in one call. The context's buffer cuts the input
 * into blocks of 64 bytes and passes each to compress, which works it into the four state words.
 * MD5Init has to come before the first update, and MD5Final clears the context, so it must be
 * initialised again before another message.
 */
#include "ciphers/md5.h"

#include "ciphers/words.h"

#include <bit>

namespace nimbrel {
namespace {

// The integer parts of 2^32 * |sin(step + 1)|.
constexpr std::array<uint32_t, 64> sineTable{
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391};

// One row for each round of 16 steps; the four amounts in it repeat every four steps.
constexpr int rotations[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

// The first round takes each bit from c where b is set and from d elsewhere. The second takes it
// from b where d is set and from c elsewhere. Written with exclusive or, each choice needs three
// operations.
constexpr uint32_t mix(size_t round, uint32_t b, uint32_t c, uint32_t d) {
    switch (round) {
        case 0: return d ^ (b & (c ^ d));
        case 1: return c ^ (d & (b ^ c));
        case 2: return b ^ c ^ d;
        default: return c ^ (b | ~d);
    }
}

// The strides are odd, so each round reads all 16 words once, in its own order. Step 17 reads word
// (1 + 5 * 17) % 16 = 6.
constexpr size_t messageWordIndex(size_t step) {
    constexpr size_t stride[] = {1, 5, 3, 7};
    constexpr size_t start[] = {0, 1, 5, 0};
    return (start[step / 16] + stride[step / 16] * step) % 16;
}

void compress(std::array<uint32_t, 4>& state, const uint8_t* block) {
    auto [a, b, c, d] = state;
#pragma GCC unroll 64
    for (size_t step = 0; step < 64; ++step) {
        const auto word = words::loadLittle<uint32_t>(block + 4 * messageWordIndex(step));
        // Has to be computed before the four words move on, since it uses their old values.
        const uint32_t sum = a + word + sineTable[step] + mix(step / 16, b, c, d);
        a = d;
        d = c;
        c = b;
        b += std::rotl(sum, rotations[step / 16][step % 4]);
    }
    // Adding the previous state makes each block depend on all those before it.
    state = {state[0] + a, state[1] + b, state[2] + c, state[3] + d};
}

auto compressorOf(MD5Context* context) {
    return [context](const uint8_t* block) { compress(context->state, block); };
}

}  // namespace

void MD5Init(MD5Context* context) { *context = {{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476}, {}}; }

void MD5Update(MD5Context* context, const void* data, size_t length) {
    context->input.absorb(data, length, compressorOf(context));
}

void MD5Final(uint8_t* digest, MD5Context* context) {
    std::array<uint8_t, 8> bitCount;
    // The count must be taken before finish, which sends the padding through absorb and so raises
    // messageSize. For 3 bytes it is 24; then come 53 bytes of padding and these 8, which makes
    // 64.
    words::storeLittle<uint64_t>(bitCount.data(), context->input.messageSize * 8);
    context->input.finish(bitCount, compressorOf(context));
    // The words go out with their lowest byte first, 16 bytes in all.
    for (size_t i = 0; i < context->state.size(); ++i) words::storeLittle(digest + 4 * i, context->state[i]);
    *context = {};
}

void MD5Digest(const void* data, size_t length, uint8_t* digest) {
    MD5Context context;
    MD5Init(&context);
    MD5Update(&context, data, length);
    MD5Final(digest, &context);
}

MD5Value MD5Digest(std::span<const uint8_t> data) {
    MD5Value digest;
    MD5Digest(data.data(), data.size(), digest.data());
    return digest;
}

void MD5HexDigest(const void* data, size_t length, char* text) {
    // Writes 32 characters and no terminating zero, which is up to the caller.
    constexpr char digits[] = "0123456789abcdef";
    for (const uint8_t byte : MD5Digest({static_cast<const uint8_t*>(data), length})) {
        *text++ = digits[byte >> 4];
        *text++ = digits[byte & 15];
    }
}

}  // namespace nimbrel
