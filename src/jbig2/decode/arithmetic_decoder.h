// The arithmetic decoder of T.88 Annex E, and the integers of Annex A on top of it.
#pragma once

#include <algorithm>
#include <optional>

#include "jbig2/arithmetic_coding.h"
#include "jbig2/containers.h"
#include "support/bytes.h"

namespace nimbrel::jbig2 {

/// Coded data, and whether they are known to lack their end.
struct CodedData {
    ByteView bytes;
    bool isCut = false;
};

class ArithmeticDecoder {
public:
    explicit ArithmeticDecoder(CodedData data);

    bool decode(MQState& state) { return Run(*this).decode(state); }

    /// The value of a field, or nothing for out of band.
    std::optional<int64_t> decodeInteger(IntegerContexts& contexts);

    /// Keeps the state of the decoder in registers through a loop over many pixels.
    class Run {
    public:
        explicit Run(ArithmeticDecoder& decoder) : decoder_(decoder), room_(decoder.room_) {}
        ~Run() { decoder_.room_ = room_; }
        Run(const Run&) = delete;
        Run& operator=(const Run&) = delete;

        bool decode(MQState& state) {
            const uint32_t qe = uint32_t{mqTransitions[state].qe} << 16;
            if (room_ < qe) [[unlikely]] {
                decoder_.room_ = room_;
                const bool bit = decoder_.decodeAndRenormalise(state);
                room_ = decoder_.room_;
                return bit;
            }
            room_ -= qe;
            return state & 1;
        }

        /// Takes `count` equal bits if they are sure to follow in one context.
        bool take(bool bit, MQState state, uint32_t count) {
            const uint64_t fall = uint64_t{mqTransitions[state].qe} * count << 16;
            if ((state & 1) != bit || room_ < fall) return false;
            room_ -= uint32_t(fall);
            return true;
        }

        /// Does so for as many groups of eight as it can, and returns their number.
        size_t takeBytes(bool bit, MQState state, size_t most) {
            const uint32_t qe = uint32_t{mqTransitions[state].qe} << 16;
            const size_t count = (state & 1) != bit ? 0 : std::min<size_t>(most, room_ / qe / 8);
            room_ -= uint32_t(8 * count * qe);
            return count;
        }

    private:
        ArithmeticDecoder& decoder_;
        uint32_t room_;
    };

private:
    bool decodeAndRenormalise(MQState& state);
    void readByte();
    void setRoom();

    CodedData data_;
    size_t position_ = 0;
    int shiftsLeft_ = 0;
    // The interval and the code within it, in the upper halves. As long as the more probable symbol follows, both fall
    // by the same amount, so only `room_` is kept up to date: how far they may yet fall before anything else happens.
    uint32_t interval_ = 0, code_ = 0;
    uint32_t roomAtStart_ = 0, room_ = 0;
};

}  // namespace nimbrel::jbig2
