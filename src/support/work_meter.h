// For work that has a share of a budget to itself, and must know how much of that it has used.
#pragma once

#include <cstdint>

namespace nimbrel {

/// What the calling thread may still spend.
int64_t workLeft() noexcept;

}  // namespace nimbrel
