#pragma once

#include "platform/system.h"
#include "save/save_job.h"

namespace nimbrel {

/// Shows that work of unknown length goes on, by a value that creeps up and starts over.
class ProgressTicker {
public:
    explicit ProgressTicker(const SaveJob& job) : job_(job), interval_(intervalFor(QabDocGetObjCount(job.objects))) {}

    /// Throws when the host wants the save to stop.
    void tick() {
        job_.checkCancelled();
        const uint32_t now = QUGetTickCount();
        if (now - last_ <= interval_) return;
        job_.setProgress(std::exchange(value_, (value_ + 1) % 100));
        last_ = now;
    }

private:
    /// A tenth of a second, and about as much again for every 10,000 objects.
    static uint32_t intervalFor(uint32_t objectCount) { return 100 * ((objectCount + 6000) / 10000 + 1); }

    const SaveJob& job_;
    /// In milliseconds.
    uint32_t interval_;
    uint32_t last_ = QUGetTickCount();
    int32_t value_ = 5;
};

}  // namespace nimbrel
