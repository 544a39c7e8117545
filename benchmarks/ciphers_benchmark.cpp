/*
 * Measures the throughput of AES-128 in CBC mode and of SHA-256 over the same amount of data, 16
 * MiB in each iteration. Buffers and the AES key schedule are made before the timed loops, so the
 * rates are those of the primitives.
 */
#include <benchmark/benchmark.h>

#include <vector>

#include "ciphers/aes.h"
#include "ciphers/sha2.h"

namespace {

using namespace nimbrel;

constexpr size_t dataSize = 16 << 20;

void aes128Cbc(benchmark::State& state, AESMode mode) {
    std::vector<uint8_t> data(dataSize);
    // An AES-128 key is as long as a block, 16 bytes, so the block size serves for both arrays.
    uint8_t key[AESBlockSize] = {1}, chain[AESBlockSize] = {};
    AESKeySchedule schedule;
    (mode == AESMode::Encrypt ? AESSetEncryptKey : AESSetDecryptKey)(key, 128, &schedule);
    for (auto _ : state) AESCryptCBC(data.data(), data.data(), dataSize, &schedule, chain, mode);
    state.SetBytesProcessed(state.iterations() * dataSize);
}
BENCHMARK_CAPTURE(aes128Cbc, encrypt, AESMode::Encrypt);
BENCHMARK_CAPTURE(aes128Cbc, decrypt, AESMode::Decrypt);

void sha256(benchmark::State& state) {
    std::vector<uint8_t> data(dataSize);
    for (auto _ : state) {
        SHA256Context context;
        SHA256Init(&context);
        SHA256Update(&context, data.data(), dataSize);
        // The digest replaces the first 32 bytes of the input, so each iteration hashes other data
        // than the last.
        SHA256Final(&context, data.data());
    }
    state.SetBytesProcessed(state.iterations() * dataSize);
}
BENCHMARK(sha256);

}  // namespace
