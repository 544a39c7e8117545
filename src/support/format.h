// Numbers as text, the same in every locale.
#pragma once

#include <string>

namespace nimbrel {

/// printf into a string, always in the "C" locale.
[[gnu::format(printf, 1, 2)]] std::string formatted(const char* format, ...);

}  // namespace nimbrel
