// The character classes and escapes of PDF syntax (ISO 32000-1, 7.2.2 and 7.3).
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <string_view>

#include "support/ascii.h"
#include "support/bytes.h"

namespace nimbrel {

enum class ByteClass : uint8_t { Regular, Delimiter, Whitespace };

inline constexpr std::array<ByteClass, 256> byteClasses = [] {
    std::array<ByteClass, 256> classes{};
    for (uint8_t byte : {'\0', '\t', '\n', '\f', '\r', ' '}) classes[byte] = ByteClass::Whitespace;
    for (uint8_t byte : std::string_view("%()/<>[]{}")) classes[byte] = ByteClass::Delimiter;
    return classes;
}();

constexpr bool isWhitespace(uint8_t byte) { return byteClasses[byte] == ByteClass::Whitespace; }
constexpr bool isDelimiter(uint8_t byte) { return byteClasses[byte] == ByteClass::Delimiter; }
constexpr bool isRegular(uint8_t byte) { return byteClasses[byte] == ByteClass::Regular; }
constexpr bool isLineEnd(int byte) { return byte == '\r' || byte == '\n'; }

/// 0 to 15, or -1 for a byte that is no hexadecimal digit.
constexpr int QabHexDigitValue(int byte) { return hexDigitValue(byte); }

/// Decodes the #xx escapes of a name in place and returns the new length. Any other # stays.
constexpr size_t QabNameDecodeEscapes(char* text, size_t length) {
    size_t decoded = 0;
    for (size_t i = 0; i < length; ++i) {
        bool mayEscape = text[i] == '#' && i + 2 < length;
        int high = mayEscape ? QabHexDigitValue(text[i + 1]) : -1;
        int low = mayEscape ? QabHexDigitValue(text[i + 2]) : -1;
        if (high >= 0 && low >= 0) {
            text[decoded++] = static_cast<char>(high * 16 + low);
            i += 2;
        } else {
            text[decoded++] = text[i];
        }
    }
    return decoded;
}

}  // namespace nimbrel
