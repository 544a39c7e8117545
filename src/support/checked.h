// Arithmetic on numbers that come from a file.
#pragma once

#include <concepts>
#include <limits>

#include "support/error.h"
#include "support/limits.h"

namespace nimbrel {

/// The product of the factors as a buffer's size. Fails with out of memory for a negative factor, an overflow or a
/// result above limit::bufferBytes.
template <std::integral... Factor>
size_t checkedSize(Factor... factors) {
    size_t size = 1;
    const bool invalid = ((std::cmp_less(factors, 0) || __builtin_mul_overflow(size, factors, &size)) || ...);
    require(!invalid && size <= limit::bufferBytes, error::OutOfMemory);
    return size;
}

/// Cuts towards zero and holds the result inside the range of Int. Not-a-number gives 0.
template <std::integral Int = int32_t, std::floating_point Real>
constexpr Int saturate(Real value) {
    using Range = std::numeric_limits<Int>;
    if (value >= Real(Range::max())) return Range::max();
    if (value <= Real(Range::min())) return Range::min();
    return value == value ? Int(value) : 0;
}

/// Counts one level of a recursion for its scope, and fails beyond the limit.
class DepthGuard {
public:
    DepthGuard(int& depth, int limit, QUErrorCode code = error::TooComplex) : depth_(depth) {
        require(depth < limit, code);
        ++depth_;
    }
    ~DepthGuard() { --depth_; }
    DepthGuard(const DepthGuard&) = delete;
    DepthGuard& operator=(const DepthGuard&) = delete;

private:
    int& depth_;
};

}  // namespace nimbrel
