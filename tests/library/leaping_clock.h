#pragma once

#include <atomic>

namespace nimbrel::test {

/// By how much the clocks of this program are ahead.
extern std::atomic<int64_t> secondsAhead;

}  // namespace nimbrel::test
