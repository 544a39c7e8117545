/*
 * Turns single binary decisions into an arithmetically coded byte stream, and builds signed
 * integers and symbol numbers out of such decisions. a_ is the width of the current interval and
 * c_ its lower end; coding narrows them, and renormalising shifts both left until a_ is at least
 * half again. byte_ lags one byte behind the output, because a carry out of c_ may still raise it.
 * finish has to come last, to flush what c_ and byte_ hold.
 */
#include "jbig2/encode/mq_encoder.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace nimbrel::jbig2 {
namespace {

constexpr uint32_t carryBit = 0x8000000;
constexpr uint8_t marker = 0xFF, endOfData = 0xAC;

}  // namespace

void JB2_MQ_Encoder::encodeAndRenormalise(MQState& state, bool bit) {
    const MQTransition& transition = mqTransitions[state];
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

void JB2_MQ_Encoder::encodeRun(MQState& state, bool bit, uint64_t count) {
    while (count > 0) {
        // Until the interval needs renormalising, each expected symbol only takes the same step off it.
        const uint32_t qe = mqTransitions[state].qe;
        // The last symbol of a stretch is left to encode, which may renormalise. With a_ at
        // 0x9000, qe at 0x400 and ten symbols to go, four steps bring a_ to 0x8000 and encode
        // takes the fifth.
        const auto steps = uint32_t((state & 1) != bit ? 0 : std::min<uint64_t>(count - 1, (a_ - half) / qe));
        a_ -= steps * qe;
        c_ += steps * qe;
        encode(state, bit);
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
    // Picks a value with many low one bits that still lies below the upper end of the interval.
    c_ |= 0xFFFF;
    if (c_ >= top) c_ -= half;
    for (int i = 0; i < 2; ++i) {
        c_ <<= countdown_;
        byteOut();
    }
    // The end marker brings its own 0xFF, so a pending one is dropped.
    if (byte_ != marker) emit();
    out_.insert(out_.end(), {marker, endOfData});
}

void JB2_MQ_Encoder::encodeSigned(IntegerContexts& contexts, bool negative, uint64_t magnitude) {
    unsigned previous = 1;
    const auto put = [&](bool bit) {
        encode(contexts[previous], bit);
        previous = nextIntegerContext(previous, bit);
    };
    put(negative);
    for (int bits : integerRangeBits) {
        const bool beyond = magnitude >> bits != 0;
        // The 32-bit range needs no prefix bit, as no wider one follows.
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
    // The leading 1 in previous keeps prefixes of different lengths apart: id 5 in three bits uses
    // contexts 1, 3 and 6.
    for (int shift = length_; shift-- > 0;) {
        const bool bit = id >> shift & 1;
        encoder.encode(contexts_[previous], bit);
        previous = previous << 1 | bit;
    }
}

}  // namespace nimbrel::jbig2
