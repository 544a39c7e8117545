// Reporting to a host's progress monitor, and asking whether to go on.
#pragma once

#include <nimbrel/document.h>

#include "objects/idle_tick.h"
#include "support/error.h"

namespace nimbrel {

/// Begins a monitor, which may be null, and ends it at the end of its scope, also after a failure.
class Progress {
public:
    /// What the monitor shows when it ends.
    enum class End { Full, AsItStands };

    Progress(const QDProgressMonitor* monitor, void* clientData, int32_t duration, End end = End::Full)
        : monitor_(monitor ? *monitor : QDProgressMonitor{}), clientData_(clientData), duration_(duration), end_(end) {
        if (monitor_.begin) monitor_.begin(clientData_);
        if (monitor_.setDuration) monitor_.setDuration(duration, clientData_);
        set(0);
    }

    ~Progress() {
        attempt([&] {
            if (end_ == End::Full) set(duration_);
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
    End end_;
};

/// Asks a host's procedure, which may be null, whether to stop. Nothing else of the host's runs meanwhile.
inline bool isCancelled(QDCancelProc cancel, void* clientData) {
    if (!cancel) return false;
    ++QabIdleTickSuspensions;
    const ScopeExit resumeTicks([] { --QabIdleTickSuspensions; });
    return cancel(clientData);
}

}  // namespace nimbrel
