// AES (FIPS 197) and its CBC mode (SP 800-38A). Input and output may be the same memory.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>

namespace nimbrel {

constexpr size_t AESBlockSize = 16;

/// The round keys for one direction.
struct AESKeySchedule {
    std::array<uint32_t, 60> words;
    uint32_t rounds;
};

enum class AESMode { Decrypt = 0, Encrypt = 1 };

/// Results of the key set-up, which leaves the schedule alone when it fails.
constexpr int AESKeyAccepted = 0;
constexpr int AESNullArgument = -1;
constexpr int AESBadKeySize = -2;

/// `keyBits` is 128, 192 or 256.
int AESSetEncryptKey(const uint8_t* key, int keyBits, AESKeySchedule* schedule);
int AESSetDecryptKey(const uint8_t* key, int keyBits, AESKeySchedule* schedule);

/// Runs CBC over `length` bytes and updates the 16-byte `chain`. No padding is added or removed: a
/// last partial block is filled with zeros and written whole when encrypting, and read whole but written
/// in part when decrypting. The ciphertext must therefore extend to a multiple of 16 bytes.
void AESCryptCBC(const uint8_t* in, uint8_t* out, size_t length, const AESKeySchedule* schedule, uint8_t* chain,
                 AESMode mode);

}  // namespace nimbrel
