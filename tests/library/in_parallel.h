// Work on several threads at once.
#pragma once

#include <latch>
#include <thread>

#include "common/testing.h"

namespace nimbrel::test {

constexpr int threadCount = 4;

/// Runs `work(index)` on all threads, which start together so that they meet in whatever is set up on first use.
void inParallel(const auto& work) {
    std::latch start(threadCount);
    std::vector<std::jthread> threads;
    for (int index = 0; index < threadCount; ++index)
        threads.emplace_back([&, index] {
            start.arrive_and_wait();
            EXPECT_RAISES(0, work(index));
        });
}

}  // namespace nimbrel::test
