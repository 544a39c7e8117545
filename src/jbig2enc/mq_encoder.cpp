#include "jbig2enc/mq_encoder.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace nimbrel::jbig2 {
namespace {

struct Estimate {
    uint16_t qe;
    uint8_t nextIfMore, nextIfLess, exchange;
};

// Table E.1.
constexpr Estimate estimates[47] = {
    {0x5601, 1, 1, 1},   {0x3401, 2, 6, 0},   {0x1801, 3, 9, 0},   {0x0AC1, 4, 12, 0},  {0x0521, 5, 29, 0},
    {0x0221, 38, 33, 0}, {0x5601, 7, 6, 1},   {0x5401, 8, 14, 0},  {0x4801, 9, 14, 0},  {0x3801, 10, 14, 0},
    {0x3001, 11, 17, 0}, {0x2401, 12, 18, 0}, {0x1C01, 13, 20, 0}, {0x1601, 29, 21, 0}, {0x5601, 15, 14, 1},
    {0x5401, 16, 14, 0}, {0x5101, 17, 15, 0}, {0x4801, 18, 16, 0}, {0x3801, 19, 17, 0}, {0x3401, 20, 18, 0},
    {0x3001, 21, 19, 0}, {0x2801, 22, 19, 0}, {0x2401, 23, 20, 0}, {0x2201, 24, 21, 0}, {0x1C01, 25, 22, 0},
    {0x1801, 26, 23, 0}, {0x1601, 27, 24, 0}, {0x1401, 28, 25, 0}, {0x1201, 29, 26, 0}, {0x1101, 30, 27, 0},
    {0x0AC1, 31, 28, 0}, {0x09C1, 32, 29, 0}, {0x08A1, 33, 30, 0}, {0x0521, 34, 31, 0}, {0x0441, 35, 32, 0},
    {0x02A1, 36, 33, 0}, {0x0221, 37, 34, 0}, {0x0141, 38, 35, 0}, {0x0111, 39, 36, 0}, {0x0085, 40, 37, 0},
    {0x0049, 41, 38, 0}, {0x0025, 42, 39, 0}, {0x0015, 43, 40, 0}, {0x0009, 44, 41, 0}, {0x0005, 45, 42, 0},
    {0x0001, 45, 43, 0}, {0x5601, 46, 46, 0}};

// Table A.1: each range follows the one before, and has one more leading 1 in its prefix.
constexpr int integerRangeBits[] = {2, 4, 6, 8, 12, 32};

constexpr uint32_t carryBit = 0x8000000;
constexpr uint8_t marker = 0xFF, endOfData = 0xAC;

}  // namespace

constinit const std::array<JB2_MQ_Encoder::Transition, 94> JB2_MQ_Encoder::transitions = [] {
    std::array<Transition, 94> table{};
    for (unsigned state = 0; state < table.size(); ++state) {
        const Estimate& row = estimates[state / 2];
        const unsigned more = state & 1;
        table[state] = {row.qe, MQState(2 * row.nextIfMore + more),
                        MQState(2 * row.nextIfLess + (more ^ row.exchange))};
    }
    return table;
}();

void JB2_MQ_Encoder::encodeAndRenormalise(MQState& state, bool bit) {
    const Transition& transition = transitions[state];
    const bool isMore = bit == (state & 1);
    // The more probable symbol gets the larger sub-interval, whichever that is.
    if (isMore == (a_ < transition.qe)) {
        a_ = transition.qe;
    } else {
        c_ += transition.qe;
    }
    state = isMore ? transition.afterMore : transition.afterLess;
    do {
        a_ <<= 1;
        c_ <<= 1;
        if (--countdown_ == 0) byteOut();
    } while (a_ < half);
}

void JB2_MQ_Encoder::encodeZeros(MQState& state, uint64_t count) {
    while (count > 0) {
        // Until the interval needs renormalising, each expected symbol only takes the same step off it.
        const uint32_t qe = transitions[state].qe;
        const auto steps = uint32_t(state & 1 ? 0 : std::min<uint64_t>(count - 1, (a_ - half) / qe));
        a_ -= steps * qe;
        c_ += steps * qe;
        encode(state, /*bit=*/false);
        count -= steps + 1;
    }
}

void JB2_MQ_Encoder::emit() {
    if (!std::exchange(beforeFirstByte_, false)) out_.push_back(byte_);
}

void JB2_MQ_Encoder::byteOut() {
    if (byte_ != marker && c_ >= carryBit) {
        ++byte_;
        c_ -= carryBit;
    }
    emit();
    // After a marker byte a spare bit takes up any carry.
    countdown_ = byte_ == marker ? 7 : 8;
    const int kept = 27 - countdown_;
    byte_ = uint8_t(c_ >> kept);
    c_ &= (1u << kept) - 1;
}

void JB2_MQ_Encoder::finish() {
    if (!started_) return;
    const uint32_t top = c_ + a_;
    c_ |= 0xFFFF;
    if (c_ >= top) c_ -= half;
    for (int i = 0; i < 2; ++i) {
        c_ <<= countdown_;
        byteOut();
    }
    if (byte_ != marker) emit();
    out_.insert(out_.end(), {marker, endOfData});
}

void JB2_MQ_Encoder::encodeSigned(IntegerContexts& contexts, bool negative, uint64_t magnitude) {
    unsigned previous = 1;
    const auto put = [&](bool bit) {
        encode(contexts[previous], bit);
        previous = previous < 256 ? previous << 1 | bit : ((previous << 1 | bit) & 511) | 256;
    };
    put(negative);
    for (int bits : integerRangeBits) {
        const bool beyond = magnitude >> bits != 0;
        if (bits != 32) put(beyond);
        if (!beyond) {
            while (bits-- > 0) put(magnitude >> bits & 1);
            return;
        }
        magnitude -= uint64_t(1) << bits;
    }
}

SymbolIdCoder::SymbolIdCoder(uint32_t symbolCount, Memory memory)
    : length_(symbolCount > 1 ? std::bit_width(symbolCount - 1) : 0), contexts_(size_t(1) << length_, memory) {}

void SymbolIdCoder::encode(JB2_MQ_Encoder& encoder, uint32_t id) {
    size_t previous = 1;
    for (int shift = length_; shift-- > 0;) {
        const bool bit = id >> shift & 1;
        encoder.encode(contexts_[previous], bit);
        previous = previous << 1 | bit;
    }
}

}  // namespace nimbrel::jbig2
