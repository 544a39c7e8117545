// The programs of the multiple-master substitutes, which a host may supply as files or in an archive.
#pragma once

#include <string>

#include "support/bytes.h"

namespace nimbrel {

/// Reads the file `name` of the fonts folder. When that is missing it takes the entry of that name from "back.dat",
/// and leaves it as a file for the next start. Empty when there is neither.
Bytes readSubstituteProgram(const std::string& fontsFolder, const std::string& name);

}  // namespace nimbrel
