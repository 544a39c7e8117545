// Notices objects that could not be loaded. They look like objects that do not exist, so a copy would leave them out.
#pragma once

#include "objects/document_record.h"
#include "support/call_bounds.h"
#include "support/files/read_watch.h"

namespace nimbrel {

class LoadWatch {
public:
    explicit LoadWatch(const QabDocRec& doc) : reads_(doc.source) {}

    bool failed() const { return reads_.failure() != 0; }

    /// Throws if the document's file has failed to be read since, or if a bound has kept an object from being loaded.
    /// An object that is merely damaged counts as null.
    void check() const {
        raiseIf(reads_.failure());
        loads_.check();
    }

private:
    ReadWatch reads_;
    LossWatch loads_;
};

}  // namespace nimbrel
