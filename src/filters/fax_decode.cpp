// CCITTFaxDecode: Group 3 and Group 4 data (ITU-T T.4 and T.6).
#include <array>
#include <optional>

#include "filters/fax.h"
#include "filters/stage.h"
#include "support/fax_codes.h"
#include "support/fax_row.h"

namespace nimbrel {
namespace {

/// Reads bits, most significant first. Beyond the end of the data they are zeros.
class BitSource {
public:
    explicit BitSource(Stream& source) : source_(source) {}

    uint32_t peek(int length) {
        if (count_ < length) [[unlikely]]
            refill(length);
        return uint32_t(bits_ >> (capacity - length));
    }

    void drop(int length) {
        bits_ <<= length;
        count_ = std::max(count_ - length, 0);
    }

    bool take() {
        const bool bit = peek(1);
        drop(1);
        return bit;
    }

    bool exhausted() { return peek(1) == 0 && count_ == 0; }
    void alignToByte() { drop(count_ % 8); }

    /// Puts the whole bytes that were read ahead back into the source.
    void returnUnusedBytes() {
        for (; count_ >= 8; count_ -= 8) source_.unget(uint8_t(bits_ >> (capacity - count_)));
        bits_ &= ~(UINT64_MAX >> count_);
    }

private:
    static constexpr int capacity = 64;

    // Moves on to the source's next block only when it must, as bytes can be returned only to the current one.
    void refill(int needed) {
        while (count_ < needed) {
            ByteView block;
            attempt([&] { block = source_.peek(); });
            if (block.empty()) return;
            block = block.first(std::min<size_t>(block.size(), (capacity - count_) / 8));
            for (const uint8_t byte : block) {
                count_ += 8;
                bits_ |= uint64_t{byte} << (capacity - count_);
            }
            source_.consume(block.size());
        }
    }

    Stream& source_;
    uint64_t bits_ = 0;
    int count_ = 0;
};

/// Maps the next `Width` bits to the value of the code that they start with.
template <int Width>
class CodeTable {
public:
    static constexpr int invalid = -1;

    constexpr void add(fax::Code code, int value) {
        const int spare = Width - code.length;
        for (int rest = 0; rest < 1 << spare; ++rest)
            entries_[code.bits << spare | rest] = uint16_t(value << lengthBits | code.length);
    }

    /// Takes one code, or nothing when the bits are none.
    int read(BitSource& bits) const {
        const uint16_t entry = entries_[bits.peek(Width)];
        bits.drop(entry & ((1 << lengthBits) - 1));
        return entry == 0 ? invalid : entry >> lengthBits;
    }

private:
    static constexpr int lengthBits = 4;

    std::array<uint16_t, 1 << Width> entries_{};
};

using RunTable = CodeTable<13>;

constexpr RunTable makeRunTable(bool black) {
    RunTable table;
    for (uint32_t run = 0; run <= fax::longestMakeUp; run += run < fax::makeUpStep ? 1 : fax::makeUpStep)
        table.add(fax::runCode(black, run), run);
    return table;
}

constexpr RunTable whiteRuns = makeRunTable(/*black=*/false);
constexpr RunTable blackRuns = makeRunTable(/*black=*/true);

// The values below these are the indices of the vertical modes.
constexpr int passMode = std::size(fax::verticalModes);
constexpr int horizontalMode = passMode + 1;

constexpr auto modes = [] {
    CodeTable<7> table;
    for (int mode = 0; mode < passMode; ++mode) table.add(fax::verticalModes[mode], mode);
    table.add(fax::passMode, passMode);
    table.add(fax::horizontalMode, horizontalMode);
    return table;
}();

class FaxDecoder final : public FilterStage {
public:
    FaxDecoder(StreamPtr input, const FaxParams& params, bool exactRead)
        : FilterStage(std::move(input)),
          params_(params),
          readAhead_(exactRead ? 1 : portionSize),
          bits_(source()),
          row_(params.columns),
          reference_(params.columns),
          twoDimensional_(params.k < 0) {}

private:
    bool advance(Bytes& out) override {
        bool more = rowsDone_ != 0 || findFirstRow();
        while (more && out.size() < readAhead_) more = decodeRow(out) && findNextRow();
        bits_.returnUnusedBytes();
        return more;
    }

    bool findFirstRow() {
        while (params_.endOfLine && !bits_.exhausted() && nextTwelveBits() != fax::endOfLine.bits) bits_.drop(1);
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

    /// Delivers a row as far as it can be decoded. False after a coding error.
    bool decodeRow(Bytes& out) {
        row_.clear();
        a0_ = -1;
        const bool complete = twoDimensional_ ? decodeTwoDimensional() : decodeOneDimensional();
        if (row_.endsBlack()) row_.changeAt(a0_);
        row_.close();
        row_.appendTo(out, params_.blackIs1);
        std::swap(row_, reference_);
        ++rowsDone_;
        return complete || atEndOfLine();
    }

    bool decodeOneDimensional() {
        while (a0_ < params_.columns) {
            const auto end = readRunEnd();
            if (!end || *end > params_.columns) return false;
            changeColourAt(*end);
        }
        return true;
    }

    bool decodeTwoDimensional() {
        FaxRow::Cursor above(reference_);
        while (a0_ < params_.columns) {
            const int mode = modes.read(bits_);
            if (mode == modes.invalid) return false;
            if (mode == horizontalMode) {
                if (!decodeRun() || !decodeRun()) return false;
                continue;
            }
            const int32_t* b = above.changeAfter(a0_, row_.endsBlack());
            if (mode == passMode) {
                a0_ = b[1];
            } else {
                changeColourAt(b[0] + mode - fax::maxVerticalOffset);
            }
        }
        return true;
    }

    bool decodeRun() {
        const auto end = readRunEnd();
        if (end) changeColourAt(*end);
        return end.has_value();
    }

    /// Reads a run of the current colour. An end beyond the row is only sure to be beyond it.
    std::optional<int32_t> readRunEnd() {
        const RunTable& runs = row_.endsBlack() ? blackRuns : whiteRuns;
        for (int32_t end = std::max(a0_, 0);;) {
            const int length = runs.read(bits_);
            if (length == runs.invalid) return std::nullopt;
            end = std::min(end + length, params_.columns + 1);
            if (length < int(fax::makeUpStep)) return end;
        }
    }

    void changeColourAt(int32_t position) {
        a0_ = std::clamp(position, std::max(a0_, 0), params_.columns);
        row_.changeAt(a0_);
    }

    FaxParams params_;
    size_t readAhead_;
    BitSource bits_;
    FaxRow row_;
    FaxRow reference_;
    int32_t a0_ = -1;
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
