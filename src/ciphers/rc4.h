// The RC4 stream cipher.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace nimbrel {

/// The indices persist between calls, so one state can work through a message in pieces.
struct RC4State {
    std::array<uint8_t, 256> permutation;
    uint8_t i;
    uint8_t j;
};

/// Keys `state`. An empty key is refused.
bool RC4SetKey(const void* key, size_t keyLength, RC4State* state);

/// Encrypts or decrypts in place.
void RC4Crypt(void* buffer, size_t length, RC4State* state);

}  // namespace nimbrel
