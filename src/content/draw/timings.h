// Where a draw has spent its time, for the debug log.
#pragma once

#include "platform/system.h"

namespace nimbrel {

/// Times are in milliseconds. That of a pattern includes the paths in its cell, which count again.
struct DrawTimings {
    /// A draw that nobody will report on does not look at the clock.
    bool wanted = false;

    int stroke = 0, fill = 0, pattern = 0, blend = 0;
    int imageBegin = 0, imageDraw = 0, imageCount = 0, inlineImageDraw = 0;
};

/// Adds the time of its scope to one of the counters.
class Stopwatch {
public:
    using Counter = int DrawTimings::*;

    Stopwatch(DrawTimings& timings, Counter counter)
        : total_(timings.wanted ? &(timings.*counter) : nullptr), start_(total_ ? QUGetTickCount() : 0) {}
    ~Stopwatch() {
        if (total_) *total_ += int(QUGetTickCount() - start_);
    }
    Stopwatch(const Stopwatch&) = delete;
    Stopwatch& operator=(const Stopwatch&) = delete;

private:
    int* const total_;
    const uint32_t start_;
};

}  // namespace nimbrel
