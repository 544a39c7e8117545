// The ranges of Unicode that words are found differently in.
#pragma once

#include <string>

namespace nimbrel {

constexpr bool isWithin(char16_t unit, char16_t first, char16_t last) { return unit >= first && unit <= last; }

/// The Arabic and Persian digits, and the signs that go with them. Numbers run from left to right in these scripts too.
constexpr bool isArabicNumeral(char16_t unit) {
    return isWithin(unit, 0x0660, 0x066D) || isWithin(unit, 0x06F0, 0x06F9);
}

/// Hebrew and Arabic.
constexpr bool isRightToLeft(char16_t unit) {
    const bool inMainBlocks = isWithin(unit, 0x0590, 0x06FF) && !isArabicNumeral(unit);
    const bool isPresentationForm = isWithin(unit, 0xFB50, 0xFDFF) || isWithin(unit, 0xFE70, 0xFEFC);
    return inMainBlocks || isPresentationForm;
}

/// Ideographs, full-width forms, and the private range of symbol fonts: text without spaces between its words.
constexpr bool isCJK(char16_t unit) {
    return isWithin(unit, 0x4E00, 0x9FFF) || isWithin(unit, 0xF000, 0xF0FF) || unit >= 0xFF00;
}

/// Kana, Hangul, ideographs, the punctuation that goes with them, and the first units of the ideographs beyond the
/// first 65536 characters; no symbols.
constexpr bool isEastAsian(char16_t unit) {
    const bool isCompatibilityForm = isWithin(unit, 0xF900, 0xFAFF) || isWithin(unit, 0xFE30, 0xFE4F);
    const bool isWideForm = isWithin(unit, 0xFF00, 0xFFEF);
    return isWithin(unit, 0x2E80, 0xD7FF) || isWithin(unit, 0xD840, 0xD8BF) || isCompatibilityForm || isWideForm;
}

/// From the en quad to the zero-width space.
constexpr bool isTypographicSpace(char16_t unit) { return isWithin(unit, 0x2000, 0x200B); }

/// The one or two letters that an Arabic presentation form stands for; any other character stands for itself.
std::u16string withoutPresentationForm(char16_t unit);

}  // namespace nimbrel
