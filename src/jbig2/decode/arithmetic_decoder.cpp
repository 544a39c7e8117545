#include "jbig2/decode/arithmetic_decoder.h"

#include <bit>

namespace nimbrel::jbig2 {
namespace {

constexpr uint32_t half = 0x80000000;
constexpr uint8_t marker = 0xFF, lastAfterMarker = 0x8F;

}  // namespace

ArithmeticDecoder::ArithmeticDecoder(CodedData data) : data_(data) {
    code_ = (data_.bytes.empty() ? marker : data_.bytes[0]) << 16;
    readByte();
    code_ <<= 7;
    shiftsLeft_ -= 7;
    interval_ = half;
    setRoom();
}

/// Moves on from the byte at `position_`. The end of the data, like a marker, stands for any number of ones.
void ArithmeticDecoder::readByte() {
    const size_t next = position_ + 1;
    require(next < data_.bytes.size() || !data_.isCut, error::BadObject);
    const uint8_t byte = next < data_.bytes.size() ? data_.bytes[next] : marker;
    const bool follows = position_ < data_.bytes.size() && data_.bytes[position_] == marker;
    if (position_ >= data_.bytes.size() || (follows && byte > lastAfterMarker)) {
        code_ += 0xFF00;
        shiftsLeft_ = 8;
        return;
    }
    // A spare bit after a marker byte takes up the encoder's carry.
    code_ += uint32_t{byte} << (follows ? 9 : 8);
    shiftsLeft_ = follows ? 7 : 8;
    position_ = next;
}

void ArithmeticDecoder::setRoom() { roomAtStart_ = room_ = std::min(code_, interval_ - half); }

bool ArithmeticDecoder::decodeAndRenormalise(MQState& state) {
    const MQTransition& transition = mqTransitions[state];
    const uint32_t qe = uint32_t{transition.qe} << 16;
    const uint32_t fallen = roomAtStart_ - room_;
    code_ -= fallen;
    interval_ -= fallen + qe;
    // The less probable symbol has the lower part, of the size qe, unless that is the larger one.
    const bool isLower = code_ < qe;
    const bool isMore = isLower == (interval_ < qe);
    if (isLower) {
        interval_ = qe;
    } else {
        code_ -= qe;
    }
    const bool bit = (state & 1) == isMore;
    state = isMore ? transition.afterMore : transition.afterLess;

    for (int shifts = std::countl_zero(interval_); shifts > 0;) {
        if (shiftsLeft_ == 0) readByte();
        const int step = std::min(shifts, shiftsLeft_);
        interval_ <<= step;
        code_ <<= step;
        shiftsLeft_ -= step;
        shifts -= step;
    }
    setRoom();
    return bit;
}

std::optional<int64_t> ArithmeticDecoder::decodeInteger(IntegerContexts& contexts) {
    unsigned context = 1;
    const auto take = [&] {
        const bool bit = decode(contexts[context]);
        context = nextIntegerContext(context, bit);
        return bit;
    };
    const bool isNegative = take();
    int64_t magnitude = 0;
    for (const int bits : integerRangeBits) {
        if (bits != 32 && take()) {
            magnitude += int64_t{1} << bits;
            continue;
        }
        uint32_t offset = 0;
        for (int i = 0; i < bits; ++i) offset = offset << 1 | take();
        magnitude += offset;
        break;
    }
    if (isNegative && magnitude == 0) return std::nullopt;
    return isNegative ? -magnitude : magnitude;
}

}  // namespace nimbrel::jbig2
