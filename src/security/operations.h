// Sets of the operations that a permission request may name.
#pragma once

#include <nimbrel/security.h>

namespace nimbrel {

/// A set of operations, one bit for each.
using Operations = uint32_t;

template <class... Operation>
constexpr Operations of(Operation... operations) {
    return ((1u << operations) | ... | 0u);
}
constexpr Operations range(int first, int last) { return (2u << last) - (1u << first); }

constexpr Operations changing = range(QDPermOpAll, QDPermOpModify);

}  // namespace nimbrel
