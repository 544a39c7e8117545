// Words in memory, in either byte order.
#pragma once

#include <cstddef>
#include <cstdint>

namespace nimbrel::words {

// Reading byte by byte works at any alignment and on hosts of either byte order. The bytes 12 34
// 56 78 give 0x12345678 here and 0x78563412 in loadLittle.
template <class Word>
Word loadBig(const uint8_t* bytes) {
    Word word = 0;
#pragma GCC unroll 8
    // The byte is widened to Word before the shift, as a 64-bit word needs shifts of up to 56.
    for (size_t i = 0; i < sizeof(Word); ++i) word |= Word{bytes[i]} << 8 * (sizeof(Word) - 1 - i);
    return word;
}

template <class Word>
Word loadLittle(const uint8_t* bytes) {
    Word word = 0;
#pragma GCC unroll 8
    for (size_t i = 0; i < sizeof(Word); ++i) word |= Word{bytes[i]} << 8 * i;
    return word;
}

// The cast keeps the low 8 bits of the shifted word.
template <class Word>
void storeBig(uint8_t* bytes, Word word) {
#pragma GCC unroll 8
    for (size_t i = 0; i < sizeof(Word); ++i) bytes[i] = static_cast<uint8_t>(word >> 8 * (sizeof(Word) - 1 - i));
}

template <class Word>
void storeLittle(uint8_t* bytes, Word word) {
#pragma GCC unroll 8
    for (size_t i = 0; i < sizeof(Word); ++i) bytes[i] = static_cast<uint8_t>(word >> 8 * i);
}

}  // namespace nimbrel::words
