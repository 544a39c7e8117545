// Text operations that must not depend on the host's locale.
#pragma once

#include <algorithm>
#include <string>
#include <string_view>

namespace nimbrel {

constexpr bool isDigit(int c) { return c >= '0' && c <= '9'; }
constexpr bool isAsciiLetter(int c) { return (c | 0x20) >= 'a' && (c | 0x20) <= 'z'; }
constexpr bool isAlphanumeric(int c) { return isDigit(c) || isAsciiLetter(c); }

/// True for an empty text too.
inline bool allDigits(std::string_view text) { return std::ranges::all_of(text, isDigit); }

inline std::string lowerAscii(std::string_view text) {
    std::string lower(text);
    for (char& c : lower)
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    return lower;
}

inline bool isAscii(std::string_view text) {
    return std::ranges::all_of(text, [](unsigned char c) { return c < 0x80; });
}

inline bool contains(std::string_view text, std::string_view part) { return text.find(part) != text.npos; }

}  // namespace nimbrel
