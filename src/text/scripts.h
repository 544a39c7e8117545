// The ranges of Unicode that words are found differently in.
#pragma once

#include <string>

namespace nimbrel {

/// Hebrew and Arabic.
constexpr bool isRightToLeft(char16_t unit) {
    constexpr char16_t thousandsSeparator = 0x066C, star = 0x066D;
    return (unit >= 0x0590 && unit <= 0x06FF && unit != thousandsSeparator && unit != star) ||
           (unit >= 0xFB50 && unit <= 0xFDFF) || (unit >= 0xFE70 && unit <= 0xFEFF);
}

/// Ideographs, full-width forms, and the private range of symbol fonts: text without spaces between its words.
constexpr bool isCJK(char16_t unit) {
    return (unit >= 0x4E00 && unit <= 0x9FFF) || (unit >= 0xF000 && unit <= 0xF0FF) || unit >= 0xFF00;
}

/// More widely: also kana, Hangul, and the punctuation that goes with them.
constexpr bool isEastAsian(char16_t unit) { return (unit >= 0x2E80 && unit < 0xD800) || unit >= 0xF000; }

/// From the en quad to the zero-width space.
constexpr bool isTypographicSpace(char16_t unit) { return unit >= 0x2000 && unit <= 0x200B; }

/// The one or two letters that an Arabic presentation form stands for; any other character stands for itself.
std::u16string withoutPresentationForm(char16_t unit);

}  // namespace nimbrel
