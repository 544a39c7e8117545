// Moving a document to the file that it was just saved to.
#pragma once

#include "objects/write/rebind.h"
#include "save/save_job.h"

namespace nimbrel {

struct SavedFile {
    /// Null when the document's file record reads it already.
    FilePtr file;
    /// It has taken the place of the document's own file.
    bool isAtHome;
};

/// Has the document of a save go on from the file that is now in place, with only `lastingFlags` of its flags. Its
/// pages follow their objects, and so does whatever can, if `numberMap` gives these new numbers. Then all handles
/// become stale.
void moveToSavedFile(const SaveJob& job, Rebinding& rebinding, SavedFile saved, uint32_t lastingFlags,
                     std::span<const uint32_t> numberMap = {});

/// For objects that have changed behind the document's back: drops all that was worked out from the former ones, and
/// reads the pages afresh.
void rereadDocument(QDDoc doc);

/// To be called before objects get new numbers: saves what editable content uses of those that go.
void detachFromUnnumbered(QDDoc doc, std::span<const uint32_t> numberMap);

}  // namespace nimbrel
