// The encoder of fax data (ITU-T T.4 and T.6).
#include "filters/fax.h"
#include "filters/stage.h"
#include "support/code_packer.h"
#include "support/fax_codes.h"
#include "support/fax_row.h"

namespace nimbrel {
namespace {

/// A change that lies this far beyond b2 is coded as runs, where passing could take many codes.
constexpr int32_t passLimit = 32;

class FaxEncoder final : public FilterStage {
public:
    FaxEncoder(StreamPtr source, const FaxParams& params)
        : FilterStage(std::move(source)),
          params_(params),
          rows_(FaxRow::bytesFor(params.columns)),
          row_(params.columns),
          reference_(params.columns) {}

private:
    bool advance(Bytes& out) override {
        const auto put = [&](fax::Code code) { packer_.put(out, code.bits, code.length); };
        const ByteView pixels = rows_.next(source());
        if (pixels.empty()) {
            packer_.padToByte(out);
            put(fax::endOfLine);
            put(fax::endOfLine);
            return false;
        }
        row_.assign(pixels, params_.blackIs1);
        row_.encode(reference_, passLimit, put);
        std::swap(row_, reference_);
        return true;
    }

    FaxParams params_;
    RowReader rows_;
    FaxRow row_;
    FaxRow reference_;
    CodePacker packer_;
};

}  // namespace

StreamPtr QUFilterOpenCCITTFaxEncode(StreamPtr source, const FaxParams& params) {
    if (!FaxRow::isValidWidth(params.columns)) return nullptr;
    return std::make_unique<FaxEncoder>(std::move(source), params);
}

}  // namespace nimbrel
