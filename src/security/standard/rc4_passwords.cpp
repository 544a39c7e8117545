#include "security/standard/rc4_passwords.h"

#include <algorithm>

#include "ciphers/md5.h"
#include "ciphers/rc4.h"

namespace nimbrel {
namespace {

using Entry = std::array<uint8_t, rc4EntrySize>;

constexpr Entry padding = {0x28, 0xBF, 0x4E, 0x5E, 0x4E, 0x75, 0x8A, 0x41, 0x64, 0x00, 0x4E,
                           0x56, 0xFF, 0xFA, 0x01, 0x08, 0x2E, 0x2E, 0x00, 0xB6, 0xD0, 0x68,
                           0x3E, 0x80, 0x2F, 0x0C, 0xA9, 0xFE, 0x64, 0x53, 0x69, 0x7A};

constexpr int extraDigestRounds = 50;
constexpr int rc4Passes = 20;

/// From revision 3 on, digests and ciphers are repeated and keys may be longer.
bool isStrengthened(const StdSecurityData& data) { return data.revision >= 3; }

Entry StdSecurityPadPassword(std::string_view password) {
    Entry padded;
    const size_t length = password.copy(reinterpret_cast<char*>(padded.data()), padded.size());
    std::copy_n(padding.begin(), padded.size() - length, padded.begin() + length);
    return padded;
}

std::string_view StdSecurityStripPadding(const Entry& padded) {
    size_t length = 0;
    while (!std::equal(padded.begin() + length, padded.end(), padding.begin())) ++length;
    return asText(padded).substr(0, length);
}

Bytes keyFrom(ByteView seed, const StdSecurityData& data) {
    const size_t length = isStrengthened(data) ? std::clamp(data.keyLength, keyLength40, keyLength128) : keyLength40;
    MD5Value digest = MD5Digest(seed);
    for (int round = 0; isStrengthened(data) && round < extraDigestRounds; ++round)
        digest = MD5Digest(ByteView(digest).first(length));
    return {digest.begin(), digest.begin() + length};
}

/// Each pass adds a key stream of its own to the bytes, so their order does not matter and this also decrypts.
void cryptInPasses(std::span<uint8_t> bytes, const Bytes& key, const StdSecurityData& data) {
    Bytes passKey(key.size());
    for (int pass = 0; pass < (isStrengthened(data) ? rc4Passes : 1); ++pass) {
        std::ranges::transform(key, passKey.begin(), [pass](uint8_t byte) { return byte ^ pass; });
        RC4State state;
        RC4SetKey(passKey.data(), passKey.size(), &state);
        RC4Crypt(bytes.data(), bytes.size(), &state);
    }
}

Bytes StdSecurityComputeFileKey(const Entry& user, std::string_view fileId, bool encryptMetadata,
                                const StdSecurityData& data) {
    Bytes seed(user.begin(), user.end());
    std::copy_n(data.O, rc4EntrySize, std::back_inserter(seed));
    appendLittleEndian(seed, uint32_t(data.permissions), 4);
    std::ranges::copy(fileId, std::back_inserter(seed));
    if (data.revision >= 4 && !encryptMetadata) appendLittleEndian(seed, UINT32_MAX, 4);
    return keyFrom(seed, data);
}

/// The bytes at the start of U that prove a file key.
Bytes proofOf(const Bytes& fileKey, std::string_view fileId, const StdSecurityData& data) {
    Bytes proof(padding.begin(), padding.end());
    if (isStrengthened(data)) {
        std::ranges::copy(fileId, std::back_inserter(proof));
        const MD5Value digest = MD5Digest(proof);
        proof.assign(digest.begin(), digest.end());
    }
    cryptInPasses(proof, fileKey, data);
    return proof;
}

/// Writers disagree on whether clear metadata enter the key, so both ways are tried.
bool checkPaddedUserPassword(const Entry& user, std::string_view fileId, StdSecurityData& data) {
    for (const bool encryptMetadata : {false, true}) {
        const Bytes key = StdSecurityComputeFileKey(user, fileId, encryptMetadata, data);
        const Bytes proof = proofOf(key, fileId, data);
        if (!std::equal(proof.begin(), proof.end(), data.U)) continue;
        std::ranges::copy(key, data.fileKey);
        setText(data.userPassword, StdSecurityStripPadding(user));
        data.encryptMetadata = encryptMetadata || !isStrengthened(data);
        return true;
    }
    return false;
}

void store(std::span<uint8_t> field, ByteView value) {
    std::ranges::fill(field, 0);
    std::ranges::copy(value, field.begin());
}

}  // namespace

void StdSecurityComputeO(std::string_view user, std::string_view owner, StdSecurityData& data) {
    Entry entry = StdSecurityPadPassword(user);
    cryptInPasses(entry, keyFrom(StdSecurityPadPassword(owner), data), data);
    store(data.O, entry);
}

void StdSecurityComputeU(std::string_view user, std::string_view fileId, StdSecurityData& data) {
    const Bytes key = StdSecurityComputeFileKey(StdSecurityPadPassword(user), fileId, data.encryptMetadata, data);
    store(data.fileKey, key);
    store(data.U, proofOf(key, fileId, data));
}

bool StdSecurityCheckUserPassword(std::string_view password, std::string_view fileId, StdSecurityData& data) {
    return checkPaddedUserPassword(StdSecurityPadPassword(password), fileId, data);
}

bool StdSecurityCheckOwnerPassword(std::string_view password, std::string_view fileId, StdSecurityData& data) {
    const Entry owner = StdSecurityPadPassword(password);
    Entry user;
    std::copy_n(data.O, user.size(), user.begin());
    cryptInPasses(user, keyFrom(owner, data), data);
    if (!checkPaddedUserPassword(user, fileId, data)) return false;
    setText(data.ownerPassword, StdSecurityStripPadding(owner));
    return true;
}

}  // namespace nimbrel
