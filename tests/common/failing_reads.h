// A host's file system on which a chosen read fails.
#pragma once

#include <nimbrel/files.h>

namespace nimbrel::test {

/// The read at 0 of the countdown fails, and all others go on.
struct FailingReads : QUFileSysRec {
    FailingReads() : QUFileSysRec(*QUGetDefaultFileSys()) {
        read = [](void* buffer, int32_t size, int32_t count, QUMDFile handle, QUErrorCode* error) {
            return countdown-- == 0 ? -1 : QUGetDefaultFileSys()->read(buffer, size, count, handle, error);
        };
    }
    static inline int countdown = -1;
};

}  // namespace nimbrel::test
