/*
 * Encrypts and decrypts with AES in CBC mode, using tables that are computed at compile time. The
 * key set-up expands a key into round keys for one direction, and AESCryptCBC runs the blocks
 * through chainBlocks, which loads each as four big-endian columns, transforms it and stores it.
 * Both directions share the round code and differ in the Direction they pass to it. A schedule
 * does not record its direction, so it must come from the set-up function that fits the mode. The
 * caller's chain block links one call to the next.
 */
#include "ciphers/aes.h"

#include "ciphers/words.h"

#include <algorithm>
#include <bit>

namespace nimbrel {
namespace {

using SBox = std::array<uint8_t, 256>;

/// The four columns of a block, each with its first byte on top.
using Block = std::array<uint32_t, 4>;

/// Multiplies in GF(2^8) modulo x^8 + x^4 + x^3 + x + 1.
constexpr uint8_t multiply(unsigned a, unsigned b) {
    unsigned product = 0;
    for (; b != 0; b >>= 1) {
        if (b & 1) product ^= a;
        // Doubles a. If the top bit falls out, the polynomial brings the value back into a byte:
        // 0x80 becomes 0x100 ^ 0x11B = 0x1B.
        a = (a << 1) ^ (a & 0x80 ? 0x11B : 0);
    }
    return static_cast<uint8_t>(product);
}

constexpr SBox makeSBox() {
    constexpr uint8_t generator = 0x03, generatorInverse = 0xF6, affineConstant = 0x63;
    // This sets the entry for 0, which has no inverse and is not reached by the loop.
    SBox box{affineConstant};
    uint8_t value = 1, inverse = 1;
    // Powers of 3 run through all 255 nonzero bytes before they return to 1. Stepping the other
    // value by the inverse of 3 keeps the two inverse to each other without a search. The first
    // pass gives box[1] = 0x1F ^ 0x63 = 0x7C.
    do {
        box[value] = static_cast<uint8_t>(inverse ^ std::rotl(inverse, 1) ^ std::rotl(inverse, 2) ^
                                          std::rotl(inverse, 3) ^ std::rotl(inverse, 4) ^ affineConstant);
        value = multiply(value, generator);
        inverse = multiply(inverse, generatorInverse);
    } while (value != 1);
    return box;
}

constexpr SBox invert(const SBox& box) {
    SBox inverse{};
    // Every byte occurs once in the box, so this fills every entry. As box[0] is 0x63,
    // inverse[0x63] becomes 0.
    for (size_t i = 0; i < box.size(); ++i) inverse[box[i]] = static_cast<uint8_t>(i);
    return inverse;
}

/// One direction of the cipher.
struct Direction {
    SBox box;
    /// Row r of a column comes from the column r * rowShift places further on.
    size_t rowShift;
    /// Substitution and column mixing of a byte in each of the four rows.
    std::array<std::array<uint32_t, 256>, 4> mix{};

