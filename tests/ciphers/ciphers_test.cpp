/*
 * Checks MD5, the SHA-2 digests, RC4 and AES-CBC against known answers, and the digests also
 * against command-line tools. The digest wrappers share one template that drives init, update and
 * finish in uneven pieces, so the vectors also test the buffering between calls. The RC4 and CBC
 * tests split their data over two calls in the same spirit, which works only if the stream state
 * or the chain block carries over.
 */
#include "ciphers/aes.h"
#include "ciphers/md5.h"
#include "ciphers/rc4.h"
#include "ciphers/sha2.h"
#include "common/sample_data.h"
#include "common/testing.h"

namespace nimbrel::test {
namespace {

uint8_t* bytesOf(std::string& text) { return reinterpret_cast<uint8_t*>(text.data()); }

/// Feeds the message in pieces that straddle the blocks.
template <class Context>
std::string digestOf(std::string_view message, size_t size, void (*init)(Context*),
                     void (*update)(Context*, const void*, size_t), void (*finish)(Context*, uint8_t*)) {
    // One context goes through init, the updates and finish in that order. An empty message skips
    // the loop, so finish must cope with a context that was given no data.
    Context context;
    init(&context);
    // The offset moves on by the old piece before the piece triples, so offsets run 0, 1, 4, 13,
    // 40, 121. A message of 128 bytes arrives as 1, 3, 9, 27, 81 and 7 bytes, the last cut to what
    // is left.
    for (size_t i = 0, piece = 1; i < message.size(); i += piece, piece *= 3)
        update(&context, message.data() + i, std::min(piece, message.size() - i));
    std::string digest(size, 0);
    finish(&context, bytesOf(digest));
    return digest;
}

std::string md5(std::string_view message) {
    // MD5Final takes its output first, so the lambda swaps the arguments. Naming MD5Context lets
    // the lambda convert to a function pointer, which template deduction would refuse.
    return digestOf<MD5Context>(message, 16, MD5Init, MD5Update,
                                [](MD5Context* context, uint8_t* out) { MD5Final(out, context); });
}
std::string sha256(std::string_view message) { return digestOf(message, 32, SHA256Init, SHA256Update, SHA256Final); }
std::string sha384(std::string_view message) { return digestOf(message, 48, SHA384Init, SHA384Update, SHA384Final); }
std::string sha512(std::string_view message) { return digestOf(message, 64, SHA512Init, SHA512Update, SHA512Final); }

TEST(Digests, MatchThePublishedVectors) {
    EXPECT_EQ(md5(""), fromHex("d41d8cd98f00b204e9800998ecf8427e"));
    EXPECT_EQ(sha256("abc"), fromHex("ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad"));
    EXPECT_EQ(sha384("abc"), fromHex("cb00753f45a35e8bb5a03d699ac65007272c32ab0eded1631a8b605a43ff5bed"
                                     "8086072ba1e7cc2358baeca134c825a7"));
    EXPECT_EQ(sha512("abc"), fromHex("ddaf35a193617abacc417349ae20413112e6fa4e89a97ea20a9eeee64b55d39a"
                                     "2192992a274fc1a836ba3c23a3feebbd454d4423643ce80e2a9ac94fa54ca49f"));
    std::string text(32, 0);
    MD5HexDigest("abc", 3, text.data());
    EXPECT_EQ(text, "900150983cd24fb0d6963f7d28e17f72");
}

TEST(Digests, AgreeWithCoreutilsAroundThePaddingBoundaries) {
    const TempFolder folder;
    // With 64-byte blocks, a 0x80 byte and an 8-byte length, 55 bytes is the most that fits in one
    // block and 56 needs a second. For 128-byte blocks with a 16-byte length, that step lies
    // between 111 and 112.
    for (const size_t size : {55, 56, 64, 111, 112, 128, 100'000}) {
        const std::string message = randomBytes(size);
        const std::string path = folder.write("message", message);
        for (const auto& [tool, digest] :
             {std::pair{"md5sum ", &md5}, {"sha256sum ", sha256}, {"sha384sum ", sha384}, {"sha512sum ", sha512}}) {
            const std::string line = run(tool + path).output;
            EXPECT_EQ(digest(message), fromHex(line.substr(0, line.find(' ')))) << tool << size;
        }
    }
}

TEST(Rc4, MatchesRfc6229AcrossPieces) {
    RC4State state;
    ASSERT_TRUE(RC4SetKey("\x01\x02\x03\x04\x05", 5, &state));
    // Encrypting zeros yields the key stream itself, and 4112 bytes reach just past the 16
    // compared at offset 4096.
    std::string stream(4112, 0);
    RC4Crypt(stream.data(), 7, &state);
    RC4Crypt(stream.data() + 7, stream.size() - 7, &state);
    EXPECT_EQ(stream.substr(0, 16), fromHex("b2396305f03dc027ccc3524a0a1118a8"));
    EXPECT_EQ(stream.substr(4096), fromHex("ff25b58995996707e51fbdf08b34d875"));
    EXPECT_FALSE(RC4SetKey("", 0, &state));
}

/// Runs CBC in place and in two calls, from the initial value of SP 800-38A.
std::string cbc(std::string key, std::string data, size_t length, AESMode mode) {
    AESKeySchedule schedule;
    const auto setKey = mode == AESMode::Encrypt ? AESSetEncryptKey : AESSetDecryptKey;
    EXPECT_EQ(setKey(bytesOf(key), int(key.size() * 8), &schedule), AESKeyAccepted);
    std::string chain = fromHex("000102030405060708090a0b0c0d0e0f");
    AESCryptCBC(bytesOf(data), bytesOf(data), 16, &schedule, bytesOf(chain), mode);
    // The chain left by the first call is the input here, so both calls must share it. The length
    // may end inside a block, but the data must still hold that block in full.
    AESCryptCBC(bytesOf(data) + 16, bytesOf(data) + 16, length - 16, &schedule, bytesOf(chain), mode);
    return data;
}

TEST(Aes, CbcMatchesSp80038A) {
    const std::string clear = fromHex("6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51");
    const std::pair<const char*, const char*> vectors[] = {
        {"2b7e151628aed2a6abf7158809cf4f3c", "7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b2"},
        {"8e73b0f7da0e6452c810f32b809079e562f8ead2522c6b7b",
         "4f021db243bc633d7178183a9fa071e8b4d9ada9ad7dedf4e5e738763f69145a"},
        {"603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4",
         "f58c4c04d6e5f1ba779eabfb5f7bfbd69cfc4e967edb808d679f777bc6702c7d"}};
    for (const auto& [key, cipher] : vectors) {
        EXPECT_EQ(cbc(fromHex(key), clear, 32, AESMode::Encrypt), fromHex(cipher));
        EXPECT_EQ(cbc(fromHex(key), fromHex(cipher), 32, AESMode::Decrypt), clear);
    }
}

TEST(Aes, APartialBlockIsFilledWithZeros) {
    const std::string key = randomBytes(16), clear = randomBytes(20);
    const std::string cipher = cbc(key, clear + std::string(12, 'x'), 20, AESMode::Encrypt);
    EXPECT_EQ(cipher, cbc(key, clear + std::string(12, 0), 32, AESMode::Encrypt));
    // Encrypting 20 bytes ignores the 12 bytes of 'x' and writes two whole blocks. Decrypting 20
    // writes just 20, so the last 12 bytes are still cipher text.
    EXPECT_EQ(cbc(key, cipher, 20, AESMode::Decrypt), clear + cipher.substr(20));
}

TEST(Aes, RefusesBadKeys) {
    AESKeySchedule schedule;
    // The array really holds 160 bits, so the refusal concerns the key length and not a short
    // buffer.
    const uint8_t key[20] = {};
    EXPECT_EQ(AESSetEncryptKey(key, 160, &schedule), -2);
    EXPECT_EQ(AESSetDecryptKey(nullptr, 128, &schedule), -1);
}

}  // namespace
}  // namespace nimbrel::test
