#pragma once

#include "support/call_bounds.h"

namespace nimbrel {

/// What `make` returns, to be kept for other calls. Fails if it has met a bound or a file that could not be read, even
/// where it went on without: the next call may find what is missing.
template <class Make>
auto complete(Make make) {
    const LossWatch making;
    auto made = make();
    making.check();
    return made;
}

}  // namespace nimbrel
