// Conversions between UTF-16, UTF-8 and the host code pages.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace nimbrel {

using CodePage = uint32_t;

namespace codePage {
inline constexpr CodePage Japanese = 932;
inline constexpr CodePage SimplifiedChinese = 936;
inline constexpr CodePage Korean = 949;
inline constexpr CodePage TraditionalChinese = 950;
inline constexpr CodePage Western = 1252;
inline constexpr CodePage Utf8 = 65001;

/// In the order of the bits of "CPT.Tab".
inline constexpr std::array<CodePage, 13> supported = {874,  932,  936,  949,  950,  1250, 1251,
                                                       1252, 1253, 1254, 1255, 1256, 1257};

constexpr bool isDoubleByte(CodePage page) {
    return page == Japanese || page == SimplifiedChinese || page == Korean || page == TraditionalChinese;
}
}  // namespace codePage

inline constexpr char16_t replacementCharacter = 0xFFFD;

constexpr bool isHighSurrogate(char32_t unit) { return unit >= 0xD800 && unit < 0xDC00; }
constexpr bool isLowSurrogate(char32_t unit) { return unit >= 0xDC00 && unit < 0xE000; }

/// The character that a high and a low surrogate stand for.
constexpr char32_t joinSurrogates(char32_t high, char32_t low) {
    return 0x10000 + ((high & 0x3FF) << 10 | (low & 0x3FF));
}

void appendUtf16(std::u16string& text, char32_t codePoint);
bool isValidUtf8(std::string_view bytes);
/// Bad sequences and lone surrogates become U+FFFD.
std::u16string fromUtf8(std::string_view bytes);
std::string toUtf8(std::u16string_view text);

/// The host's own code page: Western, unless a test has set another supported one.
CodePage QUGetACP();
void setHostCodePage(CodePage page);

/// One character's code: a byte, or two with the first in the high half. Nothing when the code page lacks it.
std::optional<uint16_t> encodeCharacter(CodePage page, char16_t unit);
std::optional<char16_t> decodeCharacter(CodePage page, uint16_t code);
/// Whether the byte starts a two-byte code.
bool isLeadByte(CodePage page, uint8_t byte);

/// These take UTF-8 and the supported code pages, and convert nothing for any other. What cannot be converted
/// becomes "?", or the given character.
std::u16string fromCodePage(CodePage page, std::string_view bytes);
std::string toCodePage(CodePage page, std::u16string_view text, char substitute = '?');

}  // namespace nimbrel
