// The bounds that keep a hostile file from exhausting time, stack or memory. Valid files stay well inside them.
#pragma once

#include <cstddef>
#include <cstdint>

namespace nimbrel::limit {

/// Arrays and dictionaries inside each other, and cabinets likewise.
inline constexpr int nesting = 512;

/// Any one buffer whose size a file dictates.
inline constexpr size_t bufferBytes = size_t(1) << 30;

}  // namespace nimbrel::limit
