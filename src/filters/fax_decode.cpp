// CCITTFaxDecode: Group 3 and Group 4 data (ITU-T T.4 and T.6).
#include "filters/fax.h"
#include "filters/stage.h"
#include "support/fax_codes.h"
#include "support/fax_reader.h"

namespace nimbrel {
namespace {

class FaxDecoder final : public FilterStage {
public:
    FaxDecoder(StreamPtr input, const FaxParams& params, bool exactRead)
        : FilterStage(std::move(input), exactRead),
          params_(params),
          reader_(source(), params.columns),
          twoDimensional_(params.k < 0) {}

private:
    bool advance(Bytes& out) override {
        bool more = rowsDone_ != 0 || findFirstRow();
        while (more && out.size() < readAhead()) more = decodeRow(out) && findNextRow();
        bits_.returnUnusedBytes();
        return more;
    }

    bool findFirstRow() {
        if (params_.endOfLine) findEndOfLine();
        hasEndOfLines_ = atEndOfLine();
        return skipRowPrefix();
    }

    bool findNextRow() {
        if (!params_.endOfBlock && params_.rows > 0 && rowsDone_ >= params_.rows) return false;
        // Where rows start with an EOL, the padding lies inside it and is skipped as fill.
        if (params_.encodedByteAlign && !hasEndOfLines_) bits_.alignToByte();
        return skipRowPrefix();
    }

    /// Passes fill, EOLs and the tag that chooses the row's coding. False at the end of the data.
    bool skipRowPrefix() {
        const int closingCount = params_.k < 0 ? 2 : 6;  // EOFB or RTC
        int count = 0;
        while (atEndOfLine()) {
            if (bits_.exhausted()) return false;
            if (nextTwelveBits() != fax::endOfLine.bits) {
                bits_.drop(1);
                continue;
            }
            bits_.drop(fax::endOfLine.length);
            readTag();
            if (++count == closingCount) return false;
        }
        if (count == 0) readTag();
        return true;
    }

    void readTag() {
        if (params_.k > 0) twoDimensional_ = !bits_.take();
    }

    uint32_t nextTwelveBits() { return bits_.peek(fax::endOfLine.length); }

    /// Also true at fill and at the end of the data.
    bool atEndOfLine() { return nextTwelveBits() <= fax::endOfLine.bits; }

    /// Delivers a row as far as it can be decoded. False after a coding error that ends the data.
    bool decodeRow(Bytes& out) {
        const bool sound = reader_.readRow(twoDimensional_) || atEndOfLine();
        // Where each row starts with an EOL, a damaged one costs no others.
        const bool skipped = !sound && params_.k >= 0 && hasEndOfLines_ && findEndOfLine();
        if (skipped) reader_.repeatPreviousRow();
        reader_.row().appendTo(out, params_.blackIs1);
        ++rowsDone_;
        return sound || skipped;
    }

    bool findEndOfLine() {
        while (!bits_.exhausted() && nextTwelveBits() != fax::endOfLine.bits) bits_.drop(1);
        return !bits_.exhausted();
    }

    FaxParams params_;
    FaxReader reader_;
    FaxBits& bits_ = reader_.bits();
    int64_t rowsDone_ = 0;
    bool twoDimensional_;
    bool hasEndOfLines_ = false;
};

}  // namespace

StreamPtr QUFilterOpenCCITTFaxDecode(StreamPtr source, const FaxParams& params, bool exactRead) {
    if (!FaxRow::isValidWidth(params.columns)) return nullptr;
    return std::make_unique<FaxDecoder>(std::move(source), params, exactRead);
}

}  // namespace nimbrel
