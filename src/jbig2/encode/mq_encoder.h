// The arithmetic encoder of T.88 Annex E, and the integer coding of Annex A on top of it.
#pragma once

#include "jbig2/arithmetic_coding.h"
#include "jbig2/containers.h"

namespace nimbrel::jbig2 {

class JB2_MQ_Encoder {
public:
    /// The code stream is appended to `out`.
    explicit JB2_MQ_Encoder(Vector<uint8_t>& out) : out_(out) {}

    void encode(MQState& state, bool bit) {
        const MQTransition& transition = mqTransitions[state];
        started_ = true;
        a_ -= transition.qe;
        if (bit == (state & 1) && a_ >= half) {
            c_ += transition.qe;
        } else {
            encodeAndRenormalise(state, bit);
        }
    }

    /// The same as `count` calls of encode with one bit.
    void encodeRun(MQState& state, bool bit, uint64_t count);

    void encodeInteger(IntegerContexts& contexts, int64_t value) {
        encodeSigned(contexts, value < 0, value < 0 ? -value : value);
    }
    void encodeOutOfBand(IntegerContexts& contexts) { encodeSigned(contexts, /*negative=*/true, 0); }

    /// Ends the code stream. One in which nothing was coded stays empty.
    void finish();

private:
    static constexpr uint32_t half = 0x8000;

    void encodeAndRenormalise(MQState& state, bool bit);
    void encodeSigned(IntegerContexts& contexts, bool negative, uint64_t magnitude);
    void byteOut();
    void emit();

    Vector<uint8_t>& out_;
    uint32_t a_ = half, c_ = 0, countdown_ = 12;
    uint8_t byte_ = 0;
    bool started_ = false;
    bool beforeFirstByte_ = true;
};

/// Codes the numbers of symbols (IAID) in as many bits as their count needs.
class SymbolIdCoder {
public:
    SymbolIdCoder(uint32_t symbolCount, Memory memory);
    void encode(JB2_MQ_Encoder& encoder, uint32_t id);

private:
    int length_;
    Vector<MQState> contexts_;
};

}  // namespace nimbrel::jbig2
