/*
 * Makes and checks the password entries of the AES-256 revisions. Owner and user share one path
 * through a view of their fields in the record, which must outlive that view. One salted hash
 * proves a password, and a second, with another salt, is the key that wraps the file key. For
 * writing, the file key must be in the record first, and U must precede O, whose hashes cover it.
 * For reading, a matching password unwraps the file key, and only then can Perms be decrypted.
 */
#include "security/standard/aes_passwords.h"

#include <algorithm>
#include <numeric>

#include "ciphers/aes.h"
#include "ciphers/sha2.h"
#include "security/random.h"

namespace nimbrel {
namespace {

constexpr size_t longestPassword = 127;
constexpr int aes256Bits = 256;

// U and O are a hash, the salt of that hash, and the salt of the key that UE or OE is encrypted with.
constexpr size_t hashSize = SHA256DigestSize, saltSize = 8, entrySize = hashSize + 2 * saltSize;

/// Perms in the clear.
struct PermsBlock {
    std::array<uint8_t, 4> permissions;
    std::array<uint8_t, 4> upperPermissions = {0xFF, 0xFF, 0xFF, 0xFF};
    char encryptMetadata;
    // Fixed text that shows after decryption whether the key was right.
    std::array<char, 3> mark = {'a', 'd', 'b'};
    std::array<uint8_t, 4> random;
};
// The struct is encrypted in place as one AES block: 4 + 4 + 1 + 3 + 4 = 16 bytes, without
// padding.
static_assert(sizeof(PermsBlock) == AESBlockSize);

/// The fields of the record that belong to one of its two passwords.
struct Side {
    std::span<uint8_t> entry;
    std::span<uint8_t, keyLength256> wrappedKey;
    PasswordField& text;
    /// What this side's hashes cover besides password and salt: for the owner, U.
    ByteView userEntry;

