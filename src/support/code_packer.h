#pragma once

#include <cstdint>

namespace nimbrel {

/// Packs codes into bytes, most significant bit first.
class CodePacker {
public:
    /// Appends the low `length` bits of `code`, at most 24.
    void put(auto& out, uint32_t code, unsigned length) {
        bits_ = bits_ << length | code;
        for (count_ += length; count_ >= 8; count_ -= 8) out.push_back(static_cast<uint8_t>(bits_ >> (count_ - 8)));
    }

    /// Completes the last byte with zeros.
    void padToByte(auto& out) { put(out, 0, (8 - count_) % 8); }

private:
    uint32_t bits_ = 0;
    unsigned count_ = 0;
};

}  // namespace nimbrel
