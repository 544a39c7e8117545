// Bounds so low that a hostile file meets them soon.
#pragma once

#include <utility>

#include "support/call_bounds.h"

namespace nimbrel::test {

struct Allowance {
    int64_t milliseconds = 1'000'000;
    int64_t bytes = int64_t(1) << 40;
};

/// While one lives, each call on this thread may take no more than this.
class SmallBounds {
public:
    explicit SmallBounds(Allowance call)
        : before_(std::exchange(callLimits, {call.milliseconds * 1'000'000, 0, 0, call.bytes, 0, 0})) {}
    ~SmallBounds() { callLimits = before_; }
    SmallBounds(const SmallBounds&) = delete;
    SmallBounds& operator=(const SmallBounds&) = delete;

private:
    CallLimits before_;
};

/// Makes the rest of a call count that looks at no document.
inline void boundThisCall() { growBoundsWithFile(0); }

}  // namespace nimbrel::test
