#pragma once

#include <cstdint>
#include <vector>

namespace nimbrel {

struct CodeRange {
    uint16_t first, last;
};

/// The codes of a language's code page whose widths are worth measuring: ASCII, and more for Japanese and Chinese.
std::vector<CodeRange> commonCodeRanges(uint32_t language);

}  // namespace nimbrel
