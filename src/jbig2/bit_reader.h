#pragma once

#include "support/bit_field.h"
#include "support/bytes.h"

namespace nimbrel::jbig2 {

/// Reads bits, most significant first, and fails with error::BadObject rather than leave its data.
class BitReader {
public:
    explicit BitReader(ByteView data) : data_(data) {}

    /// Bits beyond the data are 0.
    uint32_t peek(int count) const { return readBitField(data_, position_, count); }

    void skip(uint64_t count) {
        require(count <= 8 * uint64_t{data_.size()} - position_, error::BadObject);
        position_ += count;
    }

    uint32_t read(int count) {
        const uint32_t bits = peek(count);
        skip(count);
        return bits;
    }

    void alignToByte() { position_ = (position_ + 7) / 8 * 8; }

    /// Whole bytes, from the next one that nothing was read of.
    ByteView takeBytes(size_t count) {
        alignToByte();
        const size_t start = position_ / 8;
        require(count <= data_.size() - start, error::BadObject);
        position_ += 8 * uint64_t{count};
        return data_.subspan(start, count);
    }

private:
    ByteView data_;
    uint64_t position_ = 0;
};

}  // namespace nimbrel::jbig2
