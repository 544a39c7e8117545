// The Unicode values of glyph names and of the WinAnsi characters.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace nimbrel {

/// The value of a name of the glyph list (ISO 32000-1, 9.10.2) or of the forms uniXXXX, uXXXX and UXXXX; else 0.
char16_t QDGlyphNameToUnicode(std::string_view name);

/// Also of a variant, such as "a.sc", and of a ligature, such as "f_f_i". Empty when any part is unknown.
std::u16string textOfGlyphName(std::string_view name);

/// The character of a byte in code page 1252. The five unassigned bytes stand for themselves.
char16_t winAnsiToUnicode(uint8_t code);

bool QDUnicodeIsWinAnsi(char16_t value);

}  // namespace nimbrel
