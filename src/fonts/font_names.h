// The names under which the standard fonts are installed.
#pragma once

#include <nimbrel/types.h>

#include <string>

namespace nimbrel {

/// The installed font that a standard font, or one of its usual other spellings, stands for: Helvetica-Bold and
/// Arial-BoldMT both give "Arial,Bold". 0 for any other name.
QUAtom QDFontNormalizeStdName(QUAtom name);

/// The name without its first "MT" and then its first "PS".
std::string QDFontNameStripMTPS(std::string name);

}  // namespace nimbrel
