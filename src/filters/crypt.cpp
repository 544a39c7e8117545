#include "filters/crypt.h"

#include "filters/stage.h"

namespace nimbrel {
namespace {

class CryptStage final : public FilterStage {
public:
    CryptStage(StreamPtr source, std::unique_ptr<StreamDecryptor> decryptor)
        : FilterStage(std::move(source)), decryptor_(std::move(decryptor)) {}

private:
    bool advance(Bytes& out) override {
        out.resize(2 * portionSize);
        const size_t count = source().read(out.data(), portionSize);
        // A block cipher strips its padding from the last piece, so that must be known as such.
        const bool lastPiece = source().peek().empty();
        out.resize(count == 0 ? 0 : std::min(decryptor_->decrypt(out, count, lastPiece), out.size()));
        return !lastPiece;
    }

    std::unique_ptr<StreamDecryptor> decryptor_;
};

}  // namespace

StreamPtr QUFilterOpenCrypt(StreamPtr source, std::unique_ptr<StreamDecryptor> decryptor) {
    return std::make_unique<CryptStage>(std::move(source), std::move(decryptor));
}

}  // namespace nimbrel
