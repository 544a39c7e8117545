// The names of fonts in documents, and the names under which the standard fonts are installed.
#pragma once

#include <nimbrel/types.h>

#include <string>
#include <string_view>

namespace nimbrel {

/// The installed font that a standard font, or one of its usual other spellings, stands for: Helvetica-Bold and
/// Arial-BoldMT both give "Arial,Bold". 0 for any other name.
QUAtom QDFontNormalizeStdName(QUAtom name);

/// How many letters stand before the plus sign in the name of a subset, as in "ABCDEF+Arial".
inline constexpr size_t subsetTagLength = 6;

constexpr bool hasSubsetTag(std::string_view name) {
    return name.size() > subsetTagLength && name[subsetTagLength] == '+';
}

/// The name without the tag and the plus sign of a subset.
constexpr std::string_view withoutSubsetTag(std::string_view name) {
    return hasSubsetTag(name) ? name.substr(subsetTagLength + 1) : name;
}

/// The name without its first "MT" and then its first "PS".
std::string QDFontNameStripMTPS(std::string name);

}  // namespace nimbrel
