#include "security/object_cipher.h"

#include <algorithm>

#include "ciphers/aes.h"
#include "ciphers/md5.h"
#include "ciphers/rc4.h"
#include "security/random.h"
#include "support/atoms.h"

namespace nimbrel {
namespace {

constexpr std::string_view aesKeySalt = "sAlT";

/// RC4 that can start over without being keyed again.
class Rc4Cipher {
public:
    explicit Rc4Cipher(ByteView key) { RC4SetKey(key.data(), key.size(), &keyed_); }

    void restart() { running_ = keyed_; }
    void crypt(std::span<uint8_t> data) { RC4Crypt(data.data(), data.size(), &running_); }

private:
    RC4State keyed_;
    RC4State running_;
};

/// AES in CBC mode, for data that start with their initial value and end with padding.
class AesCipher {
public:
    static bool accepts(ByteView key) {
        return key.size() == keyLength128 || key.size() == keyLength192 || key.size() == keyLength256;
    }

    /// A block of initial value, the whole blocks of the data, and a last block with at least one byte of padding.
    static uint32_t encryptedLength(uint32_t clearLength) { return (clearLength / AESBlockSize + 2) * AESBlockSize; }

    explicit AesCipher(Bytes key) : key_(std::move(key)) {}

    void restart() { initialValuePending_ = true; }

    size_t decrypt(std::span<uint8_t> piece, bool lastPiece) {
        std::span<uint8_t> blocks = piece.first(piece.size() - piece.size() % AESBlockSize);
        if (!blocks.empty() && std::exchange(initialValuePending_, false)) {
            std::ranges::copy(blocks.first(AESBlockSize), chain_.begin());
            blocks = blocks.subspan(AESBlockSize);
        }
        if (blocks.empty()) return 0;
        if (!decryption_) AESSetDecryptKey(key_.data(), keyBits(), &decryption_.emplace());
        AESCryptCBC(blocks.data(), blocks.data(), blocks.size(), &*decryption_, chain_.data(), AESMode::Decrypt);

        const size_t count = blocks.size() - (lastPiece ? paddingOf(blocks) : 0);
        if (blocks.data() != piece.data()) std::ranges::copy(blocks.first(count), piece.begin());
        return count;
    }

    void encrypt(ByteView piece, bool lastPiece, Bytes& out) {
        if (std::exchange(initialValuePending_, false)) {
            randomize(chain_);
            out.insert(out.end(), chain_.begin(), chain_.end());
        }
        const size_t start = out.size();
        const size_t padding = lastPiece ? AESBlockSize - piece.size() % AESBlockSize : 0;
        require((piece.size() + padding) % AESBlockSize == 0, error::Internal);
        out.insert(out.end(), piece.begin(), piece.end());
        out.insert(out.end(), padding, uint8_t(padding));

        if (!encryption_) AESSetEncryptKey(key_.data(), keyBits(), &encryption_.emplace());
        uint8_t* const blocks = out.data() + start;
        AESCryptCBC(blocks, blocks, out.size() - start, &*encryption_, chain_.data(), AESMode::Encrypt);
    }

private:
    /// A last block that is not padded as it should be counts as padding altogether.
    static size_t paddingOf(ByteView blocks) {
        const size_t count = blocks.back();
        return count <= AESBlockSize && size_t(std::ranges::count(blocks.last(count), count)) == count ? count
                                                                                                       : AESBlockSize;
    }

    int keyBits() const { return int(8 * key_.size()); }

    Bytes key_;
    std::optional<AESKeySchedule> encryption_;
    std::optional<AESKeySchedule> decryption_;
    std::array<uint8_t, AESBlockSize> chain_{};
    bool initialValuePending_ = true;
};

/// Most objects hold no string, so nothing is derived until a target is selected.
class ObjectCipher final : public QabCryptContext {
public:
    ObjectCipher(const CryptState& state, ObjectId object, CryptMode mode)
        : fileKey_(state.key),
          config_(state.config),
          object_(object),
          mode_(mode),
          usesFileKey_(state.key.size() == keyLength256) {}

    bool select(CryptTarget target) override {
        const CryptFilter& filter = config_.filterFor(target);
        method_ = start(filter.method);
        const bool mayBeClear = mode_ == CryptMode::Read || filter.name == atom::Identity;
        require(method_ != Method::None || mayBeClear, error::EncryptionUnsupported);
        return method_ != Method::None;
    }

    size_t decrypt(std::span<uint8_t> buffer, size_t count, bool lastPiece) override {
        if (method_ == Method::Aes) return aes_->decrypt(buffer.first(count), lastPiece);
        if (method_ == Method::Rc4) rc4_->crypt(buffer.first(count));
        return count;
    }

    void encrypt(ByteView piece, bool lastPiece, Bytes& out) override {
        if (method_ == Method::Aes) return aes_->encrypt(piece, lastPiece, out);
        out.insert(out.end(), piece.begin(), piece.end());
        if (method_ == Method::Rc4) rc4_->crypt(std::span(out).last(piece.size()));
    }

    uint32_t encryptedLength(uint32_t clearLength) override {
        return method_ == Method::Aes ? AesCipher::encryptedLength(clearLength) : clearLength;
    }

private:
    enum class Method { None, Rc4, Aes };

    Method start(QUAtom method) {
        if (method == atom::V2) return startRc4();
        return method == atom::AESV2 || method == atom::AESV3 ? startAes() : Method::None;
    }

    Method startRc4() {
        if (!rc4_) {
            const Bytes key = objectKey("");
            if (key.empty()) return Method::None;
            rc4_ = std::make_unique<Rc4Cipher>(key);
        }
        rc4_->restart();
        return Method::Rc4;
    }

    Method startAes() {
        if (!aes_) {
            Bytes key = objectKey(aesKeySalt);
            if (!AesCipher::accepts(key)) return Method::None;
            aes_ = std::make_unique<AesCipher>(std::move(key));
        }
        aes_->restart();
        return Method::Aes;
    }

    /// Algorithm 1 of the standard. Empty for a file key that it does not cover.
    Bytes objectKey(std::string_view salt) const {
        if (usesFileKey_) return fileKey_;
        if (fileKey_.size() > MD5DigestSize) return {};
        Bytes seed = fileKey_;
        appendLittleEndian(seed, object_.number, 3);
        appendLittleEndian(seed, object_.generation, 2);
        const size_t length = std::min(seed.size(), MD5DigestSize);
        seed.insert(seed.end(), salt.begin(), salt.end());
        const MD5Value digest = MD5Digest(seed);
        return {digest.begin(), digest.begin() + length};
    }

    const Bytes fileKey_;
    const QabCryptConfig config_;
    const ObjectId object_;
    const CryptMode mode_;
    const bool usesFileKey_;
    Method method_ = Method::None;
    std::unique_ptr<Rc4Cipher> rc4_;
    std::unique_ptr<AesCipher> aes_;
};

}  // namespace

CryptContextPtr newObjectCipher(const CryptState& state, ObjectId object, CryptMode mode) {
    return state.key.empty() ? nullptr : std::make_unique<ObjectCipher>(state, object, mode);
}

}  // namespace nimbrel
