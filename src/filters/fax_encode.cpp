#include <cstdlib>

#include "filters/code_packer.h"
#include "filters/fax.h"
#include "filters/fax_row.h"
#include "filters/stage.h"
#include "support/fax_codes.h"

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
        encodeRow(put);
        std::swap(row_, reference_);
        return true;
    }

    template <class Put>
    void encodeRow(Put put) const {
        FaxRow::Cursor current(row_), above(reference_);
        bool black = false;
        for (int32_t a0 = -1; a0 < params_.columns;) {
            const int32_t* a = current.changeAfter(a0, black);
            const int32_t* b = above.changeAfter(a0, black);
            if (b[1] < a[0] && a[0] - b[1] < passLimit) {
                put(fax::passMode);
                a0 = b[1];
            } else if (std::abs(a[0] - b[0]) <= fax::maxVerticalOffset) {
                put(fax::verticalModes[a[0] - b[0] + fax::maxVerticalOffset]);
                a0 = a[0];
                black = !black;
            } else {
                put(fax::horizontalMode);
                fax::encodeRun(black, a[0] - std::max(a0, 0), put);
                fax::encodeRun(!black, a[1] - a[0], put);
                a0 = a[1];
            }
        }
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
