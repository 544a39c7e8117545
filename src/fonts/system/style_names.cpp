/*
 * Splits a font name into family and style, or rewrites it in the comma form, with one shared
 * table of suffix spellings. The table is searched from its start and the first hit wins, so a
 * longer spelling has to stand before a shorter one that it contains. Both parsers prepare the
 * spaces in their own way and then hand the name to the same template.
 */
#include "fonts/system/style_names.h"

#include <algorithm>

namespace nimbrel {
namespace {

struct StyleSuffix {
    std::string_view spelling, inKey;
};

/// In the order in which they are looked for.
constexpr StyleSuffix styleSuffixes[] = {
    {",Bold,Italic", "BoldItalic"},
    {",BoldItalic", "BoldItalic"},
    {"-BoldItalic", "BoldItalic"},
    {" Bold Italic", "BoldItalic"},
    {",Bold", "Bold"},
    {"-Bold", "Bold"},
    {" Bold", "Bold"},
    {",Italic", "Italic"},
    {"-Italic", "Italic"},
    {" Italic", "Italic"},
    {"-Roman", "Roman"},
};

template <class Char>
StyleName<Char> parseStyleName(std::basic_string<Char> name) {
    const auto widened = [](std::string_view text) { return std::basic_string<Char>(text.begin(), text.end()); };
    if (name.starts_with('@')) name.erase(0, 1);
    for (const auto& [spelling, inKey] : styleSuffixes) {
        // A hit anywhere counts, and what follows it is dropped: "Arial,BoldMT" gives the family
        // "Arial" and the key "ArialBold".
        const size_t position = name.find(widened(spelling));
        if (position == name.npos) continue;
        const auto family = withoutSpaces(name.substr(0, position));
        return {family + widened(inKey), family, inKey.starts_with("Bold"), inKey.ends_with("Italic")};
    }
    // A trailing "Regular" stays in the key but leaves the family, and both flags keep their
    // default of false. A name that is only "Regular" stays whole.
    const auto key = withoutSpaces(name), regular = widened("Regular");
    return {key,
            key.size() > regular.size() && key.ends_with(regular) ? key.substr(0, key.size() - regular.size()) : key};
}

}  // namespace

std::string withoutRegular(std::string name) {
    constexpr std::string_view regular = " Regular";
    if (name.size() > regular.size() && name.ends_with(regular)) name.resize(name.size() - regular.size());
    return name;
}

std::string YTFToPDFStyleName(std::string_view name) {
    // Only a spelling that begins with a space and ends the name is rewritten, so "Arial,Bold"
    // passes through with nothing but its spaces removed.
    for (const auto& [spelling, inKey] : styleSuffixes)
        if (spelling.starts_with(' ') && name.ends_with(spelling))
            return withoutSpaces(std::string(name.substr(0, name.size() - spelling.size()))) + "," + std::string(inKey);
    return withoutSpaces(std::string(name));
}

StyleName<char> YTFParseStyleName(std::string_view name) {
    // The spaces have to survive here, since the table's entries for this form begin with one.
    const bool styleAfterSpace = name.find(" Bold") != name.npos || name.find(" Italic") != name.npos;
    return parseStyleName(styleAfterSpace ? std::string(name) : withoutSpaces(std::string(name)));
}

StyleName<char16_t> YTFParseStyleNameW(std::u16string_view name) {
    return parseStyleName(withoutSpaces(std::u16string(name)));
}

// The match is exact, spaces and case included.
bool YTFIsStandardCJKName(std::string_view name) {
    constexpr std::string_view names[] = {"Gungsuh",   "GungsuhChe", "Batang",    "BatangChe",         "Gulim",
                                          "GulimChe",  "Dotum",      "DotumChe",  "MingLiU",           "PMingLiU",
                                          "MS Mincho", "MS PMincho", "MS Gothic", "MS PGothic",        "SimSun",
                                          "FangSong",  "SimHei",     "KaiTi",     "Microsoft JhengHei"};
    return std::ranges::count(names, name) != 0;
}

}  // namespace nimbrel
