/*
 * Runs the SHA-2 digests of both word sizes through one set of templates. An Init function loads
 * the starting state, Update passes data to the context's block buffer with a callback that runs
 * compress on a block, and Final supplies the message length and writes the state out in
 * big-endian order. SHA-384 shares the context and the update path of SHA-512 and differs in its
 * starting state and in how much of the state is written. The calls must come in that order on one
 * context.
 */
#include "ciphers/sha2.h"

#include "ciphers/words.h"

#include <bit>

namespace nimbrel {
namespace {

// The fractions of the cube roots of the first 80 primes, and of the square roots of the first 8 and the
// next 8. SHA-256 uses the upper halves of the same numbers.
constexpr std::array<uint64_t, 80> roundConstants{
    0x428a2f98d728ae22, 0x7137449123ef65cd, 0xb5c0fbcfec4d3b2f, 0xe9b5dba58189dbbc, 0x3956c25bf348b538,
    0x59f111f1b605d019, 0x923f82a4af194f9b, 0xab1c5ed5da6d8118, 0xd807aa98a3030242, 0x12835b0145706fbe,
    0x243185be4ee4b28c, 0x550c7dc3d5ffb4e2, 0x72be5d74f27b896f, 0x80deb1fe3b1696b1, 0x9bdc06a725c71235,
    0xc19bf174cf692694, 0xe49b69c19ef14ad2, 0xefbe4786384f25e3, 0x0fc19dc68b8cd5b5, 0x240ca1cc77ac9c65,
    0x2de92c6f592b0275, 0x4a7484aa6ea6e483, 0x5cb0a9dcbd41fbd4, 0x76f988da831153b5, 0x983e5152ee66dfab,
    0xa831c66d2db43210, 0xb00327c898fb213f, 0xbf597fc7beef0ee4, 0xc6e00bf33da88fc2, 0xd5a79147930aa725,
    0x06ca6351e003826f, 0x142929670a0e6e70, 0x27b70a8546d22ffc, 0x2e1b21385c26c926, 0x4d2c6dfc5ac42aed,
    0x53380d139d95b3df, 0x650a73548baf63de, 0x766a0abb3c77b2a8, 0x81c2c92e47edaee6, 0x92722c851482353b,
    0xa2bfe8a14cf10364, 0xa81a664bbc423001, 0xc24b8b70d0f89791, 0xc76c51a30654be30, 0xd192e819d6ef5218,
    0xd69906245565a910, 0xf40e35855771202a, 0x106aa07032bbd1b8, 0x19a4c116b8d2d0c8, 0x1e376c085141ab53,
    0x2748774cdf8eeb99, 0x34b0bcb5e19b48a8, 0x391c0cb3c5c95a63, 0x4ed8aa4ae3418acb, 0x5b9cca4f7763e373,
    0x682e6ff3d6b2b8a3, 0x748f82ee5defb2fc, 0x78a5636f43172f60, 0x84c87814a1f0ab72, 0x8cc702081a6439ec,
    0x90befffa23631e28, 0xa4506cebde82bde9, 0xbef9a3f7b2c67915, 0xc67178f2e372532b, 0xca273eceea26619c,
    0xd186b8c721c0c207, 0xeada7dd6cde0eb1e, 0xf57d4f7fee6ed178, 0x06f067aa72176fba, 0x0a637dc5a2c898a6,
    0x113f9804bef90dae, 0x1b710b35131c471b, 0x28db77f523047d84, 0x32caab7b40c72493, 0x3c9ebe0a15c9bebc,
    0x431d67c49c100d4c, 0x4cc5d4becb3e42b6, 0x597f299cfc657e2a, 0x5fcb6fab3ad6faec, 0x6c44198c4a475817};
constexpr std::array<uint64_t, 8> initialState{0x6a09e667f3bcc908, 0xbb67ae8584caa73b, 0x3c6ef372fe94f82b,
                                               0xa54ff53a5f1d36f1, 0x510e527fade682d1, 0x9b05688c2b3e6c1f,
                                               0x1f83d9abfb41bd6b, 0x5be0cd19137e2179};
constexpr std::array<uint64_t, 8> initialState384{0xcbbb9d5dc1059ed8, 0x629a292a367cd507, 0x9159015a3070dd17,
                                                  0x152fecd8f70e5939, 0x67332667ffc00b31, 0x8eb44a8768581511,
                                                  0xdb0c2e0d64f98fa7, 0x47b5481dbefa4fa4};

// For 32-bit words the shift is 64 - 32 = 32, so 0x428a2f98d728ae22 becomes 0x428a2f98. For 64-bit
// words it is 0 and the constant passes unchanged.
template <class Word>
constexpr Word upperBits(uint64_t constant) {
    return static_cast<Word>(constant >> (64 - 8 * sizeof(Word)));
}

using Distances = std::array<int, 3>;

/// What tells the two word sizes apart: the rounds, and the distances of the four sigma functions.
struct Variant {
    size_t rounds;
    // In the small sigmas the third distance is a shift, not a rotation.
    Distances bigSigma0, bigSigma1, smallSigma0, smallSigma1;
};

// The primary template carries the figures for 32-bit words, and the specialization below replaces
// them for uint64_t. A further word size would need a specialization of its own.
template <class Word>
constexpr Variant variantOf{64, {2, 13, 22}, {6, 11, 25}, {7, 18, 3}, {17, 19, 10}};
template <>
constexpr Variant variantOf<uint64_t>{80, {28, 34, 39}, {14, 18, 41}, {1, 8, 7}, {19, 61, 6}};

template <class Word>
Word bigSigma(Word x, Distances by) {
    return std::rotr(x, by[0]) ^ std::rotr(x, by[1]) ^ std::rotr(x, by[2]);
}

// The last term shifts, so zeros enter at the top and the low bits of that term are lost, unlike
// in bigSigma.
template <class Word>
Word smallSigma(Word x, Distances by) {
    return std::rotr(x, by[0]) ^ std::rotr(x, by[1]) ^ (x >> by[2]);
}

template <class Word>
[[gnu::flatten]] void compress(std::array<Word, 8>& state, const uint8_t* block) {
    constexpr Variant variant = variantOf<Word>;
    // The message schedule is a ring of 16 words, since no round looks back further than that.
    // Round 16 overwrites slot 0 after reading slots 14, 9 and 1.
    Word schedule[16];
    // The rounds work on copies because the old state is still needed for the addition at the end.
    auto [a, b, c, d, e, f, g, h] = state;
#pragma GCC unroll 80
    for (size_t t = 0; t < variant.rounds; ++t) {
        Word& word = schedule[t % 16];
        if (t < 16) {
            word = words::loadBig<Word>(block + t * sizeof(Word));
        } else {
            // The slot still holds the word from 16 rounds earlier, which is itself a term of the
            // sum. That is why this adds to the word and does not assign it.
            word += smallSigma(schedule[(t - 2) % 16], variant.smallSigma1) + schedule[(t - 7) % 16] +
                    smallSigma(schedule[(t - 15) % 16], variant.smallSigma0);
        }
        // Takes the bit of f where e is 1 and the bit of g where e is 0, without needing the
        // complement of e.
        const Word choice = g ^ (e & (f ^ g));
        // Flips b just where it differs from both a and c: for bits 1, 0, 1 the result is 0 ^ (1 &
        // 1) = 1.
        const Word majority = b ^ ((a ^ b) & (b ^ c));
        const Word first = h + bigSigma(e, variant.bigSigma1) + choice + upperBits<Word>(roundConstants[t]) + word;
        const Word second = bigSigma(a, variant.bigSigma0) + majority;
        // The variables move up from the far end, so that each is read before it is overwritten.
        // In particular, e must take d + first before d receives c.
        h = g, g = f, f = e, e = d + first;
        d = c, c = b, b = a, a = first + second;
    }
    const std::array<Word, 8> mixed{a, b, c, d, e, f, g, h};
    for (size_t i = 0; i < state.size(); ++i) state[i] += mixed[i];
}

// The callback holds the context's address and not a copy, so the compressed state lands in the
// context itself.
template <class Word>
auto compressorOf(SHA2Context<Word>* context) {
    return [context](const uint8_t* block) { compress(context->state, block); };
}

template <class Word>
void start(SHA2Context<Word>* context, const std::array<uint64_t, 8>& initial) {
    *context = {};
    std::ranges::transform(initial, context->state.begin(), upperBits<Word>);
}

template <class Word>
void finish(SHA2Context<Word>* context, uint8_t* digest, size_t digestSize) {
    // The length field is two words wide: 8 bytes for SHA-256 and 16 for the 64-bit digests. The
    // count fills the last 8 bytes and any bytes before them stay zero.
    std::array<uint8_t, 2 * sizeof(Word)> bitCount{};
    // The length is counted in bits, so a 3-byte message stores 24.
    words::storeBig<uint64_t>(&bitCount[bitCount.size() - 8], context->input.messageSize * 8);
    context->input.finish(bitCount, compressorOf(context));
    // This test follows the padding, so the last block is compressed even when no digest is
    // wanted.
    if (!digest) return;
    // SHA-384 writes 48 / 8 = 6 of its 8 state words, while the other two digests write all 8.
    for (size_t i = 0; i < digestSize / sizeof(Word); ++i)
        words::storeBig(digest + i * sizeof(Word), context->state[i]);
}

}  // namespace

void SHA256Init(SHA256Context* context) { start(context, initialState); }
// A context started here must end in SHA384Final. SHA512Final would accept it too, but would write
// 64 bytes.
void SHA384Init(SHA512Context* context) { start(context, initialState384); }
void SHA512Init(SHA512Context* context) { start(context, initialState); }

void SHA256Update(SHA256Context* context, const void* data, size_t length) {
    context->input.absorb(data, length, compressorOf(context));
}

void SHA384Update(SHA512Context* context, const void* data, size_t length) { SHA512Update(context, data, length); }

void SHA512Update(SHA512Context* context, const void* data, size_t length) {
    context->input.absorb(data, length, compressorOf(context));
}

void SHA256Final(SHA256Context* context, uint8_t* digest) { finish(context, digest, SHA256DigestSize); }
void SHA384Final(SHA512Context* context, uint8_t* digest) { finish(context, digest, SHA384DigestSize); }
void SHA512Final(SHA512Context* context, uint8_t* digest) { finish(context, digest, SHA512DigestSize); }

}  // namespace nimbrel
