// Fonts without accented letters show them as two glyphs: an accent, and the letter below it.
#pragma once

namespace nimbrel {

/// Whether the character is an accent that has a place of its own.
bool isSpacingAccent(char16_t unit);

/// The letter with the accent, such as "é" for "e" and "´"; 0 when there is no such character.
char16_t withAccent(char16_t letter, char16_t accent);

}  // namespace nimbrel
