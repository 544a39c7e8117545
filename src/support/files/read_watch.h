// Tells afterwards whether a file could be read, for work that goes through code which takes any failure for damage.
#pragma once

#include <nimbrel/files.h>

#include "support/error.h"

namespace nimbrel {

constexpr bool isReadFailure(QUErrorCode code) { return code == error::FileIO || code == error::TempFileOpen; }

/// Whether a failure says nothing about what the file holds: it is that of a bound, of reading the file, or of making a
/// temporary one. The next call may do better, so nothing that was made meanwhile may be kept for it.
constexpr bool isPassing(QUErrorCode code) {
    return isBound(code) || isReadFailure(code) || code == error::FileTimeout;
}

class ReadWatch {
public:
    /// The file may be null, and must stay open while `failure` is asked for.
    explicit ReadWatch(QUFile file);

    /// The error of the last readFileAt that failed since this was made; 0 if none did. It counts as one that something
    /// has not arrived yet, which a caller will wait for (see waitingUnlocked).
    QUErrorCode failure() const;

private:
    QUFile file_;
    uint32_t failuresBefore_;
};

}  // namespace nimbrel
