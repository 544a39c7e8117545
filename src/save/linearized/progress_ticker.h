#pragma once

#include "platform/system.h"
#include "save/save_job.h"

namespace nimbrel {

/// Shows that work of unknown length goes on, by a value that creeps up and starts over.
class ProgressTicker {
public:
    explicit ProgressTicker(const SaveJob& job)
        : job_(job), interval_(100 * ((QabDocGetObjCount(job.objects) + 6000) / 10000 + 1)) {}

    /// Throws when the host wants the save to stop.
    void tick() {
        job_.checkCancelled();
        const uint32_t now = QUGetTickCount();
        if (now - last_ <= interval_) return;
        job_.setProgress(std::exchange(value_, (value_ + 1) % 100));
        last_ = now;
    }

private:
    const SaveJob& job_;
    /// In milliseconds; longer for bigger documents.
    uint32_t interval_;
    uint32_t last_ = QUGetTickCount();
    int32_t value_ = 5;
};

}  // namespace nimbrel
