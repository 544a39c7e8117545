// Reading the rows of fax data (ITU-T T.4 and T.6), whatever frames them.
#pragma once

#include <algorithm>
#include <optional>

#include "support/fax_row.h"
#include "support/files/stream.h"

namespace nimbrel {

/// Reads bits, most significant first. Beyond the end of the data they are zeros.
class FaxBits {
public:
    explicit FaxBits(Stream& source) : source_(source) {}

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

class FaxReader {
public:
    FaxReader(Stream& source, int32_t columns) : columns_(columns), bits_(source), row_(columns), reference_(columns) {}

    /// For what stands between the rows.
    FaxBits& bits() { return bits_; }

    /// Decodes the next row as far as it can be read. False after a coding error.
    bool readRow(bool twoDimensional);

    /// Puts the row before the last one in its place.
    void repeatPreviousRow() { std::swap(row_, reference_); }

    /// The row that was read last.
    const FaxRow& row() const { return reference_; }

private:
    bool readOneDimensional();
    bool readTwoDimensional();
    bool readRun();
    std::optional<int32_t> readRunEnd();
    void changeColourAt(int32_t position);

    int32_t columns_;
    FaxBits bits_;
    FaxRow row_;
    FaxRow reference_;
    int32_t a0_ = -1;
};

}  // namespace nimbrel
