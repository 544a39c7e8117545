#pragma once

#include "platform/system.h"

namespace nimbrel::test {

/// While it lives, every look at the clock finds it a tenth of a second later.
struct RacingClock {
    RacingClock() {
        setTickSource([] {
            static uint32_t now = 0;
            return now += 100;
        });
    }
    ~RacingClock() { setTickSource(nullptr); }
};

}  // namespace nimbrel::test
