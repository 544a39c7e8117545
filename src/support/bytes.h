// Owned and borrowed bytes, and a bounds-checked reader of binary formats.
#pragma once

#include <bit>
#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "support/counted_memory.h"
#include "support/error.h"

namespace nimbrel {

using Bytes = CountedVector<uint8_t>;
using ByteView = std::span<const uint8_t>;

inline ByteView asBytes(std::string_view text) { return {reinterpret_cast<const uint8_t*>(text.data()), text.size()}; }
inline std::string_view asText(ByteView bytes) { return {reinterpret_cast<const char*>(bytes.data()), bytes.size()}; }

/// The value of a hexadecimal digit, or -1.
constexpr int hexDigitValue(int c) {
    if (c >= '0' && c <= '9') return c - '0';
    return (c | 0x20) >= 'a' && (c | 0x20) <= 'f' ? (c | 0x20) - 'a' + 10 : -1;
}

inline void appendBigEndian(auto& bytes, uint64_t value, int width) {
    while (width-- > 0) bytes.push_back(uint8_t(value >> 8 * width));
}

inline void appendLittleEndian(Bytes& bytes, uint64_t value, int width) {
    for (int i = 0; i < width; ++i) bytes.push_back(uint8_t(value >> 8 * i));
}

/// Reads numbers, and fails with the given code rather than leave its bytes.
template <std::endian Order>
class BasicByteReader {
public:
    BasicByteReader(ByteView bytes, QUErrorCode onOverrun) : bytes_(bytes), onOverrun_(onOverrun) {}

    size_t position() const { return position_; }
    size_t remaining() const { return bytes_.size() - position_; }
    ByteView rest() const { return bytes_.subspan(position_); }

    void seek(size_t position) {
        require(position <= bytes_.size(), onOverrun_);
        position_ = position;
    }
    void skip(size_t count) { take(count); }
    ByteView take(size_t count) {
        require(count <= remaining(), onOverrun_);
        return bytes_.subspan(std::exchange(position_, position_ + count), count);
    }

    uint32_t number(size_t width) {
        uint32_t value = 0;
        const ByteView bytes = take(width);
        for (size_t i = 0; i < width; ++i) value = value << 8 | bytes[Order == std::endian::big ? i : width - 1 - i];
        return value;
    }
    uint8_t u8() { return number(1); }
    uint16_t u16() { return number(2); }
    int16_t s16() { return int16_t(number(2)); }
    uint32_t u32() { return number(4); }

private:
    ByteView bytes_;
    size_t position_ = 0;
    QUErrorCode onOverrun_;
};

using ByteReader = BasicByteReader<std::endian::big>;
using LittleEndianReader = BasicByteReader<std::endian::little>;

}  // namespace nimbrel
