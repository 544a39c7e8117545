// Reporting to a host's progress monitor.
#pragma once

#include <nimbrel/document.h>

#include "support/error.h"

namespace nimbrel {

/// Begins a monitor, which may be null, and at the end of its scope fills and ends it, also after a failure.
class Progress {
public:
    Progress(const QDProgressMonitor* monitor, void* clientData, int32_t duration)
        : monitor_(monitor ? *monitor : QDProgressMonitor{}), clientData_(clientData), duration_(duration) {
        if (monitor_.begin) monitor_.begin(clientData_);
        if (monitor_.setDuration) monitor_.setDuration(duration, clientData_);
        set(0);
    }

    ~Progress() {
        attempt([&] {
            set(duration_);
            if (monitor_.end) monitor_.end(clientData_);
        });
    }

    Progress(const Progress&) = delete;
    Progress& operator=(const Progress&) = delete;

    void set(int32_t value) const {
        if (monitor_.setCurrentValue) monitor_.setCurrentValue(value, clientData_);
    }

private:
    QDProgressMonitor monitor_;
    void* clientData_;
    int32_t duration_;
};

}  // namespace nimbrel