    constexpr Direction(const SBox& substitution, size_t shift, std::array<uint8_t, 4> mixColumn)
        : box(substitution), rowShift(shift) {
        for (size_t byte = 0; byte < box.size(); ++byte) {
            uint32_t column = 0;
            for (const uint8_t factor : mixColumn) column = column << 8 | multiply(box[byte], factor);
            // Each column of the mixing matrix is the one before it moved down a row, so a
            // rotation gives the other tables. Byte 0 substitutes to 0x63 and yields 0xC66363A5
            // for row 0 and 0xA5C66363 for row 1.
            for (size_t row = 0; row < 4; ++row) mix[row][byte] = std::rotr(column, static_cast<int>(8 * row));
        }
    }
};

constexpr Direction forwardCipher(makeSBox(), 1, {2, 1, 1, 3});
// Going three columns on is the same as going one back, which undoes the forward shift. The
// forward tables must be defined first, as their box is inverted here.
constexpr Direction inverseCipher(invert(forwardCipher.box), 3, {14, 9, 13, 11});

constexpr uint8_t byteOf(uint32_t column, size_t row) { return static_cast<uint8_t>(column >> (24 - 8 * row)); }

template <const Direction& direction, bool isLast>
Block applyRound(const Block& state, const uint32_t* key) {
    // The result needs a block of its own, because each new column draws on all four old ones.
    Block next;
#pragma GCC unroll 4
    for (size_t column = 0; column < 4; ++column) {
        next[column] = key[column];
#pragma GCC unroll 4
        for (size_t row = 0; row < 4; ++row) {
            // For column 3 and row 2 when encrypting, the byte comes from column (3 + 2) % 4 = 1.
            const uint8_t byte = byteOf(state[(column + row * direction.rowShift) % 4], row);
            // The last round has no column mixing, so it uses the plain box and puts the byte back
            // in its row.
            next[column] ^= isLast ? uint32_t{direction.box[byte]} << (24 - 8 * row) : direction.mix[row][byte];
        }
    }
    return next;
}

Block exclusiveOr(const Block& a, const Block& b) { return {a[0] ^ b[0], a[1] ^ b[1], a[2] ^ b[2], a[3] ^ b[3]}; }

template <const Direction& direction>
[[gnu::flatten]] Block transform(const Block& block, const AESKeySchedule& schedule) {
    const uint32_t* key = schedule.words.data();
    Block state = exclusiveOr(block, {key[0], key[1], key[2], key[3]});
    // Words 0 to 3 went into the block beforehand, and round r uses the four from 4 * r. With 10
    // rounds, the loop does 1 to 9 and the last round ends at word 43.
    for (size_t round = 1; round < schedule.rounds; ++round)
        state = applyRound<direction, false>(state, key + 4 * round);
    return applyRound<direction, true>(state, key + 4 * schedule.rounds);
}

Block load(const uint8_t* bytes) {
    constexpr auto column = words::loadBig<uint32_t>;
    return {column(bytes), column(bytes + 4), column(bytes + 8), column(bytes + 12)};
}

void store(uint8_t* bytes, const Block& block) {
    for (size_t i = 0; i < block.size(); ++i) words::storeBig(bytes + 4 * i, block[i]);
}

// Key expansion uses the forward box for both directions.
uint32_t substitute(uint32_t column) {
    uint32_t result = 0;
    for (size_t row = 0; row < 4; ++row) result = result << 8 | forwardCipher.box[byteOf(column, row)];
    return result;
}

// The mixing tables include the inverse substitution, so it is undone beforehand.
uint32_t inverseMixColumn(uint32_t column) {
    uint32_t result = 0;
    for (size_t row = 0; row < 4; ++row) result ^= inverseCipher.mix[row][forwardCipher.box[byteOf(column, row)]];
    return result;
}

template <AESMode mode>
[[gnu::flatten]] void chainBlocks(const uint8_t* in, uint8_t* out, size_t blocks, const AESKeySchedule& schedule,
                                  uint8_t* chainBytes) {
    Block chain = load(chainBytes);
    for (; blocks != 0; --blocks, in += AESBlockSize, out += AESBlockSize) {
        const Block input = load(in);
        if constexpr (mode == AESMode::Encrypt) {
            chain = transform<forwardCipher>(exclusiveOr(input, chain), schedule);
            store(out, chain);
        } else {
            store(out, exclusiveOr(transform<inverseCipher>(input, schedule), chain));
            // The ciphertext is the next chain value. It comes from the local copy, because the
            // output may just have overwritten it in memory.
            chain = input;
        }
    }
    // Leaves the last ciphertext block for the next call, so a long message can be processed in
    // pieces. With no blocks, the chain stays as it was.
    store(chainBytes, chain);
}

}  // namespace

int AESSetEncryptKey(const uint8_t* key, int keyBits, AESKeySchedule* schedule) {
    if (!key || !schedule) return AESNullArgument;
    if (keyBits != 128 && keyBits != 192 && keyBits != 256) return AESBadKeySize;

    const auto keyWords = static_cast<uint32_t>(keyBits / 32);
    auto& expanded = schedule->words;
    // Keys of 4, 6 or 8 words give 10, 12 or 14 rounds. The longest needs 4 * 15 = 60 words, just
    // what the schedule holds.
    schedule->rounds = keyWords + 6;
    for (size_t i = 0; i < keyWords; ++i) expanded[i] = words::loadBig<uint32_t>(key + 4 * i);

    uint8_t roundConstant = 1;
    for (size_t i = keyWords; i < 4 * (schedule->rounds + 1); ++i) {
        uint32_t word = expanded[i - 1];
        if (i % keyWords == 0) {
            word = substitute(std::rotl(word, 8)) ^ uint32_t { roundConstant } << 24;
            // Doubling in the field gives 1, 2, 4 and so on to 0x80, then 0x1B and 0x36.
            roundConstant = multiply(roundConstant, 2);
        } else if (keyBits == 256 && i % keyWords == 4) {
            // Keys of 256 bits have an extra substitution halfway between two round constants.
            word = substitute(word);
        }
        expanded[i] = expanded[i - keyWords] ^ word;
    }
    return AESKeyAccepted;
}

// The equivalent inverse cipher (FIPS 197, 5.3.5).
int AESSetDecryptKey(const uint8_t* key, int keyBits, AESKeySchedule* schedule) {
    if (const int status = AESSetEncryptKey(key, keyBits, schedule); status != AESKeyAccepted) return status;
    uint32_t* firstKey = schedule->words.data();
    uint32_t* lastKey = firstKey + 4 * schedule->rounds;
    // Reverses the order of the round keys but not that of the words in each. The number of rounds
    // is even, so there is a middle key, which stays in place.
    for (uint32_t *low = firstKey, *high = lastKey; low < high; low += 4, high -= 4)
        std::swap_ranges(low, low + 4, high);
    // The round code adds the key after mixing the columns, so the keys of the middle rounds have
    // to be mixed as well. The first and last keys meet no mixing and stay as they are.
    std::transform(firstKey + 4, lastKey, firstKey + 4, inverseMixColumn);
    return AESKeyAccepted;
}

void AESCryptCBC(const uint8_t* in, uint8_t* out, size_t length, const AESKeySchedule* schedule, uint8_t* chain,
                 AESMode mode) {
    const bool encrypting = mode == AESMode::Encrypt;
    const auto run = encrypting ? chainBlocks<AESMode::Encrypt> : chainBlocks<AESMode::Decrypt>;
    // With 20 bytes, 16 are whole and 4 are left. Encrypting then writes 32 bytes, while
    // decrypting reads 32 and writes 20.
    const size_t rest = length % AESBlockSize;
    const size_t whole = length - rest;
    run(in, out, whole / AESBlockSize, *schedule, chain);
    if (rest == 0) return;

    std::array<uint8_t, AESBlockSize> last{};
    std::copy_n(in + whole, encrypting ? rest : AESBlockSize, last.data());
    // Continues from the chain that the whole blocks have left, so it must come after them. The
    // local block keeps the zero filling, or the surplus plaintext, out of the caller's memory.
    run(last.data(), last.data(), 1, *schedule, chain);
    std::copy_n(last.data(), encrypting ? AESBlockSize : rest, out + whole);
}

}  // namespace nimbrel
