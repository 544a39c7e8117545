// Packed samples, as sampled functions and mesh shadings hold them.
#pragma once

#include "support/bit_field.h"

namespace nimbrel {

/// The largest value of a field of that many bits; 0 for a width that ISO 32000-1 does not allow.
constexpr uint32_t QDFunctionSampleMax(int32_t bits) {
    for (const int32_t allowed : {1, 2, 4, 8, 12, 16, 24, 32})
        if (bits == allowed) return uint32_t((uint64_t{1} << bits) - 1);
    return 0;
}

}  // namespace nimbrel
