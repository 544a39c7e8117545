// Notices objects that could not be loaded. They look like objects that do not exist, so a copy would leave them out.
#pragma once

#include "objects/document_record.h"
#include "support/files/read_watch.h"

namespace nimbrel {

class LoadWatch {
public:
    explicit LoadWatch(const QabDocRec& doc) : doc_(doc), reads_(doc.source) {}

    bool failed() const { return reads_.failure() != 0; }

    /// Throws if the document's file has failed to be read since, or its objects to fit into memory. An object that is
    /// merely damaged counts as null.
    void check() const {
        raiseIf(reads_.failure());
        require(!doc_.file.hasTakenTooMuchMemory(), error::OutOfMemory);
    }

private:
    const QabDocRec& doc_;
    ReadWatch reads_;
};

}  // namespace nimbrel