    // Bytes 32 to 39 of the entry; the key salt takes 40 to 47.
    ByteView validationSalt() const { return entry.subspan(hashSize, saltSize); }
    ByteView keySalt() const { return entry.subspan(hashSize + saltSize, saltSize); }
};

Side userSide(StdSecurityData& data) { return {data.U, data.UE, data.userPassword, {}}; }
// Only the 48 meaningful bytes of U enter the owner's hashes, not the zeros behind them.
Side ownerSide(StdSecurityData& data) { return {data.O, data.OE, data.ownerPassword, {data.U, entrySize}}; }

Bytes joined(std::initializer_list<ByteView> parts, size_t times = 1) {
    Bytes whole;
    while (times-- > 0)
        for (const ByteView part : parts) whole.insert(whole.end(), part.begin(), part.end());
    return whole;
}

template <class Context, auto Init, auto Update, auto Final, size_t Size>
Bytes digestOf(ByteView input) {
    Context context;
    Init(&context);
    Update(&context, input.data(), input.size());
    Bytes digest(Size);
    Final(&context, digest.data());
    return digest;
}

constexpr auto sha256 = digestOf<SHA256Context, SHA256Init, SHA256Update, SHA256Final, SHA256DigestSize>;
constexpr auto sha384 = digestOf<SHA512Context, SHA384Init, SHA384Update, SHA384Final, SHA384DigestSize>;
constexpr auto sha512 = digestOf<SHA512Context, SHA512Init, SHA512Update, SHA512Final, SHA512DigestSize>;

/// Algorithm 2.B of the standard, from its first digest on.
Bytes StdSecurityHashR6(Bytes hash, ByteView password, ByteView userEntry) {
    constexpr int leastRounds = 64, repetitions = 64, lastByteAllowance = 32;
    constexpr std::array digests = {sha256, sha384, sha512};
    for (int rounds = 1;; ++rounds) {
        // Repeating the input 64 times makes its length a multiple of 16, so CBC needs no padding.
        // A password of 5 bytes with a 32-byte hash and no user entry gives 64 * 37 = 2368 bytes,
        // or 148 blocks.
        Bytes text = joined({password, hash, userEntry}, repetitions);
        AESKeySchedule schedule;
        // The first 16 bytes of the hash are the key and the next 16 the initial value. Each of
        // the digests has at least 32 bytes, so both are there in every round.
        AESSetEncryptKey(hash.data(), 8 * keyLength128, &schedule);
        AESCryptCBC(text.data(), text.data(), text.size(), &schedule, hash.data() + keyLength128, AESMode::Encrypt);
        // Since 256 is 1 modulo 3, the first block as a number leaves the same remainder as the sum of its bytes.
        hash = digests[std::accumulate(text.begin(), text.begin() + AESBlockSize, 0u) % digests.size()](text);
        // Round 64 is the last if the final byte is at most 32, round 70 if it is at most 38. A
        // byte cannot exceed 255, so the loop ends by round 287.
        if (rounds >= leastRounds && text.back() <= rounds - lastByteAllowance) break;
    }
    // The last digest may have 48 or 64 bytes; only the first 32 count.
    hash.resize(hashSize);
    return hash;
}

Bytes hashOf(std::string_view text, ByteView salt, const Side& side, const StdSecurityData& data) {
    // Longer passwords are cut, so two that agree in their first 127 bytes are the same password.
    const ByteView password = asBytes(text.substr(0, longestPassword));
    Bytes hash = sha256(joined({password, salt, side.userEntry}));
    // Revision 5 stops at the single SHA-256.
    return data.revision == 6 ? StdSecurityHashR6(std::move(hash), password, side.userEntry) : hash;
}

/// AES-256 in CBC mode with a zero initial value.
void cryptBlocks(const void* in, void* out, size_t size, const uint8_t* key, AESMode mode) {
    AESKeySchedule schedule;
    (mode == AESMode::Encrypt ? AESSetEncryptKey : AESSetDecryptKey)(key, aes256Bits, &schedule);
    uint8_t chain[AESBlockSize] = {};
    AESCryptCBC(static_cast<const uint8_t*>(in), static_cast<uint8_t*>(out), size, &schedule, chain, mode);
}

void computeEntries(std::string_view password, const Side& side, StdSecurityData& data) {
    // Clears the whole field, because more of it is written to the file than the 48 bytes set
    // here.
    std::ranges::fill(side.entry, 0);
    // The salts must be in place before hashing, since both hashes read them from the entry.
    randomize(side.entry.subspan(hashSize, 2 * saltSize));
    std::ranges::copy(hashOf(password, side.validationSalt(), side, data), side.entry.begin());
    const Bytes key = hashOf(password, side.keySalt(), side, data);
    cryptBlocks(data.fileKey, side.wrappedKey.data(), keyLength256, key.data(), AESMode::Encrypt);
}

bool checkPassword(std::string_view password, const Side& side, StdSecurityData& data) {
    // The file key and the password field are touched only after this match, so a wrong password
    // leaves the record as it was.
    if (!std::ranges::equal(hashOf(password, side.validationSalt(), side, data), side.entry.first(hashSize)))
        return false;
    const Bytes key = hashOf(password, side.keySalt(), side, data);
    cryptBlocks(side.wrappedKey.data(), data.fileKey, keyLength256, key.data(), AESMode::Decrypt);
    if (textOf(side.text).empty()) setText(side.text, password);
    return true;
}

PermsBlock permsFor(const StdSecurityData& data) {
    const auto bits = uint32_t(data.permissions);
    // Low byte first: permissions of -4 become FC FF FF FF.
    return {.permissions = {uint8_t(bits), uint8_t(bits >> 8), uint8_t(bits >> 16), uint8_t(bits >> 24)},
            .encryptMetadata = data.encryptMetadata ? 'T' : 'F'};
}

PermsBlock storedPerms(const StdSecurityData& data) {
    PermsBlock block;
    // A wrong key raises no error here but yields meaningless bytes, so callers must compare the
    // mark.
    cryptBlocks(data.Perms, &block, sizeof block, data.fileKey, AESMode::Decrypt);
    return block;
}

}  // namespace

void StdSecurityComputeUAES(std::string_view user, StdSecurityData& data) {
    computeEntries(user, userSide(data), data);
}

void StdSecurityComputeOAES(std::string_view owner, StdSecurityData& data) {
    computeEntries(owner, ownerSide(data), data);
}

void StdSecurityComputePerms(StdSecurityData& data) {
    PermsBlock block = permsFor(data);
    randomize(block.random);
    cryptBlocks(&block, data.Perms, sizeof block, data.fileKey, AESMode::Encrypt);
}

bool StdSecurityCheckUserPasswordAES(std::string_view password, StdSecurityData& data) {
    return checkPassword(password, userSide(data), data);
}

bool StdSecurityCheckOwnerPasswordAES(std::string_view password, StdSecurityData& data) {
    return checkPassword(password, ownerSide(data), data);
}

bool StdSecurityCheckPerms(StdSecurityData& data) {
    const PermsBlock stored = storedPerms(data), expected = permsFor(data);
    // The stored flag is taken over even if the comparison below fails. When only attachments are
    // encrypted, the record keeps its own value.
    if (!data.embeddedFilesOnly) data.encryptMetadata = stored.encryptMetadata == 'T';
    return stored.permissions == expected.permissions && stored.mark == expected.mark;
}

// A wrong key would produce these three bytes by chance about once in 16.8 million times.
bool holdsFileKey(const StdSecurityData& data) { return storedPerms(data).mark == PermsBlock().mark; }

}  // namespace nimbrel
