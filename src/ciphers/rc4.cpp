/*
 * Keys an RC4 state and runs data through it. RC4SetKey must succeed before RC4Crypt is called,
 * and one keyed state then carries a single stream through successive calls.
 */
#include "ciphers/rc4.h"

#include <numeric>
#include <span>

namespace nimbrel {

bool RC4SetKey(const void* key, size_t keyLength, RC4State* state) {
    if (keyLength == 0) return false;
    const auto* keyBytes = static_cast<const uint8_t*>(key);
    auto& permutation = state->permutation;
    std::iota(permutation.begin(), permutation.end(), uint8_t{0});
    // The uint8_t indices wrap at 256, the table size, so no bounds test is needed.
    uint8_t j = 0;
    for (size_t i = 0, k = 0; i < permutation.size(); ++i) {
        j = static_cast<uint8_t>(j + permutation[i] + keyBytes[k]);
        std::swap(permutation[i], permutation[j]);
        // A short key repeats: with 5 bytes, entry 5 uses byte 0 again.
        if (++k == keyLength) k = 0;
    }
    state->i = state->j = 0;
    return true;
}

void RC4Crypt(void* buffer, size_t length, RC4State* state) {
    auto& permutation = state->permutation;
    uint8_t i = state->i;
    uint8_t j = state->j;
    for (uint8_t& byte : std::span(static_cast<uint8_t*>(buffer), length)) {
        const uint8_t first = permutation[++i];
        j = static_cast<uint8_t>(j + first);
        const uint8_t second = permutation[j];
        permutation[i] = second;
        permutation[j] = first;
        // XOR is its own inverse, so decryption needs a state freshly keyed with the same key.
        byte ^= permutation[static_cast<uint8_t>(first + second)];
    }
    state->i = i;
    state->j = j;
}

}  // namespace nimbrel
