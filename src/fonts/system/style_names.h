// The spellings of a font's name and style: "Arial Bold", "Arial,Bold", "Arial-Bold".
#pragma once

#include <string>

namespace nimbrel {

template <class Char>
std::basic_string<Char> withoutSpaces(std::basic_string<Char> name) {
    std::erase(name, ' ');
    return name;
}

/// Without a trailing " Regular".
std::string withoutRegular(std::string name);

/// "Times New Roman Bold Italic" becomes "TimesNewRoman,BoldItalic".
std::string YTFToPDFStyleName(std::string_view name);

/// `key` and `family` are without spaces and without the "@" that asks for vertical writing.
template <class Char>
struct StyleName {
    std::basic_string<Char> key;  ///< The family and the style run together: "ArialBold".
    std::basic_string<Char> family;
    bool bold = false;
    bool italic = false;
};

StyleName<char> YTFParseStyleName(std::string_view name);
/// The same, but that a space never sets a style apart.
StyleName<char16_t> YTFParseStyleNameW(std::u16string_view name);

/// Whether it is one of the CJK fonts that come with Windows, which files most often count on.
bool YTFIsStandardCJKName(std::string_view name);

}  // namespace nimbrel
