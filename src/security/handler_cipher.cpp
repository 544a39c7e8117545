#include "security/handler_cipher.h"

#include <algorithm>

namespace nimbrel {
namespace {

/// How much more than it announced a handler may write.
constexpr size_t outputSlack = 4096;

class HandlerCipher final : public QabCryptContext {
public:
    HandlerCipher(const QDCryptFilterProcs& procs, QabDoc objects, CryptMode mode)
        : procs_(procs),
          objects_(objects),
          clientData_(procs.newClientData ? procs.newClientData(mode == CryptMode::Write) : nullptr) {}

    ~HandlerCipher() override {
        if (procs_.freeClientData) attempt([&] { procs_.freeClientData(clientData_); });
    }

    bool select(CryptTarget) override { return true; }

    void setLength(uint32_t length) override {
        length_ = length;
        beginPending_ = true;
    }

    uint32_t encryptedLength(uint32_t clearLength) override {
        if (passesUnchanged(clearLength, nullptr)) return clearLength;
        require(begin(procs_.beginEncrypt), error::EncryptionUnsupported);
        return resultLength_;
    }

    void encrypt(ByteView piece, bool lastPiece, Bytes& out) override {
        std::optional<Bytes> result;
        if (passesUnchanged(piece.size(), &out))
            result.emplace(piece.begin(), piece.end());
        else if (begin(procs_.beginEncrypt))
            result = transform(procs_.encrypt, piece, lastPiece, INT32_MAX);
        require(result.has_value(), error::EncryptionUnsupported);
        out.insert(out.end(), result->begin(), result->end());
    }

    size_t decrypt(std::span<uint8_t> buffer, size_t count, bool lastPiece) override {
        if (passesUnchanged(count, buffer.data())) return count;
        if (!begin(procs_.beginDecrypt)) return 0;
        const auto result = transform(procs_.decrypt, buffer.first(count), lastPiece, count + outputSlack);
        if (!result || result->size() > buffer.size()) return 0;
        std::ranges::copy(*result, buffer.begin());
        return result->size();
    }

private:
    using BeginProc = decltype(QDCryptFilterProcs::beginEncrypt);
    using TransformProc = decltype(QDCryptFilterProcs::encrypt);

    bool passesUnchanged(size_t length, void* output) {
        return procs_.size == sizeof procs_ && procs_.passThrough &&
               !procs_.passThrough(objects_, uint32_t(length), output, this);
    }

    /// Calls the procedure once for each string or stream.
    bool begin(BeginProc procedure) {
        if (beginPending_) beginPending_ = !procedure || !procedure(clientData_, objects_, length_, &resultLength_);
        return !beginPending_;
    }

    std::optional<Bytes> transform(TransformProc procedure, ByteView piece, bool lastPiece, size_t mostBytes) {
        uint32_t count = 0;
        const auto run = [&](std::span<uint8_t> output) {
            return procedure(clientData_, objects_, lastPiece, piece.data(), uint32_t(piece.size()), output.data(),
                             uint32_t(output.size()), &count);
        };
        if (!procedure || !run({}) || count > mostBytes) return std::nullopt;
        Bytes output(count + outputSlack);
        if (!run(output) || count > output.size()) return std::nullopt;
        output.resize(count);
        return output;
    }

    const QDCryptFilterProcs& procs_;
    QabDoc objects_;
    void* clientData_;
    uint32_t length_ = 0;
    uint32_t resultLength_ = 0;
    bool beginPending_ = true;
};

}  // namespace

CryptContextPtr newHandlerCipher(const QDCryptFilterProcs& procs, QabDoc objects, CryptMode mode) {
    return std::make_unique<HandlerCipher>(procs, objects, mode);
}

}  // namespace nimbrel
