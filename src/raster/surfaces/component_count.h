#pragma once

#include <cstddef>
#include <type_traits>

namespace nimbrel {

/// Calls `body` with the number of components: as a constant for the common ones, so that its loops are unrolled.
template <class Body>
void withComponentCount(size_t count, Body body) {
    switch (count) {
        case 1: return body(std::integral_constant<size_t, 1>());
        case 3: return body(std::integral_constant<size_t, 3>());
        case 4: return body(std::integral_constant<size_t, 4>());
        default: return body(count);
    }
}

}  // namespace nimbrel
